import { textHash } from '@tarn-forge/common/text-hash'
import { beforeAll, beforeEach, expect, test } from 'vitest'
import type { LeaveQuestion } from '../../host/files/channels'
import type { SettingsEditorSnapshot } from '../../host/settings/channels'
import type * as codeEditor from '../editor/code-editor'
import type * as editorGroupsModule from '../editor/editor-groups'
import { advanceClock, installFakeClock, settle } from '../testing/fake-clock'
import { fakeHost } from '../testing/fake-host'
import { openWorkbenchWith } from '../testing/open-workbench-with'
import type * as fileCommands from './file-commands'

declare const { initFileCommands }: typeof fileCommands
declare global {
  var monaco: typeof codeEditor
  var hashOf: typeof textHash
  var groups: editorGroupsModule.EditorGroups
  /** The files, by name. */
  var disk: Record<string, string>
  /** Each write waits for this, then fails for the files named in `failingFiles`. */
  var writing: Promise<unknown>
  var failingFiles: string[]
  var setAutoSave: (on: boolean) => void
}

const page = await openWorkbenchWith('files/file-commands')

beforeAll(async () => {
  await installFakeClock(page)
  await page.evaluate(`import('/editor/code-editor.ts').then((all) => { window.monaco = all })`)
  await page.evaluate(
    `import('/@id/@tarn-forge/common/text-hash').then((all) => { window.hashOf = all.textHash })`,
  )
  await page.evaluate(() => {
    const nameOf = (uriOrPath: unknown) => String(uriOrPath).split('/').at(-1)!
    const missing = () => Object.assign(new Error('no such file'), { code: 'ENOENT' })
    /** Like the host, refuses to overwrite or restore what the page doesn't know. */
    const write = async (name: string, text: string, expectedHash?: string, isDeleted = false) => {
      await writing
      if (failingFiles.includes(name)) throw new Error('the disk is full')
      const old = disk[name]
      if (expectedHash !== undefined && old === undefined && !isDeleted) throw missing()
      if (expectedHash !== undefined && old !== undefined)
        if (![expectedHash, hashOf(text)].includes(hashOf(old)))
          throw new Error(`${name} has changed on disk`)
      disk[name] = text
      return { fsPath: `/${name}`, reindexed: 0 }
    }
    const read = async (name: string, wasWhole?: boolean) => {
      if (wasWhole && disk[name]?.endsWith('<'))
        throw Object.assign(new Error('incomplete'), { code: 'INCOMPLETE' })
      return disk[name] ?? Promise.reject(missing())
    }
    answers['file.save'] = (uri, ...args) => write(nameOf(uri), ...args)
    answers['files.read'] = (path, _knownHash, wasWhole) => read(nameOf(path), wasWhole)
    answers['build.saveDirtyDone'] = true
    answers['workspace.addRecent'] = { ok: true, info: { root: null, name: null } }
    window.setAutoSave = (autoSave) => {
      const values = { autoSave, colorTheme: 'dark', themeChosen: true }
      const snapshot: Partial<SettingsEditorSnapshot> = { schema: [], values, writeOnly: {} }
      push('settings.onChanged', snapshot as SettingsEditorSnapshot)
    }
    window.groups = workbench.editorGroups
    initFileCommands({ ...workbench, opener: { ...workbench.opener, openInTab: groups.openInActiveGroup } })
  })
})

beforeEach(async () => {
  // A save of the last test may still be waiting for Redo.
  await advanceClock(page, 1000)
  await page.evaluate(() => {
    setAutoSave(false)
    groups.closeGroup(2)
    for (const uri of groups.activeGroup().tabs.uris()) groups.activeGroup().tabs.close(uri)
    window.disk = { ann: 'ann', bob: 'bob', cid: 'cid' }
    window.failingFiles = []
    window.writing = Promise.resolve()
    for (const name of ['ann', 'bob', 'cid']) groups.openInActiveGroup(`file:///${name}`, name, name, 'xpp')
    calls.length = 0
    document.querySelector('.xpp-toast')?.remove()
  })
})

/** Types at the beginning of each document. */
const type = (text: string, ...names: string[]) =>
  page.evaluate(
    (text, names) => {
      for (const name of names) {
        const model = monaco.editor.getModels().find(({ uri }) => uri.path.endsWith(name))!
        model.applyEdits([{ range: new monaco.Range(1, 1, 1, 1), text }])
      }
    },
    text,
    names,
  )
/** Runs an action of the active editor, such as "type", and returns its text. */
const run = (action: string, text?: string) =>
  page.evaluate(
    (action, text) => {
      groups.activeEditor().trigger('keyboard', action, { text })
      return groups.activeEditor().getValue()
    },
    action,
    text,
  )
const KEEP_DELAY_MS = 500
const { answer, called, push: choose } = fakeHost(page)
const files = () => page.evaluate(() => disk)
const toast = () => page.evaluate(() => document.querySelector('.xpp-toast')?.textContent)
/** The tabs of each group, dirty ones with "*". */
const tabs = () =>
  page.evaluate(() =>
    groups
      .groups()
      .map(({ tabsEl }) =>
        [...tabsEl.querySelectorAll('.editor-tab')]
          .map(
            (tab) => tab.querySelector('.editor-tab-label')!.textContent + (tab.matches('.dirty') ? '*' : ''),
          )
          .join(' '),
      ),
  )

