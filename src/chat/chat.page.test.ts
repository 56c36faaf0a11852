/*
 * Runs the chat panel in a browser page against a fake host. The tests push stream events and
 * approvals, type and click like a user, and compare the shown texts and the recorded host calls.
 * They share one page, so a test has to end its replies and empty the prompt field for the next
 * one. A new chat is started before each test, and by default a sent request stays pending, so
 * that the pushed events alone decide how the reply goes.
 */
import { composeAttachedPrompt } from '@tarn-forge/common/chat-attachment'
import { beforeEach, expect, test } from 'vitest'
import type { ChatState, ChatTurnEvent } from '../../host/chat/channels'
import { contextWith } from '../testing/context-with'
import { fakeHost } from '../testing/fake-host'
import { openWorkbenchWith } from '../testing/open-workbench-with'
import { pause } from '../testing/pause'
import type * as start from './start'

/**
 * Exists in the page, not in this process, so it may be used only inside functions that the page
 * evaluates.
 */
declare const { startChat }: typeof start

const page = await openWorkbenchWith('chat/start')
const host = fakeHost(page)
/**
 * `keyLastsForRunOnly` leads to the toast in the last test, and `autoNoticeShown` means that the
 * notice about auto mode isn't due.
 */
const state: ChatState = {
  configured: true,
  keySource: 'settings',
  keyLastsForRunOnly: true,
  model: 'm',
  streaming: false,
  autoApprove: false,
  autoNoticeShown: true,
}
/**
 * Reads what is there now, in document order and without waiting. Where a change takes time, the
 * tests poll it.
 */
const texts = (selector: string) => page.$$eval(selector, (all) => all.map((element) => element.textContent))
const inputValue = () => page.$eval('textarea#chat-input', (input) => input.value)
/**
 * Without `origin` the event belongs to this window's reply; with `isOtherWindow` it stands for a
 * reply that another window asked for.
 */
const stream = async (event: ChatTurnEvent, origin: { isOtherWindow?: true } = {}) => {
  await host.push('chat.onStream', { ...event, ...origin, requestId: 'r' })
  // Replies are drawn in the next frame.
  await page.evaluate(() => new Promise(requestAnimationFrame))
}
const done = () => stream({ type: 'done', finishReason: 'stop' })
/**
 * The line break presses Enter, which sends the prompt.
 */
const send = (prompt: string) => page.type('#chat-input', `${prompt}\n`)

await host.answer('chat.state', state)
await host.answer('chat.sessionScope', { dir: '', label: 'Global', project: false })
await host.answer('chat.listModels', { ok: true, models: ['m'] })
await host.answer('chat.respond', true)
/**
 * The basis of the approvals below, which add their own `approvalId` and override what they need.
 */
const COMPILE = { requestId: 'r', action: 'Compile A', preview: '', isDiff: false }
// Asked before this window opened.
await host.answer('chat.pendingApproval', { ...COMPILE, approvalId: '0' })
// These answers are set inside the page, because neither a function nor a pending promise can be
// passed to it as an argument.
await page.evaluate(() => {
  answers['chat.newSession'] = answers['chat.cancel'] = () => {}
  startChat(workbench)
  workbench.layout.showPanelTab('chat')
})
await page.waitForSelector('#chat-input:enabled')
// Fails if the approval from before the start isn't shown, so the setup checks this too. It also
// leaves the dock closed for the first test.
await page.click('.chat-approval-deny')

beforeEach(() =>
  page.evaluate(() => {
    // Never settles, so a reply goes on until a stream event ends it. Tests that need a refusal
    // replace it.
    answers['chat.send'] = new Promise(() => {})
    // Emptied for each test, so that `called` doesn't return the calls of earlier ones.
    calls.length = 0
    dispatchEvent(new CustomEvent('xpp:project-chat-new'))
  }),
)

