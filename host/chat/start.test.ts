/*
 * Drives the chat service from its IPC channels down to the files on disk, with a scripted chat
 * server in place of the model. `startChat` builds a temporary metadata root, indexes it, starts
 * the service on a test host, and returns helpers that share this state. A test scripts the
 * server's replies first, then sends a prompt, answers the approvals that get pushed, and checks
 * the files, the pushed events and the requests that reached the server. A turn that needs an
 * approval stays open until it's answered, so such tests keep the promise of the turn and await it
 * later.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  symlinkSync,
  unlinkSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { fsPathToCanonicalUri } from '@tarn-forge/common/canonical-file-uri'
import { composeAttachedPrompt } from '@tarn-forge/common/chat-attachment'
import { createEmitter } from '@tarn-forge/common/emitter'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { serializeModelDescriptor } from '@tarn-forge/xml-metadata'
import { afterEach, expect, test, vi } from 'vitest'
import type { BuildState } from '../build/channels'
import type { ActiveProjectFile } from '../projects/project-state'
import { startChatServer } from '../testing/chat-server'
import { indexInThread } from '../testing/index-in-thread'
import { testHost } from '../testing/test-host'
import { testPage } from '../testing/test-page'
import type { ChatApprovalRequest, ChatReplyEvent, ChatSessionMeta } from './channels'
import { startChatService } from './start'

const CAR = 'Fleet/Fleet/AxClass/Car.xml'
/**
 * The fixture files and the writes of the model share this text. With the same line breaks and
 * indentation on both sides, a write of `park` differs from the file in its `return` line alone.
 */
const source = (name: string, value: string) => `\nint ${name}()\n{\n    return ${value};\n}\n`
const method = (name: string) =>
  `<Method><Name>${name}</Name><Source><![CDATA[${source(name, name)}]]></Source></Method>`
/**
 * The byte order mark and the CRLF line ends are part of what the tests check. They compare whole
 * files with this text, so a write that dropped the mark or mixed in a bare line feed would fail
 * them.
 */
const classXml = (name: string) =>
  `\uFEFF<AxClass>\n<Name>${name}</Name>\n<SourceCode><Methods>\n${['drive', 'park'].map(method).join('\n')}\n</Methods></SourceCode>\n</AxClass>`.replaceAll(
    '\n',
    '\r\n',
  )
const descriptor = (name: string, publisher: string, moduleReferences: string[] = []) =>
  serializeModelDescriptor({ name, publisher, moduleReferences })
/**
 * `args` is normally an object. A string stands for raw argument text, which lets a test send JSON
 * that breaks off, or no arguments at all.
 */
const call = (name: string, args: unknown) => ({ name, arguments: args })
/**
 * Sends `park` alone, with `return 4711` in place of `return park`, so `drive` has to survive
 * although the model doesn't mention it. Without an earlier read, this write gets as far as an
 * approval, but in Auto mode it's refused.
 */
const write = (path = CAR) =>
  call('metadata_write', { path, model: { methods: [{ name: 'park', source: source('park', '4711') }] } })
/**
 * Without names the list is empty, which stands for the whole element: `write()` is accepted after
 * `read()`, but not after `read('drive')`.
 */
const read = (...methods: string[]) => call('metadata_read', { path: CAR, methods })
const newClass = (path: string, name = 'Bus') =>
  call('metadata_write', { path, model: { type: 'AxClass', name, declaration: `class ${name}\n{\n}` } })
const user = (content: string) => ({ role: 'user', content })

// The stubbed variables belong to the whole process, so the server address of one test would
// otherwise still be set when the next one begins.
afterEach(() => void vi.unstubAllEnvs())

/**
 * `files` is spread last, so a test can also replace a default file, as the one with the CRLF
 * descriptor does. Files given here exist before the index is built, unlike those that a test
 * writes later.
 */
