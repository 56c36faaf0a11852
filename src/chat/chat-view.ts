/*
 * Assembles the chat panel from its parts and connects them to the host. The latest chat state is
 * shared by the parts: it decides whether prompts can be sent, what the status line says and where
 * the key controls stand. Stream events go to the conversation, which treats those of other
 * windows separately, while approvals go to the dock. Changes that may remove the focused control
 * run through `keepFocus`, so that a keyboard user isn't thrown out of the panel.
 */
import './chat-view.css'
import '../widgets/toolbar.css'
import type { AttachableContext } from '@tarn-forge/common/chat-attachment'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type {
  ChatApprovalRequest,
  ChatMessage,
  ChatSessionScope,
  ChatState,
  ChatStreamEvent,
} from '../../host/chat/channels'
import { bridge } from '../bridge'
import { h } from '../dom/h'
import { isTextField } from '../dom/text-field'
import { showToast } from '../toast/toast'
import { toolButton } from '../widgets/buttons'
import { createStatusLine } from '../widgets/status-line'
import type { WindowSettings } from '../workbench/window-settings'
import { createApprovalDock } from './approval-dock'
import { orRefusal } from './chat-request'
import { type AttachedFile, createComposer } from './composer'
import { createConversation } from './conversation'
import { createHistoryDropdown } from './history-dropdown'
import { createKeyControls } from './key-controls'
import { createMessageList } from './message-list'
import { createModelPicker } from './model-picker'
import { type ParsedSlashCommand, slashHelpText } from './slash-commands'

/**
 * What the panel needs from its surroundings. `raisePanel` is called when messages or an approval
 * need more height.
 */
export interface ChatPanelHost {
  getEditorContext(): AttachableContext | null
  describeFile(uri: string): Promise<AttachedFile>
  raisePanel(): void
  setApprovalWaiting(isWaiting: boolean): void
  followSettings: WindowSettings['follow']
}

export type ChatView = ReturnType<typeof createChatView>

const chatStarterPrompts = [
  'Find a class and explain it',
  'Draft a table extension',
  'Where is this method used?',
]
/** The height at which the header, an approval with its whole preview and the composer all fit. */
const APPROVAL_VIEW_HEIGHT = 420