test('streams a reply as text, keeps it after an error, and retries the same conversation', async () => {
  await send('hi')
  // The code block is still open, so the later token has to continue it: `if` and ` (b)` become
  // `if (b)`.
  await stream({ type: 'token', text: '<b>a</b>\n```xpp\nif' })
  const paragraph = await page.waitForSelector('.chat-md-p')
  // Arrives between two tokens of this window's reply and must not get into it.
  await stream({ type: 'token', text: 'other' }, { isOtherWindow: true })
  await stream({ type: 'token', text: ' (b)' })
  await stream({ type: 'error', message: 'busy', retryable: true, retryAfterSeconds: 20 })
  // The element found earlier must still be in the page: drawing more text may not rebuild
  // finished paragraphs.
  expect(await paragraph?.evaluate((element) => element.isConnected)).toBe(true)
  expect(await texts('.chat-md-p, .chat-code-pre, .chat-error-retry-after')).toEqual([
    '<b>a</b>',
    'if (b)',
    'rate limited — retry after ~20s',
  ])
  await page.click('.chat-error-retry')
  await page.waitForSelector('#chat-input:focus')
  // The first call is the original prompt and the second is the retry, which includes the part of
  // the reply that arrived before the error.
  expect((await host.called('chat.send'))[1]).toEqual([
    [
      { role: 'user', content: 'hi' },
      { role: 'assistant', content: '<b>a</b>\n```xpp\nif (b)' },
    ],
  ])
  await done()
})

test('draws a reply in the same way however it arrives, and a very long one to its end', async () => {
  const html = () => page.$$eval('.chat-assistant', (all) => all.at(-1)!.innerHTML)
  // Puts blocks next to each other without blank lines, such as a list right after a paragraph and
  // a fence right after a list.
  const markdown = `# a\n\n- b\n- c\n\nd\n- e\n\`\`\`\nf\n\`\`\`\n1. g\n2. h\n\n*i*\nj`
  await send('a')
  // Sends one character at a time, so incomplete markup, such as half a fence, gets drawn on the
  // way.
  for (const text of markdown) await stream({ type: 'token', text })
  await done()
  const streamed = await html()
  await send('b')
  await stream({ type: 'token', text: markdown })
  await done()
  expect(streamed).toBe(await html())

  await send('c')
  // Each paragraph has 50 characters and two line breaks, which makes 104,000 in all. With the
  // 86,000 of code and the markup around it, the reply has 190,019 characters and takes 96 steps
  // of at most 2000.
  const words = `${'word '.repeat(10)}\n\n`.repeat(2000)
  const code = `${'if (a)\n'.repeat(8000)}${'b'.repeat(30_000)}`
  await stream({ type: 'token', text: `${words}\`\`\`xpp\n${code}\n\`\`\`\n**end**` })
  await done()
  // A busy machine needs a while for the 2000 paragraphs.
  await expect.poll(() => texts('.chat-assistant strong'), { timeout: 40_000 }).toEqual(['end'])
  // Compares outside of `expect`, so a failure doesn't print two texts of 86,000 characters.
  expect((await texts('.chat-code-pre')).at(-1) === code).toBe(true)
  expect((await texts('.chat-md-p')).filter((text) => text === 'word '.repeat(10))).toHaveLength(2000)
})

test("shows its own errors after a late Stop, but not another window's", async () => {
  // Comes before any prompt of this window, and its text must be missing from the list at the end.
  await stream({ type: 'error', message: 'foreign' }, { isOtherWindow: true })
  await send('a')
  await page.click('#chat-send')
  // The end of the stopped reply arrives only after the click on Stop, and must not disturb the
  // next prompt.
  await done()
  await send('b')
  await stream({ type: 'error', message: 'own' })
  await host.answer('chat.send', { ok: false, error: 'refused', requestId: 'r2' })
  await send('c')
  // The pushed error and the refused request both leave a bubble, and the button is back at Send.
  await expect.poll(() => texts('.chat-error-text, #chat-send')).toEqual(['own', 'refused', 'Send'])
})

test("a prompt that is refused during another window's reply can be sent after it, or after Stop", async () => {
  const refused = { ok: false, error: 'busy', requestId: 'r2' } as const
  // The other window's reply is already running when this window tries to send.
  await stream({ type: 'token', text: 'theirs' }, { isOtherWindow: true })
  await host.answer('chat.send', refused)
  await send('a')
  // The button offers Stop although this window's own request was refused, because the other reply
  // is still going on.
  await expect.poll(() => texts('.chat-error-text, #chat-send')).toEqual(['busy', 'Stop'])
  // Only frees the prompt here. The last check confirms that the other window's reply isn't
  // cancelled.
  await page.click('#chat-send')
  expect(await texts('#chat-send')).toEqual(['Send'])
  await send('b')
  await expect.poll(() => texts('.chat-error-text, #chat-send')).toEqual(['busy', 'busy', 'Stop'])
  // The end of the other reply gives Send back without another click.
  await stream({ type: 'done', finishReason: 'stop' }, { isOtherWindow: true })
  expect(await texts('#chat-send')).toEqual(['Send'])
  expect(await host.called('chat.cancel')).toEqual([])
})

