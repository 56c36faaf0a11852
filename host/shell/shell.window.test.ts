/*
 * Drives the desktop shell through its public interface while Puppeteer, attached to the same
 * browser, plays the user at the keyboard and mouse. One shell is started at module level and
 * shared by the tests, each of which opens windows of its own with `openPage` and destroys them at
 * the end. Calls on `window` go through the host, calls on `page` go straight to the browser, and
 * the tests compare the two sides. The tests depend on their order in one respect: the last one
 * destroys every window, including the one that keeps the browser alive.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import type { Page } from 'puppeteer-core'
import { afterAll, expect, test, vi } from 'vitest'
import { pause } from '../../src/testing/pause'
import { connectToBrowser, REMOTE_DEBUGGING_ENV } from '../testing/application'
import { dialogShows } from '../testing/dialog-shows'
import { openLink } from './desktop-files'
import { PAGE_RECEIVE, PAGE_SEND, type ShellWindow } from './desktop-shell'
import { startDesktopShell } from './start-shell'

// Vitest hoists this above the imports, so the shell gets the mocked module too, and a link is
// recorded instead of opened.
vi.mock('./desktop-files')

/**
 * The first load of stops-once.html in a window stops itself before the paragraph is parsed. The
 * flag in `sessionStorage` outlives the navigation, so the second load runs to the end.
 */
const folder = tempFolder({
  'page/stops-once.html': '<!doctype html><script src="stop-once.js"></script><p>loaded',
  'page/stop-once.js': 'if (!sessionStorage.stopped) { sessionStorage.stopped = true; stop() }',
  'page/index.html': '<!doctype html><title>Page</title><textarea>text</textarea>',
})
// Has to come before the shell starts. The static imports have run by now, so a module that read
// these variables while being imported would miss them.
Object.assign(process.env, REMOTE_DEBUGGING_ENV, { XPP_DATA_FOLDER: folder })

/**
 * A mock, so that quitting the shell doesn't end the test process and the exit code can be
 * checked.
 */
const exit = vi.fn()
const shell = await startDesktopShell({
  applicationName: 'test',
  version: '1',
  pageFolder: join(folder, 'page'),
  exit,
})
// Keeps the browser alive between the tests.
await shell.openWindow({ width: 400, height: 300, background: '#222222', title: 'Test' })
const { browser } = await connectToBrowser(folder)
// Disconnecting only detaches Puppeteer and leaves the browser running, so it is still the shell
// that closes it.
afterAll(async () => {
  await browser.disconnect()
  await shell.quit()
  expect(exit).toHaveBeenCalledWith(0)
})

/**
 * Turns the page into an echo: whatever the host posts is sent back. Only the lengths are kept, so
 * that a test can read `received` without transferring large texts again.
 */
const PRELOAD = `
  const send = window.${PAGE_SEND}
  delete window.${PAGE_SEND}
  window.sendToHost = send
  window.received = []
  window.${PAGE_RECEIVE} = (text) => { received.push(text.length); send(text) }
`

/** Opens a window with the test page, and returns it with its Puppeteer page. */
async function openPage(): Promise<{ window: ShellWindow; page: Page }> {
  const window = await shell.openWindow({
    width: 900,
    height: 700,
    background: '#222222',
    title: 'Test',
    preload: PRELOAD,
  })
  await window.load('/')
  // A shell window and a Puppeteer page share no id here, so the name set through one is looked up
  // through the other.
  const name = `window ${window.id}`
  await window.run(`window.name = '${name}'`)
  // Throws instead of returning undefined, because `vi.waitFor` tries again only after an error.
  const findPage = async () => {
    for (const page of await browser.pages()) if ((await page.evaluate(() => self.name)) === name) return page
    throw new Error('the new window has no page')
  }
  // Retried because Puppeteer learns of opened and closed windows later than the shell does.
  return { window, page: await vi.waitFor(findPage, 30_000) }
}

test('a window can be closed while it reloads, and the next one still opens', async () => {
  const { window } = await openPage()
  // `reload` waits for the next load event and rejects when the window closes first. The
  // expectation is attached before `destroy`, so the rejection already has a handler when it
  // comes.
  const reloading = expect(window.reload()).rejects.toThrow()
  await new Promise(setImmediate) // lets the reload command be sent
  window.destroy()
  await reloading
  await openPage()
})