async function startChat(settings: object = {}, files: Record<string, string> = {}) {
  // Two models with different rights: Fleet can be changed, while Base counts as a Microsoft model
  // because of its publisher, and writes to it are refused. Base lies in the package Suite, so the
  // names of package and model differ there.
  const root = tempFolder({
    'Fleet/Descriptor/Fleet.xml': descriptor('Fleet', 'Contoso', ['Base']),
    'Suite/Descriptor/Base.xml': descriptor('Base', 'Microsoft Corporation'),
    [CAR]: classXml('Car'),
    'Suite/Base/AxClass/Cust.xml': classXml('Cust'),
    ...files,
  })
  const [server, aotIndexRequest] = await Promise.all([startChatServer(), indexInThread(root)])
  // The address is known only once the server runs, and it has to be set before the service
  // starts.
  vi.stubEnv('XPP_KIMI_BASE_URL', server.baseUrl)
  vi.stubEnv('RUD_URIV_UZA_ZER', 'sk-secret')
  const host = testHost({ ...settings })
  const projectChanged = createEmitter<[]>()
  let project: ActiveProjectFile | null = null
  // Has no result of its own, so a test that lets a compile go through must first set one.
  const buildRun = vi.fn<() => Promise<BuildState>>()
  const cancelBuild = vi.fn()
  // Stands for the editor's documents with unsaved edits, as canonical URIs. The service can only
  // query it: nothing here announces a change, so a waiting approval has to notice one by itself.
  const unsavedUris = new Set<string>()
  const reportFileChanges = vi.fn()
  const { followRename } = startChatService(host, {
    aot: {
      getAotRoot: () => root,
      isReady: () => true,
      failure: () => undefined,
      aotIndexRequest,
      // Goes to the same index thread that answers the searches. That's how a search after a
      // write, even in the same round of calls, finds the new text.
      reindexFiles: (paths) => aotIndexRequest('indexFiles', { paths }),
    },
    projects: {
      // Reads the variable at each call, so the service sees the project that `activateProject`
      // has set since.
      getActiveProjectFile: () => project,
      onChanged: projectChanged.on,
    },
    // Treats no package as prebuilt, so the build gets all the packages that the service asks for.
    omitPrebuilt: async (packages) => [...packages],
    reportFileChanges,
    buildRun,
    cancelBuild,
    unsavedTexts: { has: (uri) => unsavedUris.has(uri), documents: () => [...unsavedUris] },
  })
  // The pushes pile up from the start of the test and are never cleared here. The type is only
  // asserted, not checked.
  const pushed = <T>(channel: string) =>
    host.pushes.filter(([name]) => name === channel).map(([, payload]) => payload as T)
  // A further page on the same router, and so a window with a conversation of its own in the same
  // service.
  const openWindow = () => {
    const page = testPage(host.router)
    const send = (...messages: object[]) => page.request('chat:send', messages)
    return { ...page, send }
  }
  const approvals = () => pushed<ChatApprovalRequest>('chat:approval')
  // Takes the whole conversation as the page shows it, not just the new prompt. The service
  // compares it with the saved messages to decide whether it continues a session.
  const send = (...messages: object[]) => host.request('chat:send', messages)
  return {
    ...host,
    root,
    server,
    buildRun,
    cancelBuild,
    reportFileChanges,
    followRename,
    openWindow,
    send,
    approvals,
    events: () => pushed<ChatReplyEvent>('chat:stream'),
    read: (path = CAR) => readFileSync(join(root, path), 'utf8'),
    sessions: () => host.request('chat:listSessions') as Promise<ChatSessionMeta[]>,
    /** Runs a turn with one round of calls, and returns their results as the model received them. */
    async runTools(...toolCalls: object[]) {
      // Scripts a single reply, which must be in place before the prompt is sent. The request that
      // brings back the results then gets the server's default answer, and the turn ends.
      await server.play({ toolCalls })
      expect(await send(user('go'))).toMatchObject({ ok: true })
      // The last request is the one with the results. Each run sends a bare "go", which doesn't
      // continue the exchange before it, so no results of earlier runs are among them. What the
      // tools remember of their reads does last from run to run.
      const { messages } = (await server.requests()).at(-1)!.body
      return messages.filter(({ role }) => role === 'tool').map(({ content }) => content)
    },
    // `count` is the number of approvals pushed since the start of the test, including answered
    // and replaced ones. A second approval therefore needs `nextApproval(2)`, and one too many
    // fails the check as well.
    async nextApproval(count = 1) {
      await expect.poll(approvals, { timeout: 10_000 }).toHaveLength(count)
      return approvals().at(-1)!
    },
    // Only marks the file as edited. Its text on disk stays as it was, which is all that the tools
    // can read.
    editInWindow: (path = CAR) => void unsavedUris.add(fsPathToCanonicalUri(join(root, path))),
    /** Saves the user's text, or reverts the edits if there is none. */
    endEdit(text?: string, path = CAR) {
      // The text is written before the mark goes. In the other order, the service could for a
      // moment see a file without edits that still has its old text.
      if (text !== undefined) writeFileSync(join(root, path), text)
      unsavedUris.delete(fsPathToCanonicalUri(join(root, path)))
    },
    // The project is set before the event, because a listener that asks for the active project
    // must already get the new one.
    activateProject(folder: string) {
      project = { name: 'Trips', relPath: 'Trips.rnrproj', absPath: join(folder, 'Trips.rnrproj') }
      projectChanged.emit()
    },
  }
}

test('an approved write changes only the sent method, and search finds it', async () => {
  const chat = await startChat()
  // Not awaited here, because the turn can't end before the approval below is answered.
  const results = chat.runTools(write(), call('metadata_search_source', { query: '4711' }))
  const { approvalId, action, preview } = await chat.nextApproval()
  expect(action).toBe(`Change ${CAR}`)
  // The model sent its text with bare line feeds. The added line already has the CRLF of the file,
  // so the preview shows what will really be written.
  expect(preview).toContain('\n-    return park;\r\n+    return 4711;\r\n')
  // A page that asks for the waiting approval gets the same request as the one that was pushed.
  expect(await chat.request('chat:pendingApproval')).toEqual(chat.approvals()[0])
  expect(chat.read()).toBe(classXml('Car'))
  expect(await chat.request('chat:approve', approvalId, true)).toBe(true)
  expect(await results).toEqual([`wrote ${CAR}`, expect.stringContaining('return 4711')])
  expect(chat.read()).toBe(classXml('Car').replace('return park', 'return 4711'))
  expect(chat.reportFileChanges.mock.calls).toEqual([[{ changed: [join(chat.root, CAR)] }]])
  // An answer uses up the approval, so a second click has no effect.
  expect(await chat.request('chat:approve', approvalId, true)).toBe(false)
  expect(await chat.request('chat:pendingApproval')).toBeNull()
})

test('a new element has the line ends of its model, also in the preview', async () => {
  // A new file has no line ends of its own to keep, and `newClass` sends bare line feeds. The CRLF
  // expected below must therefore come from the files around it.
  const crlfDescriptor = descriptor('Fleet', 'Contoso', ['Base']).replaceAll('\n', '\r\n')
  const chat = await startChat({}, { 'Fleet/Descriptor/Fleet.xml': crlfDescriptor })
  const path = 'Fleet/Fleet/AxClass/Bus.xml'
  const results = chat.runTools(newClass(path))
  const { approvalId, preview } = await chat.nextApproval()
  await chat.request('chat:approve', approvalId, true)
  expect(await results).toEqual([`wrote ${path}`])
  expect(chat.read(path)).toContain('class Bus\r\n{')
  // In the preview of a new file each line is an added one. Without the leading plus signs it has
  // to equal the file exactly, line ends included.
  expect(chat.read(path)).toBe(preview.replace(/^\+/gm, ''))
})