test('a conversation that is deleted disappears from the panel', async () => {
  await send('a')
  await stream({ type: 'token', text: 'b' })
  await host.push('chat.onStream', { type: 'deleted' })
  // A late error of the deleted reply must not add a bubble to the empty panel.
  await stream({ type: 'error', message: 'the request was cancelled' })
  expect(await texts('.chat-bubble, #chat-send')).toEqual(['Send'])
  await send('c')
  // The request has only the new prompt, so the deleted messages are gone from the conversation
  // too, not just from view.
  expect((await host.called('chat.send')).at(-1)).toEqual([[{ role: 'user', content: 'c' }]])
  await done()
})

test('an approval is answered by keyboard, but never by typing elsewhere', async () => {
  // The 50 unchanged lines push the change out of the first view, so that opening the diff has to
  // scroll to it.
  const change = { action: 'Change A.xml', isDiff: true, preview: `${' x\n'.repeat(50)}-a\n+b` }
  const ask = (approvalId: string) => host.push('chat.onApproval', { ...COMPILE, ...change, approvalId })
  await send('a')
  await ask('1')
  expect(await texts('.chat-approval-title-text')).toEqual(['⚠ Change A.xml?'])
  await pause(page)
  // Approves the first request, and the key stays down while the second one arrives. Its repeated
  // event must not answer that one.
  await page.keyboard.down('Enter')
  await ask('2')
  // The key is held.
  await page.keyboard.down('Enter')
  await page.keyboard.up('Enter')
  // Moves from Approve to Deny, where Enter denies instead of approving.
  await page.keyboard.press('Tab')
  await page.keyboard.press('Enter')
  // With the focus outside the panel, the following approvals must not take it.
  await page.focus('.panel-tab')
  await ask('elsewhere')
  // Stands for an answer in another window. It closes the approval and adds a notice, but this
  // window sends no response.
  await host.push('chat.onApprovalAnswered', 'elsewhere', true)
  await ask('3')
  expect(await texts('.chat-approval :focus')).toEqual([])
  await page.click('.chat-approval-review')
  expect(await (await page.$('.chat-diff-added'))?.isIntersectingViewport()).toBe(true)
  // The third approval is still open, so the end of the reply lets it expire.
  await done()
  // Only the two answers given here reach the host, not the one from elsewhere or the expired one.
  expect(await host.called('chat.respond')).toEqual([
    ['1', true],
    ['2', false],
  ])
  expect(await texts('.chat-trace-row')).toEqual([
    '✓Change A.xml — approved',
    '✗Change A.xml — denied',
    '✓Change A.xml — approved',
    '✗Change A.xml — approval expired (denied)',
  ])
})

test('an approval whose file changes shows the new text, and is not reported as approved by an old answer', async () => {
  // `replaces` names the approval whose place the new one takes. If that one is still shown, the
  // open preview and the focused button are kept.
  const ask = (approvalId: string, preview: string, replaces?: string) =>
    host.push('chat.onApproval', { ...COMPILE, approvalId, preview, isDiff: true, replaces })
  await send('a')
  await ask('1', '+old')
  await page.click('.chat-approval-review')
  await page.focus('.chat-approval-deny')
  await ask('2', '+new', '1')
  // In document order the focused Deny button comes before the open preview.
  expect(await texts('.chat-approval-preview:not([hidden]), .chat-approval :focus')).toEqual([
    'Deny esc',
    '+new',
  ])
  // The host doesn't accept the answer because the change is no longer the one that was shown, so
  // no "approved" may be reported.
  await host.answer('chat.respond', false)
  await page.click('.chat-approval-approve')
  // Approval 2 was closed by the click, so this one counts as new although it names a predecessor.
  await ask('3', '+newer', '2')
  // The failed call closes the approval that is still open.
  await stream({ type: 'tool', name: 'metadata_write', status: 'error', detail: 'changed' })
  expect(await texts('.chat-approval')).toEqual([])
  await host.answer('chat.respond', true)
  await done()
  // A single row: neither the rejected answer nor the closed approval has left a notice.
  expect(await texts('.chat-trace-row')).toEqual(['✗Writing file — 0 ms — changed'])
})