test('Save writes a changed document once and clears its marks', async () => {
  await type('1', 'cid')
  expect([await tabs(), await page.title()]).toEqual([['ann bob cid*'], '● cid — Tarnforge'])
  await page.evaluate(() => push('file.onMenuSave'))
  await choose('file.onMenuSave')
  expect([await tabs(), await page.title()]).toEqual([['ann bob cid'], 'cid — Tarnforge'])
  await choose('file.onMenuSave')
  expect(await called('file.save')).toEqual([['file:///cid', '1cid', expect.any(String), false]])
})

test('what is typed while a save runs stays unsaved, and the next save writes it last', async () => {
  await page.evaluate(() => {
    window.writing = new Promise((resolve) =>
      window.addEventListener('disk-is-free', resolve, { once: true }),
    )
  })
  await type('1', 'cid')
  await choose('file.onMenuSave')
  await type('2', 'cid')
  await page.evaluate(() => window.dispatchEvent(new Event('disk-is-free')))
  await settle(page)
  expect([(await files()).cid, await tabs()]).toEqual(['1cid', ['ann bob cid*']])
  await choose('file.onMenuSave')
  expect([(await files()).cid, await tabs()]).toEqual(['21cid', ['ann bob cid']])
})

test('Undo after a save returns to the saved text first', async () => {
  await run('type', '12')
  await choose('file.onMenuSave')
  await run('type', '34')
  expect([await run('undo'), await run('undo')]).toEqual(['12cid', 'cid'])
})

test('a document is saved again once Undo or Redo restores the text of its file', async () => {
  const isMarked = async () => (await tabs())[0]!.endsWith('*')
  await run('type', '1')
  await run('undo')
  expect(await isMarked()).toBe(false)
  await run('redo')
  expect(await isMarked()).toBe(true)

  // The file gets the text with "1" while Undo restores the one without it.
  await page.evaluate(() => {
    window.writing = new Promise((resolve) =>
      window.addEventListener('disk-is-free', resolve, { once: true }),
    )
  })
  await choose('file.onMenuSave')
  await run('undo')
  expect(await isMarked()).toBe(true)
  await page.evaluate(() => window.dispatchEvent(new Event('disk-is-free')))
  await settle(page)
  expect([await isMarked(), (await files()).cid]).toEqual([true, '1cid'])
  await run('redo')
  expect(await isMarked()).toBe(false)

  // Another program changes the file while it has unsaved edits here.
  await run('type', '2')
  await page.evaluate(() => {
    disk.cid = 'theirs'
    window.dispatchEvent(new Event('focus'))
  })
  await settle(page)
  await run('undo')
  expect(await isMarked()).toBe(true)
})

test('the host receives an unsaved text once, then its edits', async () => {
  const keep = async (text: string) => {
    await type(text, 'cid')
    await advanceClock(page, KEEP_DELAY_MS)
  }
  await keep('1')
  await keep('2')
  await choose('file.onMenuSave')
  await keep('3')
  const document = { uri: 'file:///cid', diskHash: expect.any(String) }
  expect(await called('files.keepUnsaved')).toEqual([
    [{ ...document, text: '1cid' }],
    [{ ...document, edits: [{ offset: 0, length: 0, text: '2' }] }],
    [{ ...document, text: '321cid' }],
  ])
})

test('Save moves typed methods to <Methods>, except after Undo until they are edited', async () => {
  const typed = 'class X\n{\n    void run() { }\n}'
  await page.evaluate((typed) => {
    const xml = `<AxClass><SourceCode><Declaration><![CDATA[${typed}]]></Declaration><Methods /></SourceCode></AxClass>`
    disk['X.xml'] = xml
    groups.openInActiveGroup('file:///X.xml', 'X.xml', xml, 'xml')
    groups.activeEditor().setPosition({ lineNumber: 3, column: 14 })
  }, typed)
  const saveAfter = async (action: string, text?: string) => {
    await run(action, text)
    await choose('file.onMenuSave')
    await page.waitForFunction(() => !document.title.startsWith('●'))
    return (await files())['X.xml']
  }
  expect(await saveAfter('type', ' ')).toMatch(/class X\n\{\n\}.*<Name>run<\/Name>.*void run\( \) \{ \}/s)
  expect(await saveAfter('undo')).toContain('class X\n{\n    void run( ) { }\n}')
  expect(await saveAfter('type', ' ')).toMatch(/class X\n\{\n\}.*void run\( {2}\) \{ \}/s)
})

test('Save gives methods that were renamed here their new <Name>, also after Undo, but no others', async () => {
  await page.evaluate(() => {
    const method = (name: string, declared: string) =>
      `\n<Method><Name>${name}</Name><Source><![CDATA[void ${declared}() { }]]></Source></Method>`
    const xml = (...methods: string[]) =>
      `<AxClass><SourceCode><Methods>${methods.join('')}\n</Methods></SourceCode></AxClass>`
    groups.openInActiveGroup('file:///X.xml', 'X.xml', xml(method('a', 'a')), 'xml')
    // Another program adds methods.
    disk['X.xml'] = xml(method('a', 'a'), method('b', 'bb'), method('c', 'cc'))
    window.dispatchEvent(new Event('focus'))
  })
  await page.waitForFunction(() => groups.activeEditor().getValue().includes('cc'))
  const names = async () => {
    await choose('file.onMenuSave')
    await advanceClock(page, 1100)
    await page.waitForFunction(() => !document.title.startsWith('●'))
    return Array.from((await files())['X.xml']!.matchAll(/<Name>(\w+)/g), ([, name]) => name)
  }
  for (const lineNumber of [2, 4]) {
    await page.evaluate((lineNumber) => {
      const editor = groups.activeEditor()
      const column = editor.getModel()!.getLineContent(lineNumber).indexOf('()') + 1
      editor.setPosition({ lineNumber, column })
    }, lineNumber)
    await run('type', '1')
  }
  expect(await names()).toEqual(['a1', 'b', 'cc1'])
  await run('undo')
  expect(await names()).toEqual(['a1', 'b', 'cc1'])
})

