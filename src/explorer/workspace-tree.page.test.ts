/*
 * Tests the explorer's workspace folder tree in a browser page with a fake host: `answer` sets
 * what a host call returns, and `push` sends the page a host event. Before each test the page is
 * reloaded, given default answers and then a new explorer, so that each starts with the folder
 * `ws` holding `src` and `a.xpp`. The tests act through `choose` and `type`, which let the page
 * settle, and then check the visible rows, the requested file operations or a toast.
 */
import { beforeEach, expect, test } from 'vitest'
import { settle } from '../testing/fake-clock'
import { fakeHost } from '../testing/fake-host'
import { openPageWith } from '../testing/open-page-with'
import type * as explorer from './aot-explorer'

/**
 * Exists only inside the page, where `beforeEach` copies the module's exports to `window`. The
 * declaration gives the callbacks that run there its type.
 */
declare const { createAotExplorer }: typeof explorer
declare global {
  var copied: string[]
}

const page = await openPageWith('explorer/aot-explorer')

/**
 * Without a root the name is null too, which stands for no open folder.
 */
const folder = (root: string | null) => ({ root, name: root && 'ws' })
const noProjects = { ok: true as const, workspaceRoot: 'C:/ws', projects: [], active: null }
const oneProject = { ...noProjects, projects: [{ name: 'P', relPath: 'P', model: '', elementCount: 0 }] }

const { answer, push } = fakeHost(page)
/** Returns and clears the file operations that the page has requested. */
const takeFileCalls = () =>
  page.evaluate(() =>
    calls
      .splice(0)
      .filter(([name]) => /^(fsops|files)\./.test(name as string) && name !== 'fsops.list')
      .map((call) =>
        call.flatMap((part) => (typeof part === 'object' ? Object.values(part!).slice(0, 2) : part)),
      ),
  )
const rows = () =>
  page.$$eval('#aot-tree [role=treeitem]', (all) =>
    all.filter((row) => row.checkVisibility()).map((row) => row.textContent),
  )
const choose = async (row: string, label: string) => {
  await page.evaluate(
    (text, label) => {
      // The texts must match exactly; a missing row or menu item makes the callback throw, which
      // fails the test. The item is looked up right after the event, so the menu has to open
      // synchronously.
      const row = [...document.querySelectorAll('#aot-tree .row')].find((row) => row.textContent === text)!
      row.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true }))
      const rows = document.querySelectorAll<HTMLElement>('#aot-context-menu .aot-context-item')
      ;[...rows].find((row) => row.textContent === label)!.click()
    },
    row,
    label,
  )
  await settle(page)
}
const type = async (text: string) => {
  // The keys go to the focused field, so a `choose` that opens a prompt must come first.
  await page.keyboard.type(text)
  await page.keyboard.press('Enter')
  await settle(page)
}

beforeEach(async () => {
  // The answers and recorded calls live in the page, so the reload clears those of the previous
  // test, and everything below has to come after it.
  await page.reload()
  await page.evaluate(`import('/explorer/aot-explorer.ts').then((all) => Object.assign(window, all))`)
  await answer('workspace.get', folder('C:/ws'))
  await answer('aot.summary', {
    ready: true,
    root: '/aot',
    modelTypes: [{ model: 'M', type: 'T', count: 1 }],
  })
  await answer('projects.state', noProjects)
  await answer('fsops.createFile', { ok: true })
  await answer('fsops.createFolder', { ok: true })
  await answer('fsops.rename', { ok: true })
  await answer('fsops.remove', { ok: true, trashed: true })
  // The same entries are returned whichever folder is listed, until a test sets another answer.
  await answer('fsops.list', {
    ok: true,
    entries: [
      { name: 'src', kind: 'dir' },
      { name: 'a.xpp', kind: 'file' },
    ],
  })
  await page.evaluate(async () => {
    const open = async (relPath: string) => {
      // Each opener fails, so that the last test can check how the failure is shown.
      throw new Error(`${relPath} is no text`)
    }
    const { element } = createAotExplorer({ openAtLine: open, openNewElement: open, openWorkspaceFile: open })
    element.style.height = '700px'
    document.querySelector('#dock-left')!.replaceChildren(element)
  })
  await settle(page)
})

test('the tree shows the workspace folder only while it has no projects', async () => {
  const state = () =>
    page.evaluate(() => [
      document.querySelector<HTMLElement>('#aot-search')!.hidden,
      document.querySelector('.explorer-ops-root')?.textContent,
    ])
  expect(await rows()).toEqual(['ws', 'src', 'a.xpp'])
  expect(await state()).toEqual([true, 'ws'])
  // The answer is changed before the event, because the event carries only the kind of change and
  // the page has to ask for the new state.
  await answer('projects.state', oneProject)
  await push('projects.onChanged', { kind: 'create' })
  expect(await rows()).toEqual(['M'])
  expect(await state()).toEqual([false, null])
  await answer('projects.state', noProjects)
  await push('projects.onChanged', { kind: 'delete' })
  expect(await state()).toEqual([true, 'ws'])
  // With no folder open there is nothing else to show, so the AOT tree returns although there are
  // still no projects.
  await push('workspace.onChanged', folder(null))
  expect(await rows()).toEqual(['M'])
})