test("an approved change of another window's reply that isn't made is reported as failed", async () => {
  const call = { type: 'tool', name: 'metadata_write' } as const
  // The status also serves as the approval's id, so the two rounds differ.
  for (const status of ['ok', 'error'] as const) {
    await host.push('chat.onApproval', { ...COMPILE, approvalId: status })
    await host.push('chat.onApprovalAnswered', status, true)
    await stream(
      { ...call, status, ...(status === 'error' && { detail: 'cancelled' }) },
      { isOtherWindow: true },
    )
  }
  // Nothing has been approved since the last call ended, so this failure must not be blamed on an
  // earlier approval.
  await stream({ ...call, status: 'error', detail: 'not approved' }, { isOtherWindow: true })
  await stream({ type: 'done', finishReason: 'stop' }, { isOtherWindow: true })
  // A successful call adds nothing after its approval; only the failed one has a third line.
  expect(await texts('.chat-notice')).toEqual([
    '✓ Compile A — approved',
    '✓ Compile A — approved',
    '✗ Compile A — failed: cancelled',
  ])
})

test('the next prompt is written during a reply, and sent after it', async () => {
  await send('a')
  // Enter doesn't send while a reply is running, and the text stays in the field.
  await page.keyboard.type('next\n')
  await host.push('chat.onApproval', { ...COMPILE, approvalId: '1' })
  // An approval is open now, and the Enter at the end must not answer it either.
  await page.keyboard.type(' prompt\n')
  await done()
  expect([await inputValue(), await texts('.chat-user')]).toEqual(['next prompt', ['a']])
  expect(await host.called('chat.respond')).toEqual([])
  // The reply has ended, so the same key now sends what was collected.
  await page.keyboard.press('Enter')
  expect(await texts('.chat-user')).toEqual(['a', 'next prompt'])
  await done()
})

test('what is typed once an approval has the focus goes to the prompt', async () => {
  await send('a')
  await host.push('chat.onApproval', { ...COMPILE, approvalId: '1' })
  await page.waitForSelector('.chat-approval-approve:focus')
  // Starts with a space, which would normally press the focused Approve button. There it counts as
  // typing and has to reach the prompt as well.
  await page.keyboard.type(' next prompt')
  expect([await inputValue(), await host.called('chat.respond')]).toEqual([' next prompt', []])
  await done()
  await page.keyboard.press('Enter')
  await done()
})

test("a prompt that is being typed keeps the focus when another window's chat asks", async () => {
  await page.type('#chat-input', 'typed')
  await host.push('chat.onApproval', { ...COMPILE, approvalId: '1' })
  await page.keyboard.type(' on')
  expect(await inputValue()).toBe('typed on')
  expect(await host.called('chat.respond')).toEqual([])
  // Sends the text, which also empties the field for the next test.
  await page.keyboard.press('Enter')
  await done()
})

test('an approval behind another tab comes to the front once nobody is typing', async () => {
  const ask = () => host.push('chat.onApproval', { ...COMPILE, approvalId: '1' })
  const activeTab = () => page.$eval('.panel-tab.active', (tab) => (tab as HTMLElement).dataset.tabId)
  await page.evaluate(() => {
    // A text field in another tab, where the user is busy when the approval arrives.
    const element = document.createElement('textarea')
    workbench.layout.registerPanelTab('other', 'OTHER', { element, focus: () => element.focus() })
  })
  await send('a')
  await page.evaluate(() => workbench.layout.showPanelTab('other'))
  await page.keyboard.type('typing')
  await ask()
  // Instead of switching tabs, the chat shows a count on its own tab and a toast.
  await expect
    .poll(() => texts('.xpp-toast, [data-count="1"]'))
    .toEqual(['AI CHAT', 'AI CHAT is waiting for your approval: Compile A'])
  expect(await activeTab()).toBe('other')
  // Giving up the field is enough; the chat tab then comes forward without a click.
  await page.evaluate(() => (document.activeElement as HTMLElement).blur())
  await expect.poll(activeTab).toBe('chat')
  await done()

  await send('b')
  await page.evaluate(() => {
    // Like OUTPUT, which a compile brings to the front.
    workbench.layout.registerPanelTab('output', 'OUTPUT', { element: document.createElement('div') })
    // This tab has no field to type in, so the approval may come to the front at once and take the
    // focus.
    workbench.layout.showPanelTab('output')
  })
  await ask()
  await page.waitForSelector('.chat-approval-approve:focus')
  await done()
})

