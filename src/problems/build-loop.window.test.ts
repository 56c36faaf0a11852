import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { installToolchain } from '@tarn-forge/testing/toolchain'
import { serializeModelDescriptor } from '@tarn-forge/xml-metadata/model-descriptor'
import { expect, test } from 'vitest'
import { startApplication } from '../../host/testing/application'

const classFile = (name: string) => `<?xml version="1.0" encoding="utf-8"?>
<AxClass>
	<Name>${name}</Name>
	<SourceCode>
		<Declaration><![CDATA[
class ${name}
{
    STANDIN_ERROR first;
    int count;
    STANDIN_ERROR second;
}
]]></Declaration>
	</SourceCode>
</AxClass>
`

test('the errors of a build are mended by keyboard alone', async () => {
  const model = { name: 'Fleet', module: 'Fleet', publisher: 'Contoso', layer: '14', id: '9000' }
  const { root, env, xppc } = installToolchain(
    tempFolder({
      'Fleet/Descriptor/Fleet.xml': serializeModelDescriptor({ ...model, moduleReferences: [] }),
      'Fleet/Fleet/AxClass/Alpha.xml': classFile('Alpha'),
      'Fleet/Fleet/AxClass/Beta.xml': classFile('Beta'),
    }),
  )
  const { page } = await startApplication({ env })
  await page.waitForFunction(async () => (await window.tarnForge.aot.summary()).tier4Complete)
  const build = () => page.evaluate(() => window.tarnForge.build.start({ modules: ['Fleet'] }))
  const position = () =>
    page.evaluate(
      () => `${document.title.split('.')[0]} ${document.querySelector('#status-position')?.textContent}`,
    )
  // Returns the reader, not its result, so that expect.poll can read again until the editor has
  // moved.
  async function pressF8() {
    await page.keyboard.press('F8')
    return position
  }

  await build()
  await expect.poll(await pressF8()).toContain('Alpha Ln 8')
  await page.keyboard.press('Home')
  // Sixty lines above the first error move it from 8 to 68 and the second from 10 to 70.
  await page.keyboard.type('\n'.repeat(60))
  await expect.poll(await pressF8()).toContain('Alpha Ln 70')
  // The editor has scrolled to this problem, and shows its message all the same.
  await page.waitForSelector('.monaco-hover ::-p-text(is not declared)', { visible: true })

  // The build must still be running when the menu cancels it.
  xppc.setOptions({ hang: true })
  const cancelled = build()
  await xppc.waitUntilHanging()
  await page.evaluate(() => window.tarnForge.menuRelay('menu:run-cancel-build'))
  await cancelled
  xppc.setOptions({})

  // Another program changes a file that isn't open.
  const beta = join(root, 'Fleet/Fleet/AxClass/Beta.xml')
  // Two lines above the class move Beta's errors to 10 and 12.
  writeFileSync(beta, readFileSync(beta, 'utf8').replace('class Beta', '/// <summary>\n/// Two.\nclass Beta'))
  await page.waitForSelector('.problems-list ::-p-text([Ln 12, Col 5])')
  await expect.poll(await pressF8()).toContain('Beta Ln 10')
  await expect.poll(await pressF8()).toContain('Beta Ln 12')
  // After the last problem F8 starts over with the first, still 60 lines down.
  await expect.poll(await pressF8()).toContain('Alpha Ln 68')
})
