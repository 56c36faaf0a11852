/*
 * Checks what the opener does with tabs and the cursor by running it against fakes that append
 * their actions to one shared log. Each test builds its own opener from a map of path to text,
 * calls it, and compares the log, so the order of actions counts as well. Error toasts bypass the
 * log and are read from the mocked toast module.
 */
import { expect, test, vi } from 'vitest'
import type { EditorGroups } from '../editor/editor-groups'
import { showToast } from '../toast/toast'
import { createFileOpener } from './file-opener'

vi.mock('../toast/toast')

/** Creates an opener for the given files; `log` records its actions. */
function createOpener(files: Record<string, string | Promise<string>>) {
  const log: string[] = []
  // `??` rejects only for a missing key, so an empty text still counts as a readable file.
  const read = async (path: string) => files[path] ?? Promise.reject(new Error(`${path} is missing`))
  const tabs = {
    uris: () => ['file:///c%3A/open.xml'],
    activate: (uri: string) => log.push(`activate ${uri}`),
  }
  const editor = {
    setPosition: ({ lineNumber, column }: { lineNumber: number; column: number }) =>
      log.push(`${lineNumber}:${column}`),
    getModel: () => ({
      uri: 'file:///a.xml',
      getValue: () => '<Method>\n<Name>run</Name>\n<Source>void run()</Source>\n</Method>',
      getPositionAt: (offset: number) => ({ lineNumber: 1, column: offset + 1 }),
    }),
    layout() {},
    revealPositionInCenter() {},
    focus() {},
  }
  const groups = {
    groups: () => [{ tabs }],
    activeEditor: () => editor,
    hasFocus: () => false,
    focusAfter: (open: () => Promise<boolean>) => open(),
    // The slice drops the fifth argument, the `false` that `openRead` adds after the document.
    openInActiveGroup: (...args: unknown[]) => log.push(args.slice(0, 4).join(' ')),
    openBehind: (uri: string) => log.push(`behind: ${uri}`),
  }
  const reading = {
    aot: { root: async () => 'C:\\AOT\\' },
    // A relative path is read only in the folder that the user saw.
    currentContext: () => ({ aot: { readFile: (relPath: string) => read(`AOT ${relPath}`) } }),
    files: {
      read,
      // The host knows the spelling on disk, and that the file is open under another path.
      documentPath: async (path: string, openPaths: string[]) =>
        path === 'c:/link/open.xml' ? openPaths[0] : path.replace('c:/aot/', 'C:/AOT/'),
    },
  }
  type Arguments = Parameters<typeof createFileOpener>
  const opener = createFileOpener(
    groups as unknown as EditorGroups,
    { atPresentLine: (place) => place },
    reading as unknown as Arguments[2],
    () => {},
  )
  return { opener, log }
}

test.each([
  ['file:///C:/open.xml', true, ['activate file:///c%3A/open.xml']],
  ['file:///c:/aot/Pkg/Foo.xml', true, ['file:///c%3A/AOT/Pkg/Foo.xml Foo.xml <a/> xml']],
  ['file:///C:/link/open.xml', true, ['activate file:///c%3A/open.xml']],
  ['file:///C:/AOT2/b.json', true, ['file:///c%3A/AOT2/b.json b.json {} json']],
  ['file:///C:/gone.xml', false, []],
  ['untitled:Untitled-1', false, []],
])('opening %s returns %s', async (uri, opened, expected) => {
  // Keys are the paths taken from the URIs, before `documentPath` corrects their spelling. The
  // empty link file is read first, and only then found to be the open tab.
  const { opener, log } = createOpener({
    'c:/aot/Pkg/Foo.xml': '<a/>',
    'c:/link/open.xml': '',
    'c:/AOT2/b.json': '{}',
  })
  expect(await opener.openUri(uri)).toBe(opened)
  expect(log).toEqual(expected)
})

test('the cursor moves only if the file was opened', async () => {
  const { opener, log } = createOpener({})
  await opener.openLocation('file:///C:/gone.xml', 3, 4)
  await opener.openLocation('file:///C:/open.xml', 3, 4)
  expect(log).toEqual(['activate file:///c%3A/open.xml', '3:4'])
  expect(vi.mocked(showToast).mock.calls).toEqual([['could not open gone.xml', 'error']])
})

test('the cursor goes to the declaration of a method, or to the line if the editor does not have it', async () => {
  const { opener, log } = createOpener({ 'AOT A.xml': '<a/>' })
  for (const method of ['run', 'gone']) await opener.openAtLine('A.xml', 5, true, method)
  expect(log.filter((entry) => /^\d/.test(entry))).toEqual(['1:40', '5:1'])
})

test.each([
  ['a class', '<AxClass><![CDATA[\nclass A\n{\n}\n]]></AxClass>', ['3:2']],
  ['a wrapper', '<AxClass><![CDATA[class A { }]]><![CDATA[\n  void a()\n  {\n  }]]></AxClass>', ['3:4']],
  ['a table', '<AxTable><![CDATA[class A { }]]></AxTable>', []],
])('the cursor is in the code of a new element: %s', async (_name, text, expected) => {
  const { opener, log } = createOpener({ 'AOT A.xml': text })
  await opener.openNewElement('A.xml')
  // The first entry is the opening of the tab. Both positions are just behind the opening brace,
  // and a table gets none.
  expect(log.slice(1)).toEqual(expected)
})

test('of two files, the one requested last ends in front, with its cursor', async () => {
  let readSlow = (_text: string) => {}
  const slow = new Promise<string>((resolve) => (readSlow = resolve))
  const { opener, log } = createOpener({ 'AOT slow.xml': slow, 'AOT fast.xml': '<b/>' })
  // Both requests begin synchronously in this order, which makes fast.xml the latest while
  // slow.xml is still being read.
  const opening = [opener.openAtLine('slow.xml', 5), opener.openAtLine('fast.xml', 7)]
  await opening[1]
  readSlow('<a/>')
  await opening[0]
  expect(log).toEqual([
    'file:///c%3A/AOT/fast.xml fast.xml <b/> xml',
    '7:1',
    'behind: file:///c%3A/AOT/slow.xml',
  ])
})