test('a data source that the model adds lists the fields of its table', async () => {
  const form = 'Fleet/Fleet/AxForm/Cars.xml'
  const table =
    '<AxTable><Name>CarTable</Name><Fields><AxTableField><Name>Plate</Name></AxTableField></Fields></AxTable>'
  const chat = await startChat({}, { 'Fleet/Fleet/AxTable/CarTable.xml': table })
  // Names the table but no fields. The ones expected below are `Plate` from the table's XML and
  // three that no file here declares.
  const AxFormDataSource = { Name: 'Car', Table: 'CarTable' }
  const model = { name: 'Cars', raw: { AxForm: { DataSources: { AxFormDataSource } } } }
  const results = chat.runTools(call('metadata_write', { path: form, model }))
  await chat.request('chat:approve', (await chat.nextApproval()).approvalId, true)
  expect(await results).toEqual([`wrote ${form}`])
  expect([...chat.read(form).matchAll(/<DataField>(\w+)/g)].map(([, name]) => name)).toEqual([
    'dataAreaId',
    'Plate',
    'RecId',
    'TableId',
  ])
})

test('a write that is denied leaves the file alone', async () => {
  const chat = await startChat()
  const results = chat.runTools(write())
  // Sends the string 'true' on purpose. Only the boolean approves a write, and any other value,
  // even a truthy one, has to decline it.
  await chat.request('chat:approve', (await chat.nextApproval()).approvalId, 'true')
  expect(await results).toEqual([expect.stringContaining('was declined by the user')])
  expect(chat.read()).toBe(classXml('Car'))
})

test('a waiting approval follows its file', async () => {
  const chat = await startChat()
  chat.editInWindow()
  const writeDrive = call('metadata_write', {
    path: CAR,
    model: { methods: [{ name: 'drive', source: source('drive', '2') }] },
  })
  // The read teaches the model both methods as they are on disk now. The two writes then run one
  // after the other, so the second is checked against what the user has saved in the meantime.
  const results = chat.runTools(read(), write(), writeDrive)
  const { approvalId, warning } = await chat.nextApproval()
  expect(warning).toContain('unsaved edits')
  // The user saves a change to `drive` only. The waiting write concerns `park` and stays valid,
  // but its preview and its warning are out of date, so a new approval replaces it.
  chat.endEdit(classXml('Car').replace('return drive', 'return 1'))
  const { warning: newWarning, ...next } = await chat.nextApproval(2)
  expect([newWarning, next.replaces]).toEqual([undefined, approvalId])
  // The replaced approval must be dead. Otherwise a click on the old preview would approve a
  // change that the user hasn't seen.
  expect(await chat.request('chat:approve', approvalId, true)).toBe(false)
  await chat.request('chat:approve', next.approvalId, true)
  // The model still knows the old version of the method that the user has edited.
  expect(await results).toEqual([
    expect.anything(),
    `wrote ${CAR}`,
    expect.stringContaining('has changed since'),
  ])
  // Both changes are in the file: the user's 1 in `drive` and the model's 4711 in `park`. The `s`
  // flag lets the pattern run across lines.
  expect(chat.read()).toMatch(/return 1;.*return 4711;/s)
})

test('a write never undoes what the user has saved since the model read it', async () => {
  const chat = await startChat({ chatAutoApprove: true })
  const mine = classXml('Car').replace('return park', 'return 1')
  const unread = `ERROR: read ${CAR} before you change it`
  // What the model knows is kept for each method. Having read `drive` doesn't allow a write to
  // `park`, so the second attempt fails like the first.
  expect(await chat.runTools(write(), read('drive'), write())).toEqual([unread, expect.anything(), unread])
  await chat.runTools(read())
  chat.endEdit(mine)
  const outdated = expect.stringContaining('has changed since')
  // The model knows `park` from before the user's save. Reading `drive` again doesn't renew that,
  // and only the read of `park` lets the last write through.
  const [before, ...results] = await chat.runTools(write(), read('drive'), write(), read('park'), write())
  expect([before, ...results]).toEqual([
    outdated,
    expect.anything(),
    outdated,
    expect.anything(),
    `wrote ${CAR}`,
  ])

  // No rename was reported, so the error has to leave open which of the two happened.
  unlinkSync(join(chat.root, CAR))
  expect(await chat.runTools(write(), read())).toEqual([
    expect.stringContaining('was renamed or deleted'),
    expect.stringContaining('no such file'),
  ])
})

test('a session that is opened again still knows what its tools have read', async () => {
  const chat = await startChat({ chatAutoApprove: true })
  await chat.runTools(read(), write())
  const [session] = await chat.sessions()
  await chat.request('chat:newSession')
  // Puts back the old text, which differs from what the first turn wrote. If the reads had been
  // forgotten, the write below would fail with "read it before you change it" instead of "has
  // changed since".
  chat.endEdit(classXml('Car'))
  await chat.request('chat:loadSession', session!.id)
  expect(await chat.runTools(write())).toEqual([expect.stringContaining('has changed since')])
})

test('a waiting approval ends when the user saves what it would undo, or renames the file', async () => {
  const chat = await startChat()
  const results = chat.runTools(write())
  await chat.nextApproval()
  const mine = classXml('Car').replace('return park', 'return 1')
  // This save touches the very method that the write would replace. No new approval takes its
  // place, and the call ends with an error although nobody has answered.
  chat.endEdit(mine)
  expect(await results).toEqual([expect.stringContaining('has changed since')])
  expect(await chat.request('chat:pendingApproval')).toBeNull()
  expect(chat.read()).toBe(mine)

  const next = chat.runTools(write())
  await chat.nextApproval(2)
  const renamed = { from: join(chat.root, CAR), to: join(chat.root, 'Fleet/Fleet/AxClass/Van.xml') }
  renameSync(renamed.from, renamed.to)
  // Reported after the file has moved. Because the service learns the new path, the error can name
  // Van.xml.
  chat.followRename(renamed)
  expect(await next).toEqual([expect.stringContaining('was renamed to Van.xml')])
})