test('a load that is stopped halfway, as by Escape, is repeated', async () => {
  const { window } = await openPage()
  // The stopped document reaches `complete` without a load event. `finishesLoading` notices that
  // in one of its checks, 250 ms apart, and returns false, so `navigate` sends the same URL again.
  await window.load('/stops-once.html')
  expect(await window.run('document.body.textContent')).toBe('loaded')
  window.destroy()
})

test('messages arrive in order, large ones too, and foreign pages are ignored', async () => {
  const { window } = await openPage()
  // The "x" moves the pairs of code units across the boundaries of the slices.
  const texts = ['1', `x${'😀'.repeat(500_000)}`, '2']
  // Holds positions in `texts`, not the texts. One that arrives damaged gives -1, so [0, 1, 2]
  // proves both the order and the content.
  const echoed: number[] = []
  window.onMessage((text) => echoed.push(texts.indexOf(text)))
  for (const text of texts) window.post(text)
  await expect.poll(() => echoed).toEqual([0, 1, 2])
  // `run` awaits the promise and returns its value. The large text has 1 + 2 × 500,000 = 1,000,001
  // code units, as each emoji takes two.
  expect(await window.run('Promise.resolve({ received })')).toEqual({ received: [1, 1_000_001, 1] })
  await expect(window.run('Promise.reject(new TypeError("no such row"))')).rejects.toThrow('no such row')

  // An absolute URL overrides the server's base in `load`, so this page isn't of the origin whose
  // messages the host accepts.
  await window.load(`data:text/html,<script>sendToHost('foreign')</script>`)
  expect(echoed).toHaveLength(3)
  await expect(window.load('/missing.html')).rejects.toThrow("missing.html can't be loaded")
  window.destroy()
})

test('accelerators run after the page, and only for keys that it did not handle', async () => {
  const chosen: string[] = []
  const click = (name: string) => () => chosen.push(name)
  shell.setMenu([
    {
      label: 'File',
      submenu: [
        { label: 'New', accelerator: 'Ctrl+N', click: click('new') },
        { label: 'Close', accelerator: 'Ctrl+W', click: click('close') },
        { label: 'Step', accelerator: 'F11', id: 'step', enabled: false, click: click('step') },
        { label: 'Auto Save', checkbox: true, click: click('auto save') },
      ],
    },
  ])
  const { window, page } = await openPage()
  // The page claims Ctrl+W by preventing its default action, so the Close item must not run.
  await window.run(`addEventListener('keydown', (event) => event.key === 'w' && event.preventDefault()), 0`)
  // Presses the keys in order and releases them in reverse, as a hand does: Control down, N down,
  // N up, Control up.
  const press = async (...keys: Parameters<Page['keyboard']['press']>[0][]) => {
    for (const key of keys) await page.keyboard.down(key)
    for (const key of keys.reverse()) await page.keyboard.up(key)
  }

  await press('Control', 'KeyN')
  await press('Control', 'KeyW')
  await press('F11')
  shell.menuRow('step')!.enabled = true
  // Enabling the row may take a moment to reach the page, so F11 is pressed until it works. It can
  // therefore count more than once, which is why the next line removes duplicates.
  await expect.poll(() => press('F11').then(() => chosen)).toContain('step')
  expect([...new Set(chosen)]).toEqual(['new', 'step'])

  // Alt opens the menu; arrow keys and first letters navigate it.
  await press('Alt')
  await dialogShows(page, 'Auto Save')
  for (const key of ['ArrowRight', 'a', 'Enter'] as const) await press(key)
  await expect.poll(() => chosen.at(-1)).toBe('auto save')
  window.destroy()
})

test('message boxes can be open in several windows, ask once, survive a reload and work by keyboard', async () => {
  const [first, second] = [await openPage(), await openPage()]
  const ask = (over: ShellWindow, message: string) =>
    shell.showMessage({ type: 'question', title: 'Test', message, buttons: ['Yes', 'No', 'Cancel'] }, over)
  // The second window gets two boxes, to show that they don't disturb each other or the first
  // window.
  const answers = [ask(first.window, 'first'), ask(second.window, 'second'), ask(second.window, 'third')]

  // This question is still open in the first window, so the repeated call isn't left waiting. It
  // gets 2, the index of Cancel.
  expect(await ask(first.window, 'first')).toBe(2)

  await first.window.reload()
  await dialogShows(first.page, 'Test', '?', 'first', 'Yes', 'No', 'Cancel')
  await first.page.mouse.click(5, 5) // beside the box; this must not take the focus from the buttons
  // Moves from Yes (0) to No (1), which is the first answer expected below. It works only if the
  // click beside the box left the focus on the buttons.
  await first.page.keyboard.press('ArrowRight')
  await first.page.keyboard.press('Enter')
  await dialogShows(second.page, 'third')
  await second.page.keyboard.press('Escape')
  // Either box of the second window may settle first. Escape counts as Cancel, hence 2.
  expect(await Promise.race(answers.slice(1))).toBe(2)
  // The box still open in this window must settle as cancelled too, or `Promise.all` would never
  // resolve.
  second.window.destroy()
  expect(await Promise.all(answers)).toEqual([1, 2, 2])
  first.window.destroy()
})