test('the panel comes back after a compile has shown OUTPUT', async () => {
  await page.evaluate(() =>
    workbench.layout.registerPanelTab('output', 'OUTPUT', { element: document.createElement('div') }),
  )
  const compile = { type: 'tool', name: 'compile_model' } as const
  await send('a')
  await stream({ ...compile, status: 'start' })
  // Imitates what the host's compile does to the panel while the reply is running.
  await page.evaluate(() => workbench.layout.showPanelTab('output'))
  await stream({ ...compile, status: 'ok' })
  await done()
  // The chat must be in front again, with the focus in the prompt.
  await page.waitForSelector('#chat-input:focus')
})

test('renames and loads a session, recalls its prompts, and keeps commands from the model', async () => {
  const meta = { id: 's', title: 'Old', createdAt: '', updatedAt: '' }
  await host.answer('chat.listSessions', [meta])
  await host.answer('chat.renameSession', { ok: false, error: 'read-only' })
  // Builds the content in the form in which a prompt with an attachment is sent, so that loading
  // has to take the two apart again.
  const attached = composeAttachedPrompt({ fileName: 'A.xml', startLine: 1, endLine: 1, text: 'a' }, 'saved')
  await host.answer('chat.loadSession', {
    ok: true,
    session: { ...meta, messages: [{ role: 'user', content: attached }] },
  })
  // The first button of this class opens the history; New Chat is the last one.
  await page.click('.chat-header-btn')
  await page.waitForSelector('.chat-history-session-main:focus')
  await page.keyboard.press('ArrowDown')
  // The first line break starts the renaming, and the last one submits the new title.
  await page.keyboard.type('\nNew\n')
  await expect.poll(() => texts('#chat-status-line')).toEqual(['read-only'])
  expect(await host.called('chat.renameSession')).toEqual([['s', 'New']])
  // Leaves the failed renaming, so that the next Enter loads the session.
  await page.keyboard.press('Escape')
  await page.keyboard.press('Enter')
  await expect.poll(() => texts('.chat-user')).toEqual(['savedA.xml · lines 1–1 (snapshot)'])

  await page.keyboard.press('ArrowUp')
  // Only the typed part is recalled, without the text of the attachment.
  expect(await inputValue()).toBe('saved')
  await page.keyboard.press('ArrowDown')
  await page.keyboard.type('/a')
  await page.keyboard.press('Tab')
  expect(await inputValue()).toBe('/auto ')
  // In capitals the argument isn't accepted, so the command reports the mode and doesn't change
  // it.
  await page.keyboard.type('ON\n')
  expect(await texts('#chat-status-line')).toEqual(['auto mode is off — use /auto on or /auto off'])
  expect(await host.called('chat.send')).toEqual([])

  // An edited prompt doesn't replace what was typed before it.
  await page.keyboard.type('draft')
  // The first round recalls the sent prompt and edits it; the second must bring back the draft,
  // unharmed by that edit.
  for (const expected of ['saved', 'draft']) {
    await page.keyboard.press('Home')
    await page.keyboard.press('ArrowUp')
    expect(await inputValue()).toBe(expected)
    await page.keyboard.type('!')
  }
  // Leaves an empty field for the next test.
  await page.$eval('textarea#chat-input', (input) => (input.value = ''))
})