test('right after Undo, Redo works although a save moves a method and another program changes the file', async () => {
  const xml = (code: string, label: string) =>
    `<AxTable><SourceCode><Declaration><![CDATA[class X\n{\n${code}\n}]]></Declaration>\n<Methods />\n</SourceCode>\n<Label>${label}</Label>\n</AxTable>`
  await page.evaluate(
    (text, changed) => {
      disk['X.xml'] = text
      groups.openInActiveGroup('file:///X.xml', 'X.xml', text, 'xml')
      groups.activeEditor().setPosition({ lineNumber: 3, column: 10 })
      groups.activeEditor().trigger('keyboard', 'type', { text: '1' })
      disk['X.xml'] = changed
    },
    xml('void run() { }', 'old'),
    xml('void run() { }', 'new'),
  )
  await run('undo')
  await choose('fsops.onChanged', { parent: '' })
  await choose('file.onMenuSave')
  expect(await run('redo')).toBe(xml('void run(1) { }', 'old'))
})

test('each cursor stays in a method that Save All moves, also behind another tab, and in Undo and Redo', async () => {
  await page.evaluate(() => {
    const old =
      '<Methods><Method><Name>old</Name><Source><![CDATA[void old() { }]]></Source></Method></Methods>'
    const code = 'class X\n{\n    void run()\n    {\n        int a;\n    }\n}'
    disk['X.xml'] =
      `<AxClass><SourceCode><Declaration><![CDATA[${code}]]></Declaration>${old}</SourceCode></AxClass>`
    groups.openInActiveGroup('file:///X.xml', 'X.xml', disk['X.xml'], 'xml')
    groups.activeEditor().setPosition({ lineNumber: 5, column: 15 })
  })
  // Monaco would remove the indentation of the new line at the next edit.
  await run('type', '\n')
  await page.evaluate(() => {
    groups.splitRight()
    groups.openInActiveGroup('file:///cid', 'cid', '', 'xpp')
  })
  await choose('file.onMenuSaveAll')
  await expect.poll(async () => (await files())['X.xml']).toContain('<Name>run</Name>')
  await page.evaluate(() => {
    groups.activeGroup().tabs.activate('file:///X.xml')
    groups.activeEditor().focus()
  })
  const textsBeforeCursors = () =>
    page.evaluate(() =>
      groups.groups().map(({ editor }) => {
        const model = editor.getModel()!
        return model.getValue().slice(0, model.getOffsetAt(editor.getPosition()!)).slice(-15)
      }),
    )
  const typed = 'int a;\n        '
  expect(await textsBeforeCursors()).toEqual([typed, typed])
  expect(await run('undo')).not.toContain('<Name>run</Name>')
  expect(await textsBeforeCursors()).toEqual([typed, typed])
  expect(await run('redo')).toContain('<Name>run</Name>')
  expect(await textsBeforeCursors()).toEqual([typed, typed])
})

test("a file that updates overwrite is saved only after the user's consent", async () => {
  await page.evaluate(() => {
    answers['files.overwritingOwner'] = (path) => (path.endsWith('bob') ? 'Microsoft' : null)
  })
  await type('1', 'ann', 'bob')
  await choose('build.onSaveDirty', { token: 1 })
  await expect.poll(() => called('build.saveDirtyDone')).toEqual([[1, 1, ['bob']]])
  expect(await toast()).toContain('bob is not saved: it belongs to Microsoft')

  const saveAll = async (pressed: number) => {
    await answer('files.confirm', pressed)
    await choose('file.onMenuSaveAll')
    await settle(page)
    return [(await files()).bob, (await called('files.confirm')).length]
  }
  expect(await saveAll(1)).toEqual(['bob', 1])
  expect(await saveAll(0)).toEqual(['1bob', 2])
  await type('2', 'bob')
  expect(await saveAll(1)).toEqual(['21bob', 2])
  await answer('files.overwritingOwner', null)
})

test("a build leaves the unsaved text of another customer's element as it is", async () => {
  const relPath = 'Isv/Isv/AxClass/Car.xml'
  await page.evaluate((relPath) => {
    for (const customer of ['a', 'b'])
      groups.openInActiveGroup(`file:///${customer}/${relPath}`, customer, 'class Car', 'xml')
    disk['Car.xml'] = 'class Car'
    answers['git.metadataPath'] = (path) => (path.startsWith('/a/') ? relPath : null)
  }, relPath)
  await type('// ', `a/${relPath}`, `b/${relPath}`)
  await choose('build.onSaveDirty', { token: 1 })
  await expect.poll(() => called('build.saveDirtyDone')).toEqual([[1, 1, []]])
  expect(await tabs()).toEqual(['ann bob cid a b*'])
  await page.evaluate(() => delete answers['git.metadataPath'])
})

