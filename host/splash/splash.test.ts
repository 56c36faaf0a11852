/*
 * Tests the splash against a fake shell whose window opens, answers scripts and closes only as the
 * test directs. The scripts passed to run are recorded, so the expectations check exactly which
 * calls reach the page and in what order. One further test checks the generated HTML directly.
 */
import { expect, test, vi } from 'vitest'
import type { ShellWindow } from '../shell/desktop-shell'
import { createSplash } from './splash'
import { createSplashHtml, SPLASH_WINDOW } from './splash-page'

/**
 * setImmediate fires after the pending promise callbacks, so a whole chain of awaits in the splash
 * has settled by then.
 */
const flushPromises = () => new Promise((resolve) => setImmediate(resolve))

/** Creates a splash whose window opens only when the test calls `show`. */
function setUp() {
  let finishOpening = () => {}
  // The executor runs synchronously, so finishOpening is already the real resolver when setUp
  // returns.
  const opening = new Promise<void>((resolve) => {
    finishOpening = resolve
  })
  const scripts: string[] = []
  let click = () => {}
  let emitClosed = () => {}
  const window: Partial<ShellWindow> = {
    load: async () => {},
    run(script) {
      scripts.push(script)
      // A status call finishes at once, while showReady and showFailed stay pending until click
      // resolves them, as the page does.
      if (script.startsWith('showStatus')) return Promise.resolve()
      return new Promise<void>((resolve) => {
        click = resolve
      })
    },
    destroy: vi.fn(() => emitClosed()),
    onClosed(listener) {
      emitClosed = listener
      return () => {}
    },
  }
  const openWindow = vi.fn(async () => {
    await opening
    return window as ShellWindow
  })
  const splash = createSplash({ openWindow, publishPage: (name) => name, version: '1.2.3' })
  const dismissed = vi.fn()
  splash.onDismiss(dismissed)
  // Opened here, so each test that uses setUp starts with a window that is still opening.
  splash.open()
  return {
    splash,
    scripts,
    dismissed,
    destroy: window.destroy,
    async click() {
      click()
      await flushPromises()
    },
    async show() {
      finishOpening()
      await flushPromises()
    },
  }
}

test('the page shows the latest milestone, then waits for the user', async () => {
  const { splash, scripts, dismissed, destroy, click, show } = setUp()
  splash.showStatus('Resolving metadata root…')
  // Replaces the first milestone before the page has loaded, so only this one is sent.
  splash.showStatus('Indexing metadata…')
  await show()
  splash.showStatus('Starting services…')

  splash.setReady()
  // Once an outcome is set, neither a later status nor a second outcome may reach the page.
  splash.showStatus('late')
  splash.setFailed('another window failed')
  expect(scripts).toEqual([
    'showStatus("Indexing metadata…")',
    'showStatus("Starting services…")',
    'showReady("Ready — click to continue ✓")',
  ])

  await click()
  // The second click finds the promise already resolved and must not dismiss again.
  await click()
  expect(dismissed).toHaveBeenCalledTimes(1)
  expect(destroy).toHaveBeenCalledTimes(1)
  expect(splash.hasFailed()).toBe(false)
})

test('a failure reported before the page has loaded is shown afterwards', async () => {
  const { splash, scripts, dismissed, destroy, click, show } = setUp()
  splash.setFailed('Startup failed — "x"')
  splash.setReady()
  await show()
  expect(scripts).toEqual(['showFailed("Startup failed — \\"x\\"")'])
  await click()
  expect(dismissed).toHaveBeenCalledTimes(1)
  expect(destroy).toHaveBeenCalledTimes(1)
  expect(splash.hasFailed()).toBe(true)
})

test('a splash closed while its window opens leaves no window open', async () => {
  const { splash, scripts, destroy, show } = setUp()
  // The window is still pending here, so there is nothing to destroy yet; openWindow does it on
  // arrival, when it sees that its splash is no longer the current one.
  splash.close()
  splash.setFailed('too late')
  await show()
  expect(destroy).toHaveBeenCalledTimes(1)
  expect([splash.hasFailed(), scripts]).toEqual([false, []])
})

test('version and status are escaped in the page', () => {
  const html = createSplashHtml('1 <b>&"', 'a > b')
  expect(html).toContain('Version 1 &lt;b&gt;&amp;&quot;<')
  expect(html).toContain('>a &gt; b<')
  expect(SPLASH_WINDOW).toMatchObject({ width: 520, height: 340, resizable: false, alwaysOnTop: true })
})
