import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expectProcessGone } from '@tarn-forge/testing/process-gone'
import { installStandIn } from '@tarn-forge/testing/stand-in'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import { startApplication } from '../../host/testing/application'

/**
 * The space and the "#" have to be escaped in a URI, so the name also tests the conversions
 * between paths and URIs.
 */
const FILE = 'Fleet/Fleet/AxClass/C# sample.xpp'

test('a moved breakpoint survives a restart and stops the program, which can be stepped and paused', async () => {
  const aotRoot = tempFolder({ [FILE]: Array.from({ length: 20 }, (_, n) => `// line ${n + 1}`).join('\n') })
  const adapter = installStandIn('debug-adapter', join(tempFolder(), 'adapter'))
  const env = {
    XPP_DAP_ADAPTER: adapter.path,
    XPP_DAP_ADAPTER_ARGS: JSON.stringify(['--loop', '--late-initialized', '--late-launch', '--linger']),
  }

  const first = await startApplication({ aotRoot, env })
  const { dataFolder } = first
  await first.page.evaluate(
    (relPath) => dispatchEvent(new CustomEvent('xpp:open-file', { detail: { relPath } })),
    FILE,
  )
  await first.page.waitForSelector('.view-line ::-p-text(20)')
  const stored = () => readFileSync(join(dataFolder, 'breakpoints.json'), 'utf8')
  for (let line = 1; line < 10; line++) await first.page.keyboard.press('ArrowDown')
  await first.page.keyboard.press('F9')
  await expect.poll(stored).toContain('"line": 10')
  await first.page.keyboard.press('ArrowUp')
  await first.page.keyboard.type('\n\n')
  await first.page.evaluate("tarnForge.menuRelay('menu:save')")
  await expect.poll(stored).toContain('"line": 12')
  first.host.kill('SIGTERM')
  // The second run uses the same data folder, so the first has to be gone.
  await first.exited

  const { page, host } = await startApplication({ aotRoot, env, dataFolder })
  // Waits for the button to be enabled, which happens only when the session reaches a matching
  // phase.
  const click = (title: string) => page.locator(`.debug-panel button[title="${title}"]:enabled`).click()
  const expectStopAt = async (line: number) => {
    await page.waitForSelector(`.debug-frames ::-p-text("C# sample.xpp:${line}")`)
    await page.waitForSelector('.xpp-debug-stop-line')
  }
  await page.evaluate("tarnForge.menuRelay('menu:debug-start')")
  await expectStopAt(12)
  await page.keyboard.press('F10')
  await expectStopAt(13)

  // A button that steps by keyboard keeps the focus, so that the next Enter isn't typed into the source.
  await page.focus('.debug-panel button[title^="Step Over"]')
  await page.keyboard.press('Enter')
  await expectStopAt(14)
  await page.waitForSelector('.debug-panel button[title^="Step Over"]:focus')

  // A new breakpoint is hit even if Continue comes before its delayed sync.
  await page.focus('.monaco-editor .native-edit-context')
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('F9')
  await page.waitForFunction("document.querySelectorAll('.xpp-bp-glyph').length === 2")
  await page.keyboard.press('F5')
  await expectStopAt(15)

  await page.evaluate("tarnForge.menuRelay('menu:debug-remove-all')")
  // With no breakpoints left, the program keeps running after Continue until Pause stops it.
  await expect.poll(() => adapter.records('request').at(-1)).toMatchObject({ arguments: { breakpoints: [] } })
  await page.reload()
  await page.waitForSelector('.xpp-debug-stop-line')
  await click('Continue (F5)')
  // Otherwise the old mark would pass for the stop that Pause causes.
  await page.waitForSelector('.xpp-debug-stop-line', { hidden: true })
  // It would open a dialog over the panel if no program was running.
  await page.keyboard.press('F5')
  await click('Pause')
  await page.waitForSelector('.xpp-debug-stop-line')
  await click('Stop the debug session')
  await page.waitForSelector('.debug-status[data-phase=terminated]')
  // The end of the session disables the clicked Stop button, and the focus goes to the editor.
  await page.waitForSelector('.monaco-editor.focused')

  host.kill('SIGTERM')
  await expectProcessGone(adapter.calls()[0]!.pid)
})
