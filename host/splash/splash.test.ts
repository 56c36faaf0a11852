import { expect, test, vi } from 'vitest'
import type { ShellWindow } from '../shell/desktop-shell'
import { createSplash } from './splash'
import { createSplashHtml, SPLASH_WINDOW } from './splash-page'

/** A shell whose window opens when the test says so. */
function setUp() {
  let letOpen = () => {}
  const mayOpen = new Promise<void>((resolve) => {
    letOpen = resolve
  })
  const scripts: unknown[] = []
  let setTitle = (_title: string) => {}
  let tellClosed = () => {}
  const window: Partial<ShellWindow> = {
    load: async () => {},
    run: async (script) => scripts.push(script),
    destroy: vi.fn(() => tellClosed()),
    onTitleChanged(listener) {
      setTitle = listener
      return () => {}
    },
    onClosed(listener) {
      tellClosed = listener
      return () => {}
    },
  }
  const openWindow = vi.fn(async () => {
    await mayOpen
    return window as ShellWindow
  })
  const splash = createSplash({ openWindow, version: '1.2.3' })
  const dismissed = vi.fn()
  splash.onDismiss(dismissed)
  splash.open()
  return {
    splash,
    scripts,
    dismissed,
    destroy: window.destroy,
    click: () => setTitle('splash-dismiss-1'),
    async show() {
      letOpen()
      await new Promise((resolve) => setImmediate(resolve))
    },
  }
}

test('the page shows the latest milestone, then waits for the user', async () => {
  const { splash, scripts, dismissed, click, show } = setUp()
  splash.showStatus('Resolving metadata root…')
  splash.showStatus('Indexing metadata…')
  await show()
  splash.showStatus('Starting services…')
  click()
  expect(splash.isOpen()).toBe(true)

  splash.setReady()
  splash.showStatus('late')
  splash.setFailed('another window failed')
  expect(scripts).toEqual([
    'showStatus("Indexing metadata…")',
    'showStatus("Starting services…")',
    'showReady("Ready — click to continue ✓")',
  ])

  click()
  click()
  expect(dismissed).toHaveBeenCalledTimes(1)
  expect([splash.isOpen(), splash.hasFailed()]).toEqual([false, false])
})

test('a failure that comes before the page is there shows as soon as it can', async () => {
  const { splash, scripts, dismissed, click, show } = setUp()
  splash.setFailed('Startup failed — "x"')
  splash.setReady()
  await show()
  expect(scripts).toEqual(['showFailed("Startup failed — \\"x\\"")'])
  click()
  expect(dismissed).toHaveBeenCalledTimes(1)
  expect([splash.isOpen(), splash.hasFailed()]).toEqual([false, true])
})

test('a splash closed while its window opens leaves none behind', async () => {
  const { splash, scripts, destroy, show } = setUp()
  splash.close()
  splash.setFailed('too late')
  await show()
  expect(destroy).toHaveBeenCalledTimes(1)
  expect([splash.isOpen(), splash.hasFailed(), scripts]).toEqual([false, false, []])
})

test('texts reach the page as texts', () => {
  const html = createSplashHtml('1 <b>&"', 'a > b')
  expect(html).toContain('Version 1 &lt;b&gt;&amp;&quot;<')
  expect(html).toContain('>a &gt; b<')
  expect(SPLASH_WINDOW).toMatchObject({ width: 520, height: 340, resizable: false, alwaysOnTop: true })
})