test('Save All continues after a failure and reports the number of saved files to the build', async () => {
  await type('1', 'ann', 'bob', 'cid')
  await page.evaluate(() => void (failingFiles = ['ann']))
  await choose('build.onSaveDirty', { token: 7 })
  expect(await files()).toEqual({ ann: 'ann', bob: '1bob', cid: '1cid' })
  expect(await called('build.saveDirtyDone')).toEqual([[7, 2, ['ann']]])
  expect(await toast()).toBe('could not save ann: the disk is full')
  expect(await tabs()).toEqual(['ann* bob cid'])
})

test('an untitled document is saved through Save As and stays unchanged if that fails', async () => {
  await choose('files.onMenuNewTextFile')
  await page.keyboard.type('new')
  await page.evaluate(() => groups.activeGroup().tabs.move(groups.activeGroup().tabs.activeUri()!, 1))
  const label = (await page.title()).replace(/^● | — .*$/g, '')
  await answer('files.saveAsDialog', '/dan')
  await page.evaluate(() => void (failingFiles = ['dan']))
  // A build asks nothing, because the user may be typing in this window.
  await choose('build.onSaveDirty', { token: 1 })
  await expect.poll(() => called('build.saveDirtyDone')).toEqual([[1, 0, []]])
  await choose('file.onMenuSave')
  expect(await called('files.saveAsDialog')).toEqual([[`${label}.xpp`]])
  expect([await tabs(), await toast()]).toEqual([
    [`ann ${label}* bob cid`],
    'could not save dan: the disk is full',
  ])

  await page.evaluate(() => void (failingFiles = []))
  await choose('file.onMenuSave')
  expect([await tabs(), await page.title(), (await files()).dan]).toEqual([
    ['ann dan bob cid'],
    'dan — Tarnforge',
    'new',
  ])
  expect(await called('workspace.addRecent')).toEqual([['/dan', 'file']])
  await page.keyboard.type('er')
  expect(await page.evaluate(() => groups.activeEditor().getValue())).toBe('newer')
})

test('Save As onto an open file replaces the text of its document', async () => {
  await type('1', 'bob', 'cid')
  await answer('files.saveAsDialog', '/bob')
  await choose('files.onMenuSaveAs')
  expect(await tabs()).toEqual(['ann bob'])
  expect(await page.evaluate(() => [disk.bob, groups.activeEditor().getValue()])).toEqual(['1cid', '1cid'])
})

const [SAVE, DISCARD, CANCEL] = [0, 1, 2]

test.each([
  [SAVE, ['ann bob'], '1cid'],
  [DISCARD, ['ann bob'], 'cid'],
  [CANCEL, ['ann bob cid*'], 'cid'],
])('closing a changed document, answer %i', async (pressed, shown, text) => {
  await type('1', 'cid')
  await answer('files.confirm', pressed)
  await choose('files.onMenuCloseEditor')
  expect([await tabs(), (await files()).cid]).toEqual([shown, text])
  expect((await called('files.confirm'))[0]).toEqual([
    {
      message: 'Do you want to save the changes you made to cid?',
      detail: "Your changes will be lost if you don't save them.",
      buttons: ['Save', "Don't Save", 'Cancel'],
    },
  ])
})

test('the close button asks too, and a document that can not be saved stays open', async () => {
  await type('1', 'cid')
  await page.evaluate(() => void (failingFiles = ['cid']))
  await answer('files.confirm', SAVE)
  await page.click('[data-uri="file:///cid"] .editor-tab-close')
  await settle(page)
  expect(await tabs()).toEqual(['ann bob cid*'])
  await page.click('[data-uri="file:///bob"] .editor-tab-close')
  await settle(page)
  expect([await tabs(), (await called('files.confirm')).length]).toEqual([['ann cid*'], 1])
})

test('Close Editor does not ask while another group shows the document, which stays unsaved', async () => {
  await type('1', 'cid')
  await page.evaluate(() => groups.splitRight())
  await choose('files.onMenuCloseEditor')
  expect([await tabs(), await called('files.confirm')]).toEqual([['ann bob cid*', ''], []])
})

test.each([
  ['nothing unsaved', [], CANCEL, [], true],
  ['one file, Cancel', ['ann'], CANCEL, ['ann'], false],
  ['two files, Cancel', ['ann', 'bob'], CANCEL, ['2 files'], false],
  ["Don't Save", ['ann', 'bob'], DISCARD, ['2 files'], true],
  ['Save', ['ann', 'bob'], SAVE, ['2 files'], true],
  ['Save, but one fails', ['ann', 'cid'], SAVE, ['2 files'], false],
])('leaving the page with %s', async (_case, changed, pressed, asked, leaves) => {
  await type('1', ...changed)
  await answer('files.confirm', pressed)
  await page.evaluate(() => void (failingFiles = ['cid']))
  expect(await page.evaluate(() => (window as LeaveQuestion).__tarnForgeMayLeave!())).toBe(leaves)
  expect(
    (await called('files.confirm')).map(([question]) => (question as { message: string }).message),
  ).toEqual(asked.map((what) => `Do you want to save the changes you made to ${what}?`))
})

test('leaving the page right after Save does not ask', async () => {
  await type('1', 'cid')
  const leaves = await page.evaluate(() => {
    push('file.onMenuSave')
    return (window as LeaveQuestion).__tarnForgeMayLeave!()
  })
  expect([leaves, await called('files.confirm'), (await files()).cid]).toEqual([true, [], '1cid'])
})

