import { readdirSync, readFileSync, readlinkSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { startApplication } from './testing/application'

test('a damaged settings file is kept aside, the log says so, and the workbench opens', async () => {
  const { dataFolder } = await startApplication({ dataFiles: { 'settings.json': '[' } })

  const backup = readdirSync(dataFolder).find((name) => name.startsWith('settings.json.corrupt-'))
  expect(readFileSync(join(dataFolder, backup!), 'utf8')).toBe('[')
  const [log] = readdirSync(join(dataFolder, 'Logs'))
  expect(readFileSync(join(dataFolder, 'Logs', log), 'utf8')).toMatch(
    /"channel":"aot","msg":"\[settings\] corrupt-file/,
  )
})

test('the application ends with its last window and leaves no process behind', async () => {
  const { page, pages, dataFolder, exited } = await startApplication()
  // Named "<machine>-<process>".
  const browser = Number(
    readlinkSync(join(dataFolder, 'browser', 'SingletonLock'))
      .split('-')
      .at(-1),
  )
  await page.evaluate(() => window.tarnForge.menuRelay('menu:file-new-window'))
  while ((await pages()).length < 2) await new Promise((resolve) => setTimeout(resolve, 50))

  for (const open of await pages()) await open.evaluate(() => window.tarnForge.win.close())

  expect(await exited).toBe(0)
  expect(() => process.kill(browser, 0)).toThrow('ESRCH')
})