test('file dialogs complete typed names, create folders and ask before replacing a file', async () => {
  const { window, page } = await openPage()
  const models = join(folder, 'models')
  mkdirSync(join(models, 'Foundation'), { recursive: true })
  for (const name of ['readme.txt', 'Sales.xml']) writeFileSync(join(models, name), '')
  const filters = [{ name: 'Elements', extensions: ['xml'] }]

  const file = shell.chooseFile({ title: 'Open', defaultPath: models, filters }, window)
  await dialogShows(page, 'Foundation', 'Sales.xml', 'Elements')
  // Two letters in the wrong case are enough to complete to Sales.xml.
  await page.keyboard.type('sa')
  await page.keyboard.press('Enter')
  expect(await file).toBe(join(models, 'Sales.xml'))

  const chosen = shell.chooseFolder({ title: 'Folder', defaultPath: models }, window)
  await dialogShows(page, 'Foundation', 'New Folder…')
  await page.keyboard.type('f')
  await page.keyboard.press('Tab')
  await page.keyboard.press('Enter')
  expect(await chosen).toBe(join(models, 'Foundation'))

  const created = shell.chooseFolder({ title: 'Folder', defaultPath: models }, window)
  await dialogShows(page, 'Foundation', 'New Folder…')
  await page.keyboard.press('Tab')
  await page.keyboard.press('Enter')
  await dialogShows(page, 'Create', 'Cancel')
  // The line break presses Enter. "Found" is also the beginning of the existing "Foundation", so
  // the dialog must take the name as typed and not complete it.
  await page.keyboard.type('Found\n')
  await dialogShows(page, '..', 'New Folder…')
  await pause(page)
  await page.keyboard.press('Enter')
  expect(await created).toBe(join(models, 'Found'))

  const typed = shell.chooseFolder({ title: 'Folder', defaultPath: models }, window)
  await dialogShows(page, 'Found', 'Foundation', 'New Folder…')
  // Both folders begin with these letters; the one whose whole name matches, apart from case,
  // wins.
  await page.keyboard.type('found\n')
  expect(await typed).toBe(join(models, 'Found'))

  const saved = shell.chooseSavePath({ title: 'Save', defaultPath: join(models, 'Sales.xml') }, window)
  await dialogShows(page, 'Save')
  await pause(page)
  await page.keyboard.press('Enter')
  await dialogShows(page, '“Sales.xml” exists already. Replace it?')
  await page.keyboard.press('ArrowLeft')
  await page.keyboard.press('Enter')
  expect(await saved).toBe(join(models, 'Sales.xml'))

  // The proposed name selects its file type. It hides nothing, and stays while the user goes to another folder.
  filters.unshift({ name: 'Source', extensions: ['xpp'] })
  const moved = shell.chooseSavePath({ title: 'Save', defaultPath: join(models, 'New.xml'), filters }, window)
  await dialogShows(page, '..', 'Found', 'Foundation', 'Sales.xml', 'Source')
  // The first press selects "..", the second "Found", and Enter opens that folder.
  for (const key of ['ArrowDown', 'ArrowDown', 'Enter'] as const) await page.keyboard.press(key)
  await dialogShows(page, 'Save', join(models, 'Found', 'New.xml'), '..', 'Source')
  await pause(page)
  await page.keyboard.press('Enter')
  expect(await moved).toBe(join(models, 'Found', 'New.xml'))

  const dismissed = shell.chooseFile({ title: 'Open' }, window)
  await dialogShows(page, 'Open')
  await page.keyboard.press('Escape')
  expect(await dismissed).toBeNull()
  window.destroy()
})