test.each([
  ['saved', 'has changed since; read it again'],
  ['unsaved', "don't see the unsaved edits"],
])('the next prompt marks what the tools know of a file with %s edits', async (how, reason) => {
  const chat = await startChat({ chatAutoApprove: true })
  // The second result concerns a file that nobody edits. It has to reach the next prompt unmarked.
  const toolCalls = [read(), call('metadata_find_elements', { name: 'Cust' })]
  await chat.server.play({ toolCalls }, { text: 'done' })
  await chat.send(user('go'))
  if (how === 'saved') chat.endEdit(classXml('Car').replace('return drive', 'return 1'))
  else chat.editInWindow()
  // The transcript repeats the first exchange word for word, so the service recognizes it and puts
  // the stored tool results back between its messages.
  await chat.send(user('go'), { role: 'assistant', content: 'done' }, user('next'))
  const { messages } = (await chat.server.requests()).at(-1)!.body
  expect(messages.flatMap(({ role, content }) => (role === 'tool' ? content : []))).toEqual([
    expect.stringMatching(new RegExp(`^outdated: .*${reason}`)),
    expect.stringContaining('Cust.xml'),
  ])
})

test('the results of tools name the unsaved files that they lack', async () => {
  const chat = await startChat()
  const calls = [
    read(),
    read('honk'),
    call('metadata_search_source', { query: 'return' }),
    call('metadata_find_methods', { name: 'honk' }),
    call('metadata_read', { path: 'Suite/Base/AxClass/Cust.xml' }),
  ]
  const unsaved = (path: string) => `the tools don't see the unsaved edits that the user has made in ${path}`
  chat.editInWindow()
  // This file lies outside the metadata root, so no result may mention it.
  chat.editInWindow('../other/Bus.xml')
  // The note comes before the JSON on a line of its own. A read names the edited file by its path
  // and an index tool by its file name, even if nothing was found. The read of Cust.xml has no
  // note, because that file has no edits.
  expect(await chat.runTools(...calls)).toEqual([
    expect.stringMatching(`^${unsaved(CAR)}\n{.*return drive`),
    `ERROR: the element has no method "honk"; ${unsaved(CAR)}`,
    expect.stringMatching(`^${unsaved('Car.xml')}\n{.*return drive`),
    expect.stringMatching(`^${unsaved('Car.xml')}\n{"results":\\[\\]}$`),
    expect.stringMatching('^{.*return drive'),
  ])
  chat.endEdit()
  expect((await chat.runTools(...calls)).join()).not.toContain('unsaved')
})

test.each(['Stop', 'a reload'])(
  '%s during an approval ends the turn without running further writes',
  async (how) => {
    const chat = await startChat()
    // The second write shows that the turn really ends: once the first one is given up, it must
    // not get its chance.
    await chat.server.play({ toolCalls: [write(), write()] })
    const turn = chat.send(user('go'))
    await chat.nextApproval()
    expect(await chat.send(user('busy'))).toMatchObject({ error: 'a chat request is already streaming' })
    // Auto mode now approves later writes by itself, so only the end of the turn can keep the
    // second one from running.
    await chat.request('chat:setAutoApprove', true)
    if (how === 'Stop') await chat.request('chat:cancel')
    else chat.unload()
    expect(await turn).toMatchObject({ ok: false })
    // The exclamation mark tells an event of the turn from the status of a tool call. Each call
    // starts and fails, and then the turn itself fails once.
    expect(chat.events().map((event) => (event.type === 'tool' ? event.status : `${event.type}!`))).toEqual([
      'start',
      'error',
      'start',
      'error',
      'error!',
    ])
    expect(chat.read()).toBe(classXml('Car'))
    // This is the third prompt, so the one that was refused as busy has used up a number too.
    expect(await chat.send(user('next'))).toEqual({ ok: true, requestId: 'req-3' })
  },
)

test('an approval mentions unsaved edits, also those made while it waits', async () => {
  const chat = await startChat()
  const results = chat.runTools(write())
  expect(await chat.nextApproval()).not.toHaveProperty('warning')
  chat.editInWindow()
  // The first approval had no warning, so the edit leads to a second one that replaces it. The
  // user can still approve it.
  const { approvalId, warning } = await chat.nextApproval(2)
  expect(warning).toContain('unsaved edits')
  await chat.request('chat:approve', approvalId, true)
  expect(await results).toEqual([`wrote ${CAR}`])

  await chat.request('chat:setAutoApprove', true)
  // `park` already returns 4711 after the approved write, so the same change again leaves nothing
  // to write.
  expect(await chat.runTools(write('Fleet/Fleet/AxClass/Car.xml'))).toEqual([
    expect.stringContaining('nothing'),
  ])
})

test('a write that waits for other file changes is refused once the user edits its file', async () => {
  const chat = await startChat({ chatAutoApprove: true })
  let endChange = () => {}
  const change = chat.changeFiles(
    () =>
      new Promise<void>((resolve) => {
        // Keeps the other file change running until the test calls `endChange`, so the write has
        // to queue behind it.
        endChange = resolve
      }),
  )
  const results = chat.runTools(read(), write())
  // The edit must begin after the write has passed its approval. If it came earlier, the test
  // wouldn't reach the check that is made just before writing.
  await expect.poll(() => JSON.stringify(chat.events()), { timeout: 10_000 }).toContain('auto-approved')
  chat.editInWindow()
  endChange()
  await change
  expect(await results).toEqual([expect.anything(), expect.stringContaining('has begun to edit')])
  expect(chat.read()).toBe(classXml('Car'))
})