test('a change on disk updates its folder and keeps it expanded', async () => {
  await page.click('details[data-rel=src] > summary')
  await settle(page)
  await answer('fsops.list', { ok: true, entries: [{ name: 'b.xpp', kind: 'file' }] })
  await push('fsops.onChanged', { parent: 'src' })
  // `a.xpp` is still there, so only `src` was listed again: a new listing of the root would have
  // returned just `b.xpp`.
  expect(await rows()).toEqual(['ws', 'src', 'b.xpp', 'a.xpp'])
  // A removed entry disappears before the folder is listed again.
  const left = await page.evaluate(() => {
    // The event and the reading share one callback, so no new listing can arrive between them.
    window.push('fsops.onChanged', { parent: 'src', removed: 'b.xpp' })
    return document.querySelector('[data-rel=src]')!.textContent
  })
  expect(left).toBe('src')
  const many = Array.from({ length: 5002 }, (_, index) => ({ name: `${index}`, kind: 'file' as const }))
  await answer('fsops.list', { ok: true, entries: many })
  await push('fsops.onChanged', { parent: 'src/new' }) // A new folder, which isn't listed yet.
  const last = await page.$$eval('[data-rel=src] li', (all) => all.slice(-2).map((row) => row.textContent))
  // The folder shows 5000 of the 5002 entries. The names count from 0, so the last one shown is
  // `4999`, and the row after it stands for the other 2.
  expect(last).toEqual(['4999', '… 2 more'])
  await answer('fsops.list', { ok: false, error: 'no such folder' })
  await push('fsops.onChanged', { parent: 'src' })
  // A failed listing puts its error in the folder as a row, in place of the old entries.
  expect(await rows()).toEqual(['ws', 'src', 'no such folder', 'a.xpp'])
})

test('files and folders are created in the clicked folder and can be renamed', async () => {
  // Drops whatever was recorded while the explorer started.
  await takeFileCalls()
  await choose('ws', 'New Folder')
  await type(' docs ')
  // A file row stands for the folder that holds it, so `b.xpp` is created in the root, whose path
  // is empty.
  await choose('a.xpp', 'New File')
  await type('b.xpp')
  await choose('src', 'New File')
  await type('c.xpp')
  await choose('src', 'Rename')
  await type('lib')
  // The listing still says `src` after the rename to `lib`, so this asks for the name that the
  // folder already has. No request follows, which is why five prompts give four calls.
  await choose('src', 'Rename')
  await type('src')
  expect(await takeFileCalls()).toEqual([
    ['fsops.createFolder', '', 'docs'],
    ['fsops.createFile', '', 'b.xpp'],
    ['fsops.createFile', 'src', 'c.xpp'],
    ['fsops.rename', 'src', 'lib'],
  ])
  await answer('fsops.rename', { ok: false, error: '"CON" is a reserved Windows device name' })
  await choose('src', 'Rename')
  await type('CON')
  expect(await page.$eval('.xpp-toast.error', (toast) => toast.textContent)).toBe(
    'Rename failed: "CON" is a reserved Windows device name',
  )
  // The field would stay where its row was when the folder above opens.
  await page.waitForSelector('.tree-prompt input:focus')
  // The prompt stays open after a failure so that another name can be tried; leaving the field
  // closes it.
  await page.evaluate(() => (document.activeElement as HTMLElement).blur())
  await page.waitForSelector('.tree-prompt', { hidden: true })
})

test('permanent deletion is offered only without a recycle bin, and needs a second confirmation', async () => {
  const everything = 'folder "src" and everything in it'
  const first = ['files.confirm', `Delete ${everything}?`, 'It will be moved to the Recycle Bin.']
  await takeFileCalls()
  // The answer is the index of the chosen button: 1 cancels and 0 confirms.
  await answer('files.confirm', 1)
  await choose('src', 'Delete')
  expect(await takeFileCalls()).toEqual([first])
  await answer('files.confirm', 0)
  await choose('src', 'Delete')
  expect(await takeFileCalls()).toEqual([first, ['fsops.remove', 'src']])
  await page.evaluate(() => {
    // A call that rejects says nothing about the Recycle Bin, so permanent deletion must not be
    // offered, unlike after the refusal below.
    answers['fsops.remove'] = () => Promise.reject(new Error('another folder is open'))
  })
  await choose('src', 'Delete')
  expect(await takeFileCalls()).toEqual([first, ['fsops.remove', 'src']])
  // Confirmation is still answered with 0, so both questions are accepted. The `true` in the last
  // call asks for permanent deletion.
  await answer('fsops.remove', { ok: false, error: 'no bin' })
  await choose('src', 'Delete')
  expect(await takeFileCalls()).toEqual([
    first,
    ['fsops.remove', 'src'],
    [
      'files.confirm',
      'The Recycle Bin is unavailable (no bin).',
      `PERMANENTLY delete ${everything}? This cannot be undone.`,
    ],
    ['fsops.remove', 'src', true],
  ])
})

test('paths are copied with native separators, and a failure to open a file is reported', async () => {
  await page.evaluate(() => {
    window.copied = []
    const clipboard = { writeText: async (text: string) => void copied.push(text) }
    // `navigator.clipboard` has only a getter, so a plain assignment wouldn't replace it.
    Object.defineProperty(navigator, 'clipboard', { value: clipboard })
  })
  await choose('a.xpp', 'Copy Path')
  await choose('a.xpp', 'Copy Relative Path')
  await choose('ws', 'Copy Path')
  await push('workspace.onChanged', folder('/home/me/ws'))
  await choose('a.xpp', 'Copy Path')
  // The root decides the separators of a path below it: `C:/ws` gives backslashes, and
  // `/home/me/ws` keeps its slashes.
  expect(await page.evaluate(() => copied)).toEqual(['C:\\ws\\a.xpp', 'a.xpp', 'C:/ws', '/home/me/ws/a.xpp'])
  await page.click('#aot-tree li.row')
  await settle(page)
  expect(await page.$eval('.xpp-toast', (toast) => toast.textContent)).toBe('a.xpp is no text')
})