test('an attachment follows the open metadata folder, and is sent as text outside of it', async () => {
  const uri = 'file:///a/Fleet/Fleet/AxClass/Car.xml'
  await page.evaluate((uri) => workbench.editorGroups.openInActiveGroup(uri, 'Car.xml', 'a\nb', 'xml'), uri)
  // A toast of an earlier test can still cover the button.
  await page.$eval('.chat-attach-btn', (button) => (button as HTMLElement).click())
  await expect.poll(() => texts('#chat-status-line')).toEqual(['attached Car.xml · whole file (snapshot)'])
  // A `relPath` of null tells the panel that the file is outside the opened folder.
  const openFolder = async (root: string, relPath: string | null) => {
    await host.answer('git.metadataPath', relPath)
    await host.push('context.onChanged', ...contextWith(root))
  }
  await openFolder('/b', null)
  const asText = 'Car.xml, text only · lines 1–2 (snapshot)'
  await expect.poll(() => texts('.chat-attach-chip-label')).toEqual([asText])
  await send('go')
  await expect.poll(() => texts('.chat-user')).toEqual([`go${asText}`])
  // The text is part of the content, and the URI is kept beside it, so that the label can change
  // later.
  expect(await host.called('chat.send')).toEqual([
    [[{ role: 'user', content: expect.stringContaining('\na\nb\n'), attachedUri: uri }]],
  ])
  // The folder contains the file again, so even the message already sent loses its "text only".
  await openFolder('/a', 'Fleet/Fleet/AxClass/Car.xml')
  await expect.poll(() => texts('.chat-user')).toEqual(['goCar.xml · lines 1–2 (snapshot)'])
  await done()
})

test.each(['untitled:Untitled-1', 'file:///a/Fleet/draft.xpp'])('the text of %s is sent', async (uri) => {
  // Removes all up to the last colon or slash, which leaves `Untitled-1` and `draft.xpp`.
  const name = uri.replace(/.*[:/]/, '')
  await page.evaluate(
    (uri, name) => workbench.editorGroups.openInActiveGroup(uri, name, 'int i;\nint j;', 'xpp'),
    uri,
    name,
  )
  await page.$eval('.chat-attach-btn', (button) => (button as HTMLElement).click())
  await expect
    .poll(() => texts('.chat-attach-chip-label'))
    .toEqual([`${name}, text only · lines 1–2 (snapshot)`])
  await send('go')
  await expect
    .poll(async () => (await host.called('chat.send')).flat(2).at(-1))
    .toMatchObject({ content: expect.stringContaining('\nint i;\nint j;\n') })
  await done()
})

test('a command that cannot run stays in the field, and other text with a slash is a prompt', async () => {
  const clear = () => page.$eval('textarea#chat-input', (input) => (input.value = ''))
  // The first is no known command, and the second is one with an argument that it doesn't take.
  // Neither may be sent or lost.
  for (const typed of ['/fix the table', '/clear the table']) {
    await send(typed)
    expect(await inputValue()).toBe(typed)
    await clear()
  }
  expect(await texts('.chat-user')).toEqual([])
  // Begins with a slash but is a documentation comment, so it is sent like other prompts.
  await send('/// <summary>')
  expect([await inputValue(), await texts('.chat-user')]).toEqual(['', ['/// <summary>']])
  await done()

  // The chips belong to the empty state, which the prompt above has replaced.
  await page.evaluate(() => dispatchEvent(new CustomEvent('xpp:project-chat-new')))
  await page.type('#chat-input', 'In SalesTable:')
  await page.click('.chat-hero-chip')
  // The chip adds its text on a new line and keeps what was typed.
  expect(await inputValue()).toBe('In SalesTable:\nFind a class and explain it')
  await clear()
})

test('the key row stays reachable beside messages, and a saved key leads to the prompt', async () => {
  // A message takes the place of the empty state, so the key controls have to move to the banner.
  await send('a')
  await done()
  await host.answer('chat.setApiKey', { ...state, configured: false, keySource: null })
  await page.click('#chat-key-clear')
  // Clearing the key removes the button that was clicked, so the focus has to land on the one for
  // setting it.
  await expect.poll(() => texts('.chat-key-banner #chat-key-edit:focus')).toEqual(['Set key…'])
  await host.answer('chat.setApiKey', state)
  // The first line break opens the key field, and the last one saves what was typed.
  await page.keyboard.type('\nsk-a\n')
  await page.waitForSelector('#chat-input:focus')
  await expect.poll(() => texts('.xpp-toast')).toEqual([expect.stringContaining('until Tarnforge exits')])

  await host.answer('chat.setApiKey', { ...state, configured: false, keySource: null })
  await page.click('#chat-key-clear')
  // Without a key, emptying the conversation brings the controls back from the banner into the
  // empty state.
  await page.click('.chat-header-btn:last-child')
  await expect.poll(() => texts('.chat-hero #chat-key-label')).toEqual(['API key: not set'])
})