test('a compile names the open files that it saves', async () => {
  const chat = await startChat()
  // Ends the compile with an error at once, since only the text of the approval matters here.
  chat.buildRun.mockResolvedValue({ unavailableReason: 'no compiler' } as BuildState)
  chat.editInWindow()
  const results = chat.runTools(call('compile_model', { model: 'Fleet' }))
  const { approvalId, action } = await chat.nextApproval()
  expect(action).toBe('Compile Fleet, and first save Car.xml')
  await chat.request('chat:approve', approvalId, true)
  expect(await results).toEqual(['ERROR: no compiler'])
})

test('Stop cancels a compile and does not wait for its end', async () => {
  const chat = await startChat({ chatAutoApprove: true })
  // This build never ends. If the service waited for it after Stop, the turn would hang and the
  // test would time out.
  chat.buildRun.mockReturnValue(new Promise(() => {}))
  await chat.server.play({ toolCalls: [call('compile_model', { model: 'Fleet' })] })
  const turn = chat.send(user('go'))
  // Stop must come while the build runs, or there would be nothing to cancel.
  await expect.poll(() => chat.buildRun.mock.calls, { timeout: 10_000 }).toHaveLength(1)
  await chat.request('chat:cancel')
  expect(await turn).toMatchObject({ error: 'the request was cancelled' })
  expect(chat.cancelBuild).toHaveBeenCalledOnce()
})

test('a call that is cut off with the reply asks for no approval', async () => {
  const chat = await startChat()
  // One call breaks off inside its JSON, and the other has no arguments yet. The second reads as
  // an empty object, so its error names the missing argument.
  const cutOff = [call('metadata_write', '{"path": "Fl'), call('compile_model', '')]
  await chat.server.play({ toolCalls: cutOff, end: 'length' })
  expect(await chat.send(user('go'))).toMatchObject({ ok: true })
  // Keeps only the tool events with a detail. For others the condition gives a falsy value, and
  // the empty array in its place vanishes in `flatMap`.
  expect(chat.events().flatMap((event) => (event.type === 'tool' && event.detail) || [])).toEqual([
    expect.stringContaining('send less at once'),
    'arguments.model is required',
  ])
  expect(chat.approvals()).toEqual([])
})

test('bad calls become tool errors, also in Auto mode', async () => {
  const chat = await startChat(
    { chatAutoApprove: true },
    {
      'Fleet/Fleet/AxTable/Trip.xml': '<AxTable><Name>Trip</Name><Fields /></AxTable>',
      'Fleet/Fleet/AxTableExtension/Trip.More.xml':
        '<AxTableExtension><Name>Trip.More</Name><Fields><AxTableField><Name>Miles</Name></AxTableField></Fields></AxTableExtension>',
    },
  )
  const outside = tempFolder({ 'Car.xml': classXml('Car'), 'Old/AxClass/Car.xml': classXml('Car') })
  // Links out of the root at three depths: in the root itself, in a package and in a model. Node
  // uses the type 'junction' on Windows only and ignores it elsewhere.
  for (const link of ['Notes', 'Fleet/Notes', 'Fleet/Fleet/Out'])
    symlinkSync(outside, join(chat.root, link), 'junction')
  // Stays inside the root but leads from Fleet into Base. The model has to be judged by the target
  // of the link, or a write could reach Base under the name of Fleet.
  symlinkSync(join(chat.root, 'Suite/Base/AxClass'), join(chat.root, 'Fleet/Fleet/Alias'), 'junction')
  chat.buildRun.mockResolvedValue({ unavailableReason: 'a build is already running' } as BuildState)
  // Each case pairs a call with a part of the error it must get. Auto mode matters, because no
  // question to the user stands between these calls and the files.
  const cases: [object, string][] = [
    [write('Suite/Base/AxClass/Cust.xml'), 'Base is a Microsoft model'],
    [write('Fleet/Fleet/Alias/Cust.xml'), 'Base is a Microsoft model'],
    [
      call('metadata_write', {
        path: 'Suite/Descriptor/Base.xml',
        model: { raw: { AxModelInfo: { Publisher: 'Me' } } },
      }),
      'Base is a Microsoft model',
    ],
    [write('../Car.xml'), "'..' is not allowed"],
    [write(join(outside, 'Car.xml')), 'outside the metadata root'],
    [write('Fleet/Fleet/Out/Car.xml'), 'outside the metadata root'],
    [call('metadata_read', { path: 'Notes/Car.xml' }), 'outside the metadata root'],
    [call('metadata_read', { path: 'Notes/Old/AxClass/Car.xml' }), 'outside the metadata root'],
    [call('metadata_read', { path: 'Fleet/Notes/Car.xml' }), 'outside the metadata root'],
    [write('Fleet/Other/AxMap/Car.xml'), 'does not exist'],
    [write('Fleet/Fleet/Maps/Car.xml'), 'does not exist'],
    [newClass('Fleet/AxClass/Bus.xml'), 'does not exist'],
    [newClass('Fleet/Fleet/AxClass/Cust.xml', 'Cust'), 'already exists in model "Base"'],
    [newClass('Fleet/Fleet/AxClass/1abc.xml', '1abc'), 'must match'],
    [newClass('Fleet/Fleet/AxClass/class.xml', 'class'), 'reserved word'],
    [
      call('metadata_write', {
        path: 'Fleet/Fleet/AxTable/Trip.xml',
        model: {
          raw: { AxTable: { Fields: { AxTableField: { Name: 'miles', '@_i:type': 'AxTableFieldReal' } } } },
        },
      }),
      'Trip.More already has a field "miles"',
    ],
    [newClass('Fleet/Fleet/AxMap/Bus.xml'), 'belong in the folder AxClass'],
    [call('metadata_write', { path: CAR, model: { name: 'Car' } }), 'nothing was written'],
    [call('metadata_write', { path: CAR, model: { declaration: 'class Car\b{}' } }), 'U+0008'],
    [call('metadata_write', '{"path":'), 'not a valid JSON object'],
    [call('metadata_find_methods', { name: 1 }), 'arguments.name must be a string'],
    [call('compile_model', { model: 'Fleet', xppcPath: 'evil' }), 'unknown argument "xppcPath"'],
    [call('compile_model', { model: 'fleet' }), 'a build is already running'],
    [call('format_disk', {}), 'unknown tool "format_disk"'],
  ]
  // All calls go out in one round, and the results come back in the order of the calls. One
  // failure therefore must not end the round.
  expect(await chat.runTools(...cases.map(([toolCall]) => toolCall))).toEqual(
    cases.map(([, error]) => expect.stringContaining(error)),
  )
  expect(chat.read('Suite/Base/AxClass/Cust.xml')).toBe(classXml('Cust'))
  // The model "fleet" was built under its real name, Fleet. The call with the unknown argument
  // never got as far as a build.
  expect(chat.buildRun.mock.calls).toEqual([[{ modules: ['Fleet'] }]])
  expect(chat.approvals()).toEqual([])
})