test('Auto Save is debounced and reports a failure only once', async () => {
  await page.evaluate(() => setAutoSave(true))
  await page.evaluate(() => void (failingFiles = ['bob']))
  await type('1', 'bob', 'cid')
  await advanceClock(page, 600)
  await type('2', 'bob', 'cid')
  await advanceClock(page, 600)
  expect(await called('file.save')).toEqual([])
  await advanceClock(page, 600)
  expect([await tabs(), (await files()).cid, await toast()]).toEqual([
    ['ann bob* cid'],
    '21cid',
    'could not save bob: the disk is full',
  ])
  await page.evaluate(() => document.querySelector('.xpp-toast')!.remove())
  await type('3', 'bob')
  await advanceClock(page, 1100)
  expect([(await called('file.save')).length, await toast()]).toEqual([3, undefined])
})

test('the document of a renamed file keeps its place and its unsaved text', async () => {
  await type('1\n', 'bob')
  await page.evaluate(() => {
    disk.bill = disk.bob!
    delete disk.bob
  })
  await choose('fsops.onChanged', { parent: '', renamed: { from: '/bob', to: '/bill' } })
  expect([await tabs(), await page.title()]).toEqual([['ann bill* cid'], 'cid — Tarnforge'])
  // What a build has found in the saved text is still shown where the unsaved lines have moved it.
  expect(
    await page.evaluate(() => workbench.movedLines.atPresentLine({ file: 'file:///bill', line: 1 }).line),
  ).toBe(2)
  await choose('file.onMenuSaveAll')
  expect([await tabs(), await files()]).toEqual([
    ['ann bill cid'],
    { ann: 'ann', bill: '1\nbob', cid: 'cid' },
  ])
})

test.each([
  ['nothing unsaved', '', ['ann cid*']],
  ['unsaved text', '2', ['ann cid* Untitled*']],
])('unsaved text follows its file to the name of a deleted one with %s', async (_what, typed, expected) => {
  await type('1', 'bob')
  if (typed) await type(typed, 'cid')
  await page.evaluate(() => delete disk.cid)
  await choose('fsops.onChanged', { parent: '' })
  await page.evaluate(() => {
    disk.cid = disk.bob!
    delete disk.bob
  })
  await choose('fsops.onChanged', { parent: '', renamed: { from: '/bob', to: '/cid' } })
  expect((await tabs()).map((names) => names.replace(/-\d+/, ''))).toEqual(expected)
  await page.evaluate(() => groups.activeGroup().tabs.activate('file:///cid'))
  await choose('file.onMenuSave')
  expect(await files()).toEqual({ ann: 'ann', cid: '1bob' })
})

test.each(['file.save', 'files.overwritingOwner'] as const)(
  'a save writes the new file if the element is renamed during its call of %s',
  async (call) => {
    await page.evaluate((call) => {
      const answer = { [call]: answers[call] }
      const rename = async () => {
        Object.assign(answers, answer)
        const element = { oldName: 'Bob', newName: 'Bill', oldHash: '', newHash: '' }
        disk.bill = disk.bob!
        delete disk.bob
        push('fsops.onChanged', { parent: '', renamed: { from: '/bob', to: '/bill', element } })
        if (call === 'file.save') throw Object.assign(new Error('bob is gone'), { code: 'ENOENT' })
        return null
      }
      Object.assign(answers, { [call]: rename })
      const model = monaco.editor.getModels().find(({ uri }) => uri.path.endsWith('bob'))!
      model.setValue('<AxTable><Name>Bob</Name>1</AxTable>')
    }, call)
    await choose('file.onMenuSaveAll')
    await expect.poll(async () => (await files()).bill).toBe('<AxTable><Name>Bill</Name>1</AxTable>')
    expect([await tabs(), await toast(), Object.keys(await files())]).toEqual([
      ['ann bill cid'],
      undefined,
      ['ann', 'cid', 'bill'],
    ])
  },
)

test('Save follows a file that is renamed right after the key was pressed', async () => {
  await type('1', 'cid')
  await page.evaluate(() => {
    disk.dan = disk.cid!
    delete disk.cid
    push('file.onMenuSave')
    push('fsops.onChanged', { parent: '', renamed: { from: '/cid', to: '/dan' } })
  })
  await expect.poll(tabs).toEqual(['ann bob dan'])
  expect(await files()).toEqual({ ann: 'ann', bob: 'bob', dan: '1cid' })
})

test.each([
  ['saved', ''],
  ['unsaved', ' '],
])('Undo after a rename does not bring the old name back into %s text', async (_state, typed) => {
  const xml = (name: string) => `<AxTable><Name>${name}</Name></AxTable>`
  await page.evaluate((text) => void (disk.cid = text), xml('Cid'))
  await choose('fsops.onChanged', { parent: '' })
  if (typed) await type(typed, 'cid')
  await page.evaluate((text) => {
    disk.dan = text
    delete disk.cid
    const element = { oldName: 'Cid', newName: 'Dan', oldHash: '', newHash: '' }
    push('fsops.onChanged', { parent: '', renamed: { from: '/cid', to: '/dan', element } })
  }, xml('Dan'))
  const text = () =>
    page.evaluate(() => {
      const model = monaco.editor.getModels().find(({ uri }) => uri.path.endsWith('dan'))!
      void model.undo()
      return model.getValue()
    })
  await expect.poll(text).toBe(typed + xml('Dan'))
  expect(await text()).toBe(typed + xml('Dan'))
})