/** The AI CHAT panel. The caller passes it the host's stream events and approval requests. */
export function createChatView(host: ChatPanelHost) {
  // Undefined until a first request succeeds. Code that reads it has to tell "not known yet" from
  // "no key", hence the comparisons with `true` and `false`.
  let state: ChatState | undefined
  let hasGrown = false

  const status = createStatusLine()
  status.element.id = 'chat-status-line'
  const setStatus = status.show
  const keyControls = createKeyControls(async (key) => {
    if (!(await requestState(bridge.chat.setApiKey(key)))) return
    // Checked again after the request, as the user may have left the panel while it ran.
    if (element.contains(document.activeElement)) focus()
    if (key && state?.keyLastsForRunOnly)
      showToast('this system has no protected store — the key is kept until Tarnforge exits')
  })
  const keyBanner = h('div', { className: 'chat-key-banner' })
  const modelPicker = createModelPicker(setModel)
  // `composer` is created further down, so it may be read only when a chip is clicked.
  const hero = createHero((prompt) => composer.add(prompt))
  const list = createMessageList(hero, placeKeyControls)
  const conversation = createConversation({
    list,
    setStatus,
    isConfigured: () => state?.configured === true,
    describeFile: host.describeFile,
    onStreamingChanged(streaming) {
      composer.setStreaming(streaming)
      if (streaming) makeRoomForMessages()
    },
    // Once its request ends, an open approval can't be answered any more. Expiring it removes its
    // buttons, one of which may have the focus.
    onRequestEnding: () => keepFocus(dock.expire),
    onRefused: refreshState,
    focusComposer: () => composer.focus(),
  })
  const composer = createComposer({
    modelChip: modelPicker.element,
    getEditorContext: host.getEditorContext,
    describeFile: host.describeFile,
    sendTurn: conversation.sendTurn,
    stop: conversation.stop,
    runSlashCommand,
    setStatus,
  })
  // Has to come after the conversation and the composer: it takes their methods directly, not
  // through functions that look them up later.
  const dock = createApprovalDock({
    onOpenChanged(isOpen) {
      element.classList.toggle('chat-approving', isOpen)
      host.setApprovalWaiting(isOpen)
    },
    addNotice: conversation.addNotice,
    focusPrompt: composer.focus,
    onPreviewToggled: (visible) => void element.classList.toggle('chat-reviewing', visible),
  })
  const history = createHistoryDropdown({
    prompts: conversation.prompts,
    loadSession: loadChatSession,
    setStatus,
  })

  const autoPill = toolButton('Auto', {
    className: 'chat-auto-pill',
    title: 'Auto mode: approve every tool request without asking',
    onclick: () => setAutoMode(!state?.autoApprove),
  })
  const scopeIndicator = h('span', { className: 'chat-scope-indicator note row-text' }, 'Global')
  const newChatButton = toolButton('+ New Chat', {
    className: 'chat-header-btn',
    title: 'Start a new chat (this session is saved to History)',
    onclick: newChat,
  })
  const header = h(
    'div',
    { className: 'chat-view-header view-toolbar' },
    h('span', { className: 'chat-view-title section-heading' }, 'AI CHAT'),
    h('div', { className: 'chat-header-actions' }, autoPill, scopeIndicator, history.button, newChatButton),
    history.element,
  )
  const sections = [header, keyBanner, list.element, dock.element, composer.element, status.element]
  const element = h('div', { id: 'chat-view' }, ...sections)

  // Another window or the settings editor can change them.
  host.followSettings(['kimiApiKey', 'kimiModel', 'chatAutoApprove'], refreshState)
  // The label names the active project, which both kinds of change can replace.
  bridge.projects.onChanged(refreshScope)
  bridge.workspace.onChanged(refreshScope)
  // How an attachment is described depends on the open folder, for the one in the composer as well
  // as for those in messages already sent.
  bridge.context.onChanged(() => {
    composer.updateAttachedFile()
    conversation.updateAttachedFiles()
  })
  // Lets the caller wait for the first state. If the request fails, it resolves to false and the
  // status line shows the error.
  const ready = refreshState()
  refreshScope()

  return {
    element,
    focus,
    ready,
    onShow: makeRoomForApproval,
    newChat,
    loadChatSession,
    handleStreamEvent(event: ChatStreamEvent) {
      // A call that has ended also ends its approval. The error is passed on only for another
      // window, because a call of this window has it in its own trace. The event still goes to the
      // conversation below.
      if (event.type === 'tool' && event.name && event.status !== 'start')
        keepFocus(() => dock.endCall(event.isOtherWindow && event.detail))
      // Checked before the origin, so a deletion empties the panel whichever window it comes from.
      if (event.type === 'deleted') keepFocus(() => showMessages([]))
      else if (event.isOtherWindow) conversation.followOtherWindow(event)
      else conversation.handleStreamEvent(event)
    },
    /** Returns whether it updates the approval that is shown already. */
    showApproval(request: ChatApprovalRequest) {
      // `keepFocus` returns nothing, so the result is carried out in this variable.
      let isUpdate = false
      keepFocus(() => {
        isUpdate = dock.showApproval(request)
        // Comes after `showApproval`, since it does nothing unless the dock is open.
        makeRoomForApproval()
      })
      return isUpdate
    },
    showAnswer(approvalId: string, approved: boolean) {
      keepFocus(() => dock.showAnswer(approvalId, approved))
    },
    /**
     * Leaves the focus in another view, and in a field of this one: the next space or line break would otherwise
     * approve an unseen change.
     */
    offerFocus() {
      const focused = document.activeElement
      if (isTextField(focused) && !composer.isWaiting()) return
      // The first test also covers a page where nothing is focused: the active element is then the
      // body, which contains the panel.
      if (focused?.contains(element) || element.contains(focused)) focus()
    },
  }

  // An open approval comes first, then a missing key. While the state is unknown, the focus goes
  // to the composer.
  function focus() {
    if (dock.isOpen()) dock.focus()
    else if (state?.configured === false) keyControls.focus()
    else composer.focus()
  }

  /** Runs a change that may remove or disable the focused control, and then keeps the focus in the panel. */
  function keepFocus(change: () => void) {
    // Has to be read before the change: removing the focused element moves the focus to the body,
    // and the panel could no longer tell that it had it.
    const hadFocus = element.contains(document.activeElement)
    change()
    if (hadFocus && !element.contains(document.activeElement)) focus()
  }

  /** The default height has no room for a conversation. */
  function makeRoomForMessages() {
    if (hasGrown) return
    hasGrown = true
    host.raisePanel()
  }

  // Raises a visible panel of 300 pixels, but not one of 420. A hidden panel is left alone;
  // `onShow` runs this check again when it appears.
  function makeRoomForApproval() {
    if (dock.isOpen() && element.checkVisibility() && element.clientHeight < APPROVAL_VIEW_HEIGHT)
      host.raisePanel()
  }

  function refreshState() {
    return requestState(bridge.chat.state())
  }

  /** Applies the response, or shows why the request failed. Returns whether it succeeded. */
  async function requestState(request: Promise<ChatState>) {
    try {
      const next = await request
      // The new state can disable or move the control that has the focus.
      keepFocus(() => applyChatState(next))
      return true
    } catch (error) {
      status.showError(messageOf(error))
      return false
    }
  }

  function applyChatState(next: ChatState) {
    state = next
    autoPill.classList.toggle('chat-auto-on', next.autoApprove)
    autoPill.ariaPressed = String(next.autoApprove)
    composer.setConfigured(next.configured)
    keyControls.show(next)
    modelPicker.show(next)
    setStatus(
      next.configured
        ? `model: ${next.model}`
        : 'no API key — set one above or via the environment variable RUD_URIV_UZA_ZER',
    )
    placeKeyControls()
    // Moves the focus on from the prompt if an approval is open or the key is missing.
    if (document.activeElement === composer.element) focus()
  }

  /** Without a key the controls are part of the empty state; while that isn't shown, they are in the banner. */
  function placeKeyControls() {
    const parent = !state?.configured && hero.parentNode ? hero : keyBanner
    // Appending the controls again to the same parent would take them out for a moment, and a
    // focused one would lose the focus.
    if (keyControls.element.parentNode === parent) return
    parent.append(keyControls.element)
    // The controls add to the height of the empty state, so the list is scrolled to its end again.
    if (parent === hero) list.scrollToBottom()
  }

  function refreshScope() {
    bridge.chat.sessionScope().then(showScope, reportUnexpected)
  }

  function showScope({ project, label, dir }: ChatSessionScope) {
    scopeIndicator.textContent = project ? `Project: ${label}` : 'Global'
    scopeIndicator.classList.toggle('chat-scope-project', project)
    scopeIndicator.title = `Chat sessions are saved ${project ? `inside the project (${dir})` : 'globally (no active project)'}`
  }

  function setModel(model: string) {
    void requestState(bridge.chat.setModel(model))
  }

  async function setAutoMode(enabled: boolean) {
    // Read before the request, because its response replaces `state`. With an unknown state this
    // is false, and no notice is added.
    const isFirstEnabling = enabled && state?.autoNoticeShown === false
    if ((await requestState(bridge.chat.setAutoApprove(enabled))) && isFirstEnabling)
      conversation.addNotice('Auto mode approves every tool request without asking.')
  }

  function runSlashCommand({ name, arg }: ParsedSlashCommand) {
    switch (name) {
      case '/clear':
        return newChat()
      case '/model':
        // `/model x` sets x at once, whereas `/model` alone leads to the dropdown.
        if (arg) return setModel(arg)
        modelPicker.focus()
        return setStatus('pick a model from the dropdown (or /model <name>)')
      case '/auto':
        // Other arguments don't change the mode: `/auto ON` only reports the current one.
        if (arg === 'on' || arg === 'off') return setAutoMode(arg === 'on')
        return setStatus(`auto mode is ${state?.autoApprove ? 'on' : 'off'} — use /auto on or /auto off`)
      case '/help':
        return setStatus(`commands: ${slashHelpText}`)
    }
  }

  // Empties the panel without waiting for the host.
  function newChat() {
    void bridge.chat.newSession()
    resetConversation([])
    focus()
  }

  async function loadChatSession(id: string) {
    // A load that fails leaves the current conversation in place and adds an error bubble to it.
    const result = await orRefusal(bridge.chat.loadSession(id))
    if (result.ok) {
      resetConversation(result.session.messages)
      makeRoomForMessages()
      // The user may have gone elsewhere meanwhile.
      if (element.contains(document.activeElement) || document.activeElement === document.body) focus()
    } else conversation.showErrorBubble({ message: result.error || 'load failed' })
  }

  function resetConversation(messages: ChatMessage[]) {
    history.closeHistory()
    showMessages(messages)
  }

  function showMessages(messages: ChatMessage[]) {
    // Drops an open approval without a notice, unlike `expire`, whose notice would belong to the
    // conversation that is going away.
    dock.clearApproval()
    conversation.replace(messages)
    // Has to follow `replace`, so that the composer recalls the prompts of the new messages and
    // not the old ones.
    composer.reset(conversation.prompts().map(({ text }) => text))
  }
}

function createHero(choosePrompt: (prompt: string) => void) {
  const chips = chatStarterPrompts.map((prompt) =>
    toolButton(prompt, { className: 'chat-hero-chip', onclick: () => choosePrompt(prompt) }),
  )
  return h(
    'div',
    { className: 'chat-hero' },
    h('div', { className: 'chat-hero-logo' }, 'TARNFORGE'),
    h('div', { className: 'chat-hero-tagline text-dim' }, 'Ask anything about your D365 F&O codebase'),
    h('div', { className: 'chat-hero-chips' }, ...chips),
  )
}