test('the files of a linked model are inside the metadata root', async () => {
  const chat = await startChat({ chatAutoApprove: true })
  const repository = tempFolder()
  renameSync(join(chat.root, 'Fleet/Fleet'), join(repository, 'Fleet'))
  // The link Fleet/Notes in the test above sits at the same depth and is refused. Here the linked
  // folder is that of a model with a descriptor in the root.
  symlinkSync(join(repository, 'Fleet'), join(chat.root, 'Fleet/Fleet'), 'junction')
  expect(await chat.runTools(read(), write())).toEqual([expect.anything(), `wrote ${CAR}`])
})

test("an element isn't changed in place of an attached file of another metadata folder", async () => {
  const chat = await startChat({ chatAutoApprove: true })
  const attached = (root: string) => ({ ...user('go'), attachedUri: fsPathToCanonicalUri(join(root, CAR)) })
  const other = attached(tempFolder({ [CAR]: classXml('Car') }))
  // Another customer can keep the class in another model. Only the type folder and the file name
  // agree with `CAR`, as both paths end in AxClass/Car.xml, and that's enough to make them
  // namesakes.
  const inOtherModel = 'Isv/Isv/AxClass/Car.xml'
  const fromOtherModel = {
    ...user('go'),
    attachedUri: fsPathToCanonicalUri(join(tempFolder({ [inOtherModel]: classXml('Car') }), inOtherModel)),
  }
  async function tryWrite(...messages: object[]) {
    await chat.server.play({ toolCalls: [read(), write()] })
    await chat.send(...messages)
    const { messages: sent } = (await chat.server.requests()).at(-1)!.body
    // The URI is meant for the service alone and must not go to the model's provider.
    expect(JSON.stringify(sent)).not.toContain('attachedUri')
    return sent.at(-1)!.content
  }
  // The attachment is in the first message and still counts for the second. `other` comes last,
  // because the check of the newest session below expects it there.
  for (const first of [fromOtherModel, other])
    expect(await tryWrite(first, user('and now'))).toContain('belongs to another metadata folder')
  expect(chat.read()).toBe(classXml('Car'))
  const [{ id } = { id: '' }] = await chat.sessions()
  // The attachment is saved with its message, so a session that is opened again can still tell
  // which file was meant.
  expect(await chat.request('chat:loadSession', id)).toMatchObject({ session: { messages: [other, {}, {}] } })
  // The user has attached the open folder's own file since.
  expect(await tryWrite(other, attached(chat.root))).toBe(`wrote ${CAR}`)
})

test('the index tools report a cut, and a draft can be written', async () => {
  const chat = await startChat({ chatAutoApprove: true })
  const results = await chat.runTools(
    call('metadata_find_elements', { name: 'car' }),
    call('metadata_find_methods', { name: 'park', limit: 1 }),
    call('metadata_list_elements', { model: 'Base' }),
    call('scaffold_generate', { kind: 'cocWrapper', targetName: 'Cust', signature: 'int park()' }),
  )
  const [found, methods, listed, draft] = results.map((result) => JSON.parse(result!))
  expect(found).toMatchObject({ results: [{ file_path: CAR }] })
  expect(methods).toMatchObject({ results: [{ name: 'park' }], cut: expect.stringContaining('first 1') })
  expect(listed).toEqual({ results: [expect.objectContaining({ name: 'Cust' })] })
  // The draft brings its folder and file name, and the test chooses the model. It goes into Fleet,
  // although the class it wraps belongs to Base.
  const path = `Fleet/Fleet/${draft.typeFolder}/${draft.fileName}`
  await chat.runTools(call('metadata_write', { path, model: draft.model }))
  expect(chat.read(path)).toMatch(/ExtensionOf\(classStr\(Cust\)\).*next park\(\)/s)

  // The first element of its type, whose folder doesn't exist yet.
  const color = 'Fleet/Fleet/AxEnum/Color.xml'
  await chat.runTools(
    call('metadata_write', { path: color, model: { type: 'AxEnum', name: 'Color', elements: [] } }),
  )
  expect(chat.read(color)).toContain('<Name>Color</Name>')
})