test('cursors stay in their lines while an element is renamed, also behind another tab', async () => {
  const xml = (name: string, ...lines: string[]) =>
    `<AxTable>\n<Name>${name}</Name>\n${lines.join('\n')}\n</AxTable>`
  await page.evaluate((text) => void (disk.cid = text), xml('Cid', 'a', 'b', 'c'))
  await choose('fsops.onChanged', { parent: '' })
  const typeIn = (lineNumber: number, text: string) =>
    page.evaluate(
      (lineNumber, text) => {
        groups.activeEditor().focus()
        groups.activeEditor().setPosition({ lineNumber, column: 9 })
        groups.activeEditor().trigger('keyboard', 'type', { text })
      },
      lineNumber,
      text,
    )
  await typeIn(5, '1')
  await page.evaluate(() => {
    groups.splitRight()
    groups.openInActiveGroup('file:///ann', 'ann', '', 'xpp')
    groups.groups()[0]!.tabs.activate('file:///cid')
    // The rename waits for a write.
    window.writing = new Promise((resolve) =>
      window.addEventListener('disk-is-free', resolve, { once: true }),
    )
  })
  await choose('file.onMenuSave')
  await page.evaluate(
    (text) => {
      disk.dan = text
      delete disk.cid
      const element = { oldName: 'Cid', newName: 'Daniel', oldHash: '', newHash: '' }
      push('fsops.onChanged', { parent: '', renamed: { from: '/cid', to: '/dan', element } })
    },
    xml('Daniel', 'a', 'b', 'c'),
  )
  await typeIn(5, '2')
  await typeIn(3, '3')
  await page.evaluate(() => window.dispatchEvent(new Event('disk-is-free')))
  const text = () => page.evaluate(() => groups.activeEditor().getValue())
  await expect.poll(text).toBe(xml('Daniel', 'a3', 'b', 'c12'))
  expect(await run('type', '4')).toBe(xml('Daniel', 'a34', 'b', 'c12'))
  await page.evaluate(() => {
    groups.groups()[1]!.tabs.activate('file:///dan')
  })
  expect(await run('type', '5')).toBe(xml('Daniel', 'a34', 'b', 'c125'))
})

test('a deleted file is marked on its tab, and only Save or the question on closing creates it again', async () => {
  const deleted = () =>
    page.$$eval('.editor-tab.deleted', (all) => all.map((tab) => tab.getAttribute('title')))
  await page.evaluate(() => void delete disk.cid)
  await choose('fsops.onChanged', { parent: '' })
  expect(await deleted()).toEqual(['file:///cid (deleted)'])

  await type('1', 'cid')
  await page.evaluate(() => setAutoSave(true))
  await advanceClock(page, 1100)
  expect(await toast()).toBe('could not save cid: it was deleted; Save creates it again')
  await choose('file.onMenuSaveAll')
  expect(await toast()).toBe('not saved, because the file was deleted: cid. Save creates it again')
  await choose('build.onSaveDirty', { token: 7 })
  expect(await called('build.saveDirtyDone')).toEqual([[7, 0, ['cid']]])
  expect(await files()).toEqual({ ann: 'ann', bob: 'bob' })
  await choose('file.onMenuSave')
  expect([(await files()).cid, await deleted()]).toEqual(['1cid', []])

  await page.evaluate(() => void delete disk.cid)
  await choose('fsops.onChanged', { parent: '' })
  await type('2', 'cid')
  await answer('files.confirm', SAVE)
  expect(await page.evaluate(() => (window as LeaveQuestion).__tarnForgeMayLeave!())).toBe(true)
  expect((await files()).cid).toBe('21cid')
})

test('a document opened for a file that is yet to be created is saved like any other', async () => {
  await page.evaluate(() => groups.openInActiveGroup('file:///dan', 'dan', '', 'xpp'))
  await type('new', 'dan')
  await settle(page)
  await choose('file.onMenuSaveAll')
  expect((await files()).dan).toBe('new')
})

test('Revert asks before it drops changes, and undo brings them back', async () => {
  await page.evaluate(() => void (disk.cid = 'theirs'))
  await type('1', 'cid')
  await answer('files.confirm', 1)
  await choose('files.onMenuRevert')
  expect(await tabs()).toEqual(['ann bob cid*'])
  await answer('files.confirm', 0)
  await choose('files.onMenuRevert')
  expect([await tabs(), await page.evaluate(() => groups.activeEditor().getValue())]).toEqual([
    ['ann bob cid'],
    'theirs',
  ])
  await page.evaluate(() => groups.activeEditor().trigger('test', 'undo', null))
  expect([await tabs(), await page.evaluate(() => groups.activeEditor().getValue())]).toEqual([
    ['ann bob cid*'],
    '1cid',
  ])
})

test('opening a recent file that no longer exists shows a readable message', async () => {
  await choose('files.onMenuOpenPath', '/old/dan')
  expect([await tabs(), await toast()]).toEqual([['ann bob cid'], 'could not open dan: the file is gone'])
})

