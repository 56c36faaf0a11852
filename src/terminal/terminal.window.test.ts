import { delimiter, join } from 'node:path'
import { expectProcessGone } from '@tarn-forge/testing/process-gone'
import { installStandIn } from '@tarn-forge/testing/stand-in'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import { startApplication } from '../../host/testing/application'

test.skipIf(process.platform === 'win32')(
  'the shell follows the panel size, and ends on reload and on quit',
  async () => {
    const folder = tempFolder()
    const pwsh = installStandIn('pwsh', join(folder, 'pwsh'))
    const { page, host } = await startApplication({
      env: { PATH: `${folder}${delimiter}${process.env.PATH}` },
    })
    const rows = () => page.evaluate(() => document.querySelector('.xterm-rows')?.textContent ?? '')
    const pressCtrl = async (key: 'Backquote' | 'b') => {
      await page.keyboard.down('Control')
      await page.keyboard.press(key)
      await page.keyboard.up('Control')
    }
    let questions = 0
    // The pattern wants digits right after the equals sign, so the typed command itself,
    // "size1=$(stty size)", can't match. A new number per call keeps older answers from matching.
    const columns = async () => {
      const answer = new RegExp(`size${++questions}=\\d+ (\\d+)\\.`)
      await page.keyboard.type(`echo "size${questions}=$(stty size)."\n`)
      await expect.poll(rows).toMatch(answer)
      return Number(answer.exec(await rows())![1])
    }

    await pressCtrl('Backquote')
    await expect.poll(rows).toContain('PS ')
    const narrow = await columns()
    await pressCtrl('b')
    // Each poll asks the shell again, since an early answer may still have the old width.
    await expect.poll(columns).toBeGreaterThan(narrow)

    await page.reload()
    await expect.poll(() => pwsh.calls().length).toBe(2)
    await expectProcessGone(pwsh.calls()[0]!.pid)
    await expect.poll(rows).toContain('PS ')
    host.kill('SIGTERM')
    await expectProcessGone(pwsh.calls()[1]!.pid)
  },
)