test('a model that always asks for tools gets eight requests', async () => {
  const chat = await startChat()
  // With `repeat` the server asks for the tool each time, so only the service's own limit can end
  // the turn.
  await chat.server.play({ toolCalls: [call('metadata_read', { path: CAR })], repeat: true })
  await chat.send(user('go'))
  expect(await chat.server.requests()).toHaveLength(8)
  expect(chat.events().slice(-2)).toMatchObject([
    { detail: expect.stringContaining('stopped after 8') },
    { type: 'done', finishReason: 'tool_calls' },
  ])
})

test('the next prompt carries the tool results of an unfinished turn, and rounds are separate blocks', async () => {
  const chat = await startChat()
  await chat.server.play(
    { text: 'Reading', toolCalls: [call('metadata_read', '')] },
    { text: '# Found', end: 'cut' },
  )
  await chat.send(user('go'))
  // The page shows both rounds as one reply with a blank line between them, and sends it back that
  // way.
  const content = 'Reading\n\n# Found'
  expect(await chat.sessions()).toHaveLength(1)
  await chat.send(user('go'), { role: 'assistant', content }, user('continue'))
  const { messages } = (await chat.server.requests()).at(-1)!.body
  // The first message is left out, as it isn't part of the conversation. The single reply is split
  // into its two rounds again, with the tool result between them, and the empty arguments have
  // become a valid empty object.
  expect(messages.slice(1)).toMatchObject([
    user('go'),
    { content: 'Reading', tool_calls: [{ function: { arguments: '{}' } }] },
    { role: 'tool', content: expect.stringContaining('path') },
    { role: 'assistant', content: '# Found' },
    user('continue'),
  ])
})

test('a quit during a reply keeps the prompt and what has arrived', async () => {
  const chat = await startChat()
  await chat.server.play({ text: 'partial', end: 'hang' })
  const turn = chat.send(user('go'))
  await expect.poll(chat.events, { timeout: 10_000 }).not.toEqual([])
  // Saving is debounced, so without a flush at this point the reply could be lost. The files are
  // read right after the event, which means the write must be done by then.
  chat.emitWillQuit()
  const dir = join(chat.shell.dataFolder, 'chat-sessions')
  const saved = () =>
    readdirSync(dir).map((name) => JSON.parse(readFileSync(join(dir, name), 'utf8')).messages)
  const expected = [[user('go'), { role: 'assistant', content: 'partial' }]]
  expect(saved()).toEqual(expected)
  chat.unload()
  await turn
  // Leaving the page ends the reply and records it once more. The messages still begin with the
  // saved ones, so this updates the same session and adds no second file.
  expect(saved()).toEqual(expected)
})

test('an exchange goes into the live session only if it continues it', async () => {
  const chat = await startChat()
  await chat.send(user('one'))
  // Begins with the two messages saved before, so it continues that session, which then has four.
  // The next prompt doesn't begin with them and gets a session of its own.
  await chat.send(user('one'), { role: 'assistant', content: 'You said: one' }, user('two'))
  // The title must come from what the user typed, without the attached context that is composed
  // into the prompt.
  const context = { fileName: 'Car.xml', startLine: 1, endLine: 9, text: '' }
  await chat.send(user(composeAttachedPrompt(context, 'other')))
  const sessions = await chat.sessions()
  expect(sessions.map(({ title }) => title)).toEqual(['other', 'one'])
  expect(await chat.request('chat:loadSession', sessions[1]?.id)).toMatchObject({
    session: { messages: { length: 4 } },
  })
})

/**
 * The server's default answer. A test must repeat it exactly, or the transcript no longer matches
 * the saved session and starts a new one.
 */
const reply = (prompt: string) => ({ role: 'assistant', content: `You said: ${prompt}` })

test('each window continues its own conversation, and one that another has continued is copied', async () => {
  const chat = await startChat()
  const other = chat.openWindow()
  await chat.send(user('one'))
  await other.send(user('two'))
  await chat.send(user('one'), reply('one'), user('more'))
  await other.send(user('two'), reply('two'), user('more'))
  const sessions = await chat.sessions()
  expect(sessions.map(({ title }) => title)).toEqual(['two', 'one'])

  // Both windows now hold the same session, with the four messages in `shown`.
  await other.request('chat:loadSession', sessions[1]!.id)
  const shown = [user('one'), reply('one'), user('more'), reply('more')]
  // The other window saves first, which brings the session to six messages. The transcript sent
  // after it differs from these at the fifth, "mine" instead of "theirs", so it's saved as a copy
  // with the same title.
  await other.send(...shown, user('theirs'))
  await chat.send(...shown, user('mine'))
  expect((await chat.sessions()).map(({ title }) => title)).toEqual(['one', 'one', 'two'])
})

test.each(['New Chat', 'opening another', 'deleting it'])(
  "%s ends the window's reply and declines its approval, but not in another window",
  async (how) => {
    const chat = await startChat()
    const other = chat.openWindow()
    await other.send(user('other'))
    await chat.send(user('one'))
    // The newest session comes first, so the order of the two prompts above decides which is
    // which.
    const [own, saved] = await chat.sessions()
    const leave = (page: Pick<typeof other, 'request'>, id: string) => {
      if (how === 'New Chat') return page.request('chat:newSession')
      return page.request(how === 'deleting it' ? 'chat:deleteSession' : 'chat:loadSession', id)
    }
    await chat.server.play({ text: 'partial', toolCalls: [write()] })
    const turn = chat.send(user('one'), reply('one'), user('go'))
    await chat.nextApproval()
    await other.request('chat:cancel')
    // The other window leaves its own conversation in the same way first. Neither that nor its
    // cancel may touch the approval that waits here.
    await leave(other, saved!.id)
    expect(await chat.request('chat:pendingApproval')).not.toBeNull()

    await leave(chat, how === 'deleting it' ? own!.id : saved!.id)
    expect(await turn).toMatchObject({ ok: false })
    expect(await chat.request('chat:pendingApproval')).toBeNull()
    expect(chat.read()).toBe(classXml('Car'))
    // Leaving saves what had arrived, so the partial reply is the fourth message. After a
    // deletion, the reply that ends late must not bring the session back.
    const result = await chat.request('chat:loadSession', own!.id)
    if (how === 'deleting it') {
      expect(result).toMatchObject({ ok: false })
      expect(chat.events()).toContainEqual({ type: 'deleted' })
      expect(await chat.sessions()).toEqual([])
    } else expect(result).toMatchObject({ session: { messages: { 3: { content: 'partial' } } } })
  },
)