test('activating a tab reloads external changes', async () => {
  await page.evaluate(() => {
    disk.bob = 'theirs'
    groups.activeGroup().tabs.activate('file:///bob')
  })
  await expect.poll(() => page.evaluate(() => groups.activeEditor().getValue())).toBe('theirs')
  expect(await tabs()).toEqual(['ann bob cid'])
})

test('focusing the window reloads external changes, except in dirty documents', async () => {
  await type('1', 'bob')
  await page.evaluate(() => {
    disk.bob = disk.cid = 'theirs 🙂'
    window.dispatchEvent(new Event('focus'))
  })
  await settle(page)
  expect(await page.evaluate(() => monaco.editor.getModels().map((model) => model.getValue()))).toEqual([
    'ann',
    '1bob',
    'theirs 🙂',
  ])
  expect(await tabs()).toEqual(['ann bob* cid'])
})

test('unsaved text receives what a designer writes into its file, and can then be saved', async () => {
  const [oldText, newText] = ['one\ntwo\nthree', 'one\ntwo\nthree\nfour'] as const
  await page.evaluate((text) => {
    disk['T.xml'] = text
    groups.openInActiveGroup('file:///T.xml', 'T.xml', text, 'xml')
  }, oldText)
  await type('typed ', 'T.xml')
  await settle(page)
  await page.evaluate((text) => void (disk['T.xml'] = text), newText)
  await choose('files.onWritten', 'file:///T.xml')
  await choose('file.onMenuSave')
  const saved = [['file:///T.xml', `typed ${newText}`, textHash(newText), false]]
  await expect.poll(() => called('file.save')).toEqual(saved)
})

test('unsaved text receives what another program changes in other lines, and can then be saved', async () => {
  const text = (last: number) => `a\nb\nc ${last}`
  await page.evaluate((text) => {
    disk.eve = text
    groups.openInActiveGroup('file:///eve', 'eve', text, 'xpp')
  }, text(3))
  await type('\n', 'eve')
  await settle(page)
  await page.evaluate((text) => {
    disk.eve = text
    push('fsops.onChanged', { parent: '' })
  }, text(4))
  await expect.poll(() => page.evaluate(() => groups.activeEditor().getValue())).toBe(`\n${text(4)}`)
  await choose('file.onMenuSave')
  const saved = [['file:///eve', `\n${text(4)}`, textHash(text(4)), false]]
  await expect.poll(() => called('file.save')).toEqual(saved)
})

test('a save adds what another program has just changed in other lines', async () => {
  const text = (last: number) => `a\nb\nc ${last}`
  await page.evaluate((text) => groups.openInActiveGroup('file:///fay', 'fay', text, 'xpp'), text(3))
  await type('1', 'fay')
  await settle(page)
  await page.evaluate((text) => void (disk.fay = text), text(4))
  await choose('file.onMenuSave')
  await expect.poll(async () => (await files()).fay).toBe(`1${text(4)}`)
  const hashes = (await called('file.save')).map(([, , expectedHash]) => expectedHash)
  expect([hashes, await toast()]).toEqual([[textHash(text(3)), textHash(text(4))], undefined])
})

test('unsaved text receives a change of its file only when there is nothing to redo', async () => {
  const change = async (text: string) => {
    await page.evaluate((text) => void (disk.cid = text), text)
    await choose('fsops.onChanged', { parent: '' })
    await advanceClock(page, 5000)
  }
  await change('a\nb\nc')
  await run('type', '1')
  await choose('file.onMenuSave')
  await run('undo')
  await change('1a\nb\nC')
  expect(await run('redo')).toBe('1a\nb\nc')
  await expect.poll(() => page.evaluate(() => groups.activeEditor().getValue())).toBe('1a\nb\nC')
})

test('Redo still works after another program has changed the file', async () => {
  const shown = () => page.evaluate(() => groups.activeEditor().getValue())
  const change = async (text: string) => {
    await page.evaluate((text) => void (disk.cid = text), text)
    await choose('fsops.onChanged', { parent: '' })
    await advanceClock(page, 2000)
    await expect.poll(shown).toBe(text)
  }
  const below = '\n'.repeat(200)
  await change(`a\nb\nc${below}`)
  await run('type', '1')
  await run('undo')
  await page.evaluate(() => groups.activeEditor().setScrollTop(999))
  await change(`a\nb\nC${below}`)
  await change(`a\nb\nC2${below}`)
  expect(await tabs()).toEqual(['ann bob cid'])
  expect(await page.evaluate(() => groups.activeEditor().getScrollTop())).toBe(999)
  expect(await run('redo')).toBe(`1a\nb\nC2${below}`)
  await choose('file.onMenuSave')
  expect((await files()).cid).toBe(`1a\nb\nC2${below}`)

  // This change is merged with unsaved text.
  await run('undo')
  await page.evaluate((text) => void (disk.cid = text), `1a\nb\nC3${below}`)
  await page.evaluate(() => push('file.onMenuSave'))
  await advanceClock(page, 2000)
  await expect.poll(async () => (await files()).cid).toBe(`a\nb\nC3${below}`)
  expect(await run('redo')).toBe(`1a\nb\nC3${below}`)
})

test('Redo returns to where the user was typing, although Undo has shown a reloaded change', async () => {
  await run('type', 'x')
  await choose('file.onMenuSave')
  await page.evaluate(() => void (disk.cid = 'xcid\nnew'))
  await choose('fsops.onChanged', { parent: '' })
  expect(await run('undo')).toBe('xcid')
  expect(await run('redo')).toBe('xcid\nnew')
  expect(await run('type', 'y')).toBe('xycid\nnew')
})