test('close, reload and quit happen only when the leave guard allows them', async () => {
  const { window, page } = await openPage()
  // Read by the guard at each call, so changing it later changes the answer without setting a new
  // guard.
  let mayLeave = false
  const guard = vi.fn(async () => mayLeave)
  const discardUnsaved = vi.fn()
  window.setLeaveGuard({
    mayLeave: guard,
    unsavedState: async () => '',
    keepUnsaved: async () => {},
    discardUnsaved,
  })
  // The function runs in the page, where `window` is the page's global object and not the shell
  // window above. The mark disappears with the document, so it tells whether a reload took place.
  await page.evaluate(() => Object.assign(window, { unsaved: true }))

  await window.close()
  await window.reload()
  await shell.quit()
  // Here the page itself starts the reload. Its `beforeunload` dialog is dismissed, and the shell
  // then asks the guard, for the fourth time. The timer lets `run` return before the page begins
  // to leave.
  await window.run('setTimeout(() => location.reload()), 0')
  await expect.poll(() => guard).toHaveBeenCalledTimes(4)
  expect(await window.run('unsaved')).toBe(true)
  expect(exit).not.toHaveBeenCalled()
  expect(discardUnsaved).not.toHaveBeenCalled()

  mayLeave = true
  await window.run('setTimeout(() => location.reload()), 0')
  await expect.poll(() => window.run('window.unsaved ?? "gone"')).toBe('gone')
  await window.close()
  // Once for the reload and once for the close; the refused attempts added nothing.
  expect(discardUnsaved).toHaveBeenCalledTimes(2)
  await expect.poll(() => window.isOpen).toBe(false)
})

test('a window has the size, state, zoom, title and clipboard of a desktop window', async () => {
  const { window } = await openPage()
  await expect.poll(() => window.run('[innerWidth, innerHeight]')).toEqual([900, 700])
  await expect.poll(() => window.size).toEqual({ width: 900, height: 700 })
  const states: boolean[] = []
  window.onMaximizedChanged((maximized) => states.push(maximized))
  window.maximize()
  await expect.poll(() => states).toEqual([true])
  window.restore()
  await expect.poll(() => states).toEqual([true, false])
  window.resize(1000, 600)
  await expect.poll(() => window.run('[innerWidth, innerHeight]')).toEqual([1000, 600])

  window.zoomLevel = 1
  // Level 1 enlarges by a factor of 1.2, so 1000 pixels hold round(833.3) = 833 CSS pixels.
  await expect.poll(() => window.run('innerWidth')).toBe(Math.round(1000 / 1.2))
  window.zoomLevel = 0
  await expect.poll(() => window.run('innerWidth')).toBe(1000)

  // The doubled backslash leaves `\t` for the page's script, which turns it into a real tab.
  await window.run(`navigator.clipboard.writeText('tab\\tand „quotes“')`)
  expect(await shell.readClipboard()).toBe('tab\tand „quotes“')
  window.destroy()
})

test('a link that a page opens in a new window goes to the system browser once', async () => {
  vi.mocked(openLink).mockResolvedValue()
  const { window } = await openPage()
  const links = ['https://example.test/1', 'https://example.test/2']
  for (const link of links) {
    await window.run(`void open('${link}', '_blank', 'noopener')`)
    await expect.poll(() => openLink).toHaveBeenCalledWith(link)
  }
  await expect.poll(() => browser.targets().filter((target) => links.includes(target.url()))).toEqual([])
  // The checks in the loop would also pass if a link were opened twice. This flat list of all
  // arguments would then be longer than `links`.
  expect(vi.mocked(openLink).mock.calls.flat()).toEqual(links)
  window.destroy()
})

test('a window that is always on top gets the focus back from the others', async () => {
  const options = { width: 400, height: 300, background: '#222222', title: 'Test' }
  const top = await shell.openWindow({ ...options, alwaysOnTop: true })
  const other = await shell.openWindow(options)
  other.focus()
  // No polling is needed, as `focus` emits its event before it returns.
  expect(shell.focusedWindow()).toBe(top)
  top.destroy()
  other.focus()
  expect(shell.focusedWindow()).toBe(other)
  other.destroy()
})

test('when the last window has closed, another one can still be opened', async () => {
  const allClosed = vi.fn()
  shell.onAllWindowsClosed(allClosed)
  // `destroy` asks neither the leave guard nor whether the shell may quit, unlike `close`.
  for (const window of shell.windows()) window.destroy()
  await expect.poll(() => allClosed).toHaveBeenCalledOnce()

  const window = await shell.openWindow({ width: 500, height: 400, background: '#222222', title: 'Test' })
  await window.load('/')
  expect([await window.run('document.title'), shell.focusedWindow()]).toEqual(['Page', window])
})