test('another environment stops the reply, and the next one does not know what the tools have read', async () => {
  const chat = await startChat()
  await chat.server.play(
    { toolCalls: [call('metadata_read', { path: CAR })] },
    { text: 'It parks.', end: 'hang' },
  )
  const turn = chat.send(user('go'))
  // Waits for text, which comes after the tool call. The read is then surely finished, and there
  // is something to forget.
  await expect
    .poll(chat.events, { timeout: 10_000 })
    .toContainEqual(expect.objectContaining({ type: 'token' }))
  chat.openContext.replace({ environment: { kind: 'local-onebox', name: 'B', metadataRoot: '/b' } })
  const error = 'the reply was stopped, because the environment is now B'
  expect(await turn).toMatchObject({ ok: false, error })

  const shown = [user('go'), { role: 'assistant', content: 'It parks.' }, user('change it')]
  await chat.send(...shown)
  // Only the shown messages are sent, without the result of the earlier read, because that came
  // from the files of another environment.
  expect((await chat.server.requests()).at(-1)!.body.messages.slice(1)).toEqual(shown)
  // The window keeps its session when the environment changes, so the new exchange continues it.
  expect(await chat.sessions()).toHaveLength(1)
})

test('activating a project stops the reply and moves later sessions, which a quit saves', async () => {
  const chat = await startChat()
  await chat.server.play({ text: 'partial', end: 'hang' })
  const turn = chat.send(user('global'))
  await expect.poll(chat.events, { timeout: 10_000 }).not.toEqual([])
  const folder = tempFolder()
  chat.activateProject(folder)
  expect(await turn).toMatchObject({ ok: false })
  // A colleague may have committed the ignore file, so only a saved session creates it.
  expect(await chat.sessions()).toEqual([])
  // Listing the sessions of a project must not create anything in its folder.
  expect(readdirSync(folder)).toEqual([])
  await chat.send(user('project'))
  await expect.poll(() => existsSync(join(folder, '.tarnforge/ai/.gitignore'))).toBe(true)
  chat.emitWillQuit()
  const saved = (dir: string) =>
    readdirSync(dir)
      .filter((name) => name !== '.gitignore')
      .map((name) => JSON.parse(readFileSync(join(dir, name), 'utf8')).messages)
  // Other branches may lack the ignore file of the folder above.
  await expect.poll(() => existsSync(join(folder, '.tarnforge/ai/sessions/.gitignore'))).toBe(true)
  // The stopped reply belongs to the folder where its conversation began, even though it was
  // recorded after the project had become active.
  expect(saved(join(chat.shell.dataFolder, 'chat-sessions'))).toEqual([
    [user('global'), { role: 'assistant', content: 'partial' }],
  ])
  expect(saved(join(folder, '.tarnforge/ai/sessions'))).toEqual([
    [user('project'), { role: 'assistant', content: 'You said: project' }],
  ])
})

test('sessions can be renamed and deleted; damaged files and bad ids are refused', async () => {
  const chat = await startChat()
  const dir = join(chat.shell.dataFolder, 'chat-sessions')
  // The service creates this folder only with the first save, so the test has to make it for the
  // damaged file.
  mkdirSync(dir)
  writeFileSync(join(dir, 'broken.json'), '{"id":')
  await chat.send(user('one'))
  const { id } = (await chat.sessions())[0]!
  // The title is trimmed before it's cut to 60 characters, so the leading space doesn't cost one
  // of them.
  await chat.request('chat:renameSession', id, ` ${'x'.repeat(100)}`)
  // Continuing the session must keep the name that the user gave it, and not derive one from the
  // first prompt again.
  await chat.send(user('one'), { role: 'assistant', content: 'You said: one' }, user('two'))
  expect(await chat.sessions()).toMatchObject([{ id, title: 'x'.repeat(60) }])
  expect(await chat.request('chat:loadSession', 'broken')).toEqual({ ok: false, error: 'session not found' })
  // The id would lead out of the session folder. It's refused for its characters, before it
  // becomes part of a path.
  expect(await chat.request('chat:deleteSession', '../settings')).toEqual({
    ok: false,
    error: 'invalid session id',
  })
  await chat.request('chat:deleteSession', id)
  // The damaged file never appeared in the list, but it's still there: the store skips such files
  // and doesn't clean them up.
  expect(readdirSync(dir)).toEqual(['broken.json'])
})

test('the key comes from the environment, then from the settings', async () => {
  const chat = await startChat({ kimiApiKey: 'wrong' })
  expect(await chat.request('chat:state')).toMatchObject({ keySource: 'env' })
  vi.stubEnv('RUD_URIV_UZA_ZER', '')
  expect(await chat.request('chat:listModels')).toEqual({
    ok: false,
    error: 'Invalid Authentication (HTTP 401)',
  })
  // A key of blanks counts as none, so saving one removes the key.
  expect(await chat.request('chat:setApiKey', ' ')).toMatchObject({ configured: false, keySource: null })
  expect(await chat.send(user('hi'))).toMatchObject({ error: expect.stringContaining('no Kimi API key') })
})