test("one Undo removes the last edit but not a colleague's change, which the next save adds again", async () => {
  const text = (first: string, last: number) => `${first}\nb\nc ${last}`
  await page.evaluate(
    (text) => {
      disk.gil = text
      groups.openInActiveGroup('file:///gil', 'gil', text, 'xpp')
    },
    text('a', 3),
  )
  await run('type', '1')
  await settle(page)
  await page.evaluate(
    (text) => {
      disk.gil = text
      push('fsops.onChanged', { parent: '' })
    },
    text('a', 4),
  )
  const shown = () => page.evaluate(() => groups.activeEditor().getValue())
  await expect.poll(shown).toBe(text('1a', 4))
  await run('undo')
  expect(await shown()).toBe(text('a', 3))
  await run('redo')
  expect(await shown()).toBe(text('1a', 4))
  await run('undo')
  await run('type', '2')
  await choose('file.onMenuSave')
  await expect.poll(async () => (await files()).gil).toBe(text('2a', 4))
  expect([await shown(), (await tabs())[0]]).toEqual([text('2a', 4), 'ann bob cid gil'])
})

test('a file that another program is still writing is neither loaded nor merged, and its save waits', async () => {
  const text = (last: string) => `<AxClass>\n<A/>\n<B/>\n<C/>${last}`
  await page.evaluate((text) => {
    for (const name of ['gus', 'hal']) {
      disk[name] = text
      groups.openInActiveGroup(`file:///${name}`, name, text, 'xml')
    }
  }, text('</AxClass>'))
  await type(' ', 'hal')
  await settle(page)
  const models = () =>
    page.evaluate(() => monaco.editor.getModels().flatMap((model) => model.getValue().match(/.*Ax.*/s) ?? []))
  await page.evaluate((half) => void (disk.gus = disk.hal = half), text('<'))
  await choose('fsops.onChanged', { parent: '' })
  await choose('file.onMenuSave')
  await advanceClock(page, 5000)
  expect(await models()).toEqual([text('</AxClass>'), ` ${text('</AxClass>')}`])
  expect((await files()).hal).toBe(text('<'))

  await page.evaluate((whole) => void (disk.gus = disk.hal = whole), text('<D/></AxClass>'))
  await advanceClock(page, 1000)
  expect(await models()).toEqual([text('<D/></AxClass>'), ` ${text('<D/></AxClass>')}`])
  expect((await files()).hal).toBe(` ${text('<D/></AxClass>')}`)
})

test('a file that was opened while another program was writing it is saved once it is complete', async () => {
  const [half, whole] = ['<AxClass>\n<A/>\n<B/>\n<', '<AxClass>\n<A/>\n<B/>\n<C/></AxClass>'] as const
  await page.evaluate((half) => {
    disk.gus = half
    groups.openInActiveGroup('file:///gus', 'gus', half, 'xml')
  }, half)
  await type(' ', 'gus')
  await choose('file.onMenuSave')
  await advanceClock(page, 5000)
  expect((await files()).gus).toBe(half)

  await page.evaluate((whole) => void (disk.gus = whole), whole)
  await advanceClock(page, 1000)
  expect((await files()).gus).toBe(` ${whole}`)
})

test('unsaved text that its file has as well counts as saved', async () => {
  await type('1', 'cid')
  await page.evaluate(() => void (disk.cid = '1cid'))
  await choose('fsops.onChanged', { parent: '' })
  expect(await tabs()).toEqual(['ann bob cid'])
})

test.each([
  ['deleted', ''],
  ['changed in the same line', 'theirs'],
])('Auto Save continues once a file that was %s is as before', async (_what, text) => {
  await type('1', 'cid')
  await page.evaluate((text) => {
    if (text) disk.cid = text
    else delete disk.cid
  }, text)
  await choose('fsops.onChanged', { parent: '' })
  await page.evaluate(() => setAutoSave(true))
  await advanceClock(page, 1100)
  await page.evaluate(() => void (disk.cid = 'cid'))
  await choose('fsops.onChanged', { parent: '' })
  await advanceClock(page, 1100)
  expect((await files()).cid).toBe('1cid')
})

test('unsaved text of a renamed element receives later changes of its file', async () => {
  const xml = (name: string, label = '') =>
    `<AxTable>\n<Name>${name}</Name>\n<A/>\n<Label>${label}</Label></AxTable>`
  await page.evaluate((text) => void (disk.cid = text), xml('Cid'))
  await choose('fsops.onChanged', { parent: '' })
  await type(' ', 'cid')
  const element = {
    oldName: 'Cid',
    newName: 'Dan',
    oldHash: textHash(xml('Cid')),
    newHash: textHash(xml('Dan')),
  }
  await page.evaluate((text) => {
    disk.dan = text
    delete disk.cid
  }, xml('Dan'))
  await choose('fsops.onChanged', { parent: '', renamed: { from: '/cid', to: '/dan', element } })
  const text = () => page.evaluate(() => groups.activeEditor().getValue())
  await expect.poll(text).toBe(` ${xml('Dan')}`)
  await settle(page)
  await page.evaluate((text) => void (disk.dan = text), xml('Dan', 'New'))
  await choose('fsops.onChanged', { parent: '' })
  await expect.poll(text).toBe(` ${xml('Dan', 'New')}`)
})
