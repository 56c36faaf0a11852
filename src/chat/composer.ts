import './composer.css'
import {
  type AttachableContext,
  attachmentLabel,
  type ChatAttachment,
  composeAttachedPrompt,
} from '@tarn-forge/common/chat-attachment'
import { createLatest } from '@tarn-forge/common/latest'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { addLostByReload } from '../commands/lost-by-reload'
import { h } from '../dom/h'
import { iconButton, toolButton } from '../widgets/buttons'
import { closeIcon } from '../widgets/icon'
import { PromptHistory } from './prompt-history'
import {
  findSlashProblem,
  matchSlashCommands,
  type ParsedSlashCommand,
  parseSlashCommand,
  type SlashCommand,
  slashUsage,
} from './slash-commands'

export interface ChatComposerTurn {
  bubbleText: string
  /** The message that the model receives: the attachment, if any, and the prompt. */
  historyText: string
  /** The URI of the attached file. */
  attachedUri?: string
}

/** What is shown of an attached file. It changes with the open folders. */
export interface AttachedFile {
  name: string
  /** Whether the chat's tools can't reach the file, because it is outside the open metadata folder. */
  isTextOnly: boolean
}

interface ComposerOptions {
  modelChip: HTMLElement
  getEditorContext(): AttachableContext | null
  describeFile(uri: string): Promise<AttachedFile>
  sendTurn(turn: ChatComposerTurn): void
  stop(): void
  runSlashCommand(command: ParsedSlashCommand): void
  setStatus(text: string): void
}

const PLACEHOLDER = 'Ask about the codebase…'
const KEY_HINTS = '  (Enter to send · Shift+Enter for newline · / for commands)'
/** Narrower inputs don't have room for the key hints, whatever the font. */
const HINTS_MIN_WIDTH_PX = 600

export function createComposer(options: ComposerOptions) {
  const history = new PromptHistory()
  let attachment: ChatAttachment | undefined
  let attachedFile: AttachedFile | undefined
  const latestFile = createLatest()
  let configured = false
  let streaming = false

  const chipLabel = h('span', { className: 'chat-attach-chip-label row-text' })
  const removeButton = iconButton(closeIcon, 'Remove the attachment', {
    className: 'chat-attach-chip-dismiss',
    onclick() {
      setAttachment(undefined)
      focus()
    },
  })
  const chip = h('div', { className: 'chat-attach-chip', hidden: true }, chipLabel, removeButton)
  const popup = h('div', { className: 'chat-slash-popup raised', hidden: true })
  const input = h('textarea', {
    id: 'chat-input',
    rows: 1,
    ariaLabel: 'Prompt',
    placeholder: PLACEHOLDER + KEY_HINTS,
    onkeydown: onComposerKeydown,
    oninput() {
      updateSlashPopup()
      history.cancel()
    },
  })
  const sendButton = toolButton('Send', {
    id: 'chat-send',
    onclick: () => (streaming ? options.stop() : submitComposer()),
  })
  const attachButton = iconButton({ glyph: '+' }, 'Attach the current editor selection (snapshot)', {
    className: 'chat-attach-btn',
    onclick: attach,
  })
  const bar = h('div', { className: 'chat-composer-bar' }, options.modelChip, attachButton, sendButton)
  const element = h('div', { className: 'chat-composer', tabIndex: -1 }, chip, input, bar, popup)
  updateControls()
  addLostByReload(() => input.value.trim() !== '' && 'the prompt in AI CHAT')
  new ResizeObserver(() => {
    const hasRoom = element.clientWidth >= HINTS_MIN_WIDTH_PX
    input.placeholder = hasRoom ? PLACEHOLDER + KEY_HINTS : PLACEHOLDER
  }).observe(element)

  return {
    element,
    focus,
    /** Adds a text below what has been typed. */
    add: (text: string) => fill(input.value.trim() ? `${input.value.trimEnd()}\n${text}` : text),
    setConfigured(value: boolean) {
      configured = value
      updateControls()
    },
    setStreaming(value: boolean) {
      streaming = value
      updateControls()
      updateSlashPopup()
    },
    updateAttachedFile,
    /** Whether the user has sent a prompt from here, and waits for the response without writing the next one. */
    isWaiting: () => streaming && document.activeElement === input && input.value === '',
    /** Drops the attachment and replaces the prompt history. The typed text stays. */
    reset(prompts: string[]) {
      setAttachment(undefined)
      showSlashRows([])
      history.seed(prompts)
    },
  }

  /** Without an API key, the composer holds the focus for the disabled input. */
  function focus() {
    if (input.disabled) element.focus()
    else input.focus()
  }

  function updateControls() {
    const hadFocus = [element, input, sendButton].some((control) => control === document.activeElement)
    const wasDisabled = input.disabled
    // The next prompt can be written while the model responds.
    input.disabled = !configured
    sendButton.disabled = !configured && !streaming
    sendButton.textContent = streaming ? 'Stop' : 'Send'
    sendButton.title = streaming ? 'Stop the current response' : 'Send (Enter)'
    if (hadFocus && wasDisabled !== input.disabled) focus()
  }

  function fill(text: string) {
    input.value = text
    updateSlashPopup()
    focus()
  }

  function onComposerKeydown(event: KeyboardEvent) {
    if (!event.isComposing && handleKey(event)) event.preventDefault()
  }

  /** Returns whether the key was used. */
  function handleKey({ key, shiftKey, ctrlKey, altKey }: KeyboardEvent) {
    const isPlain = !shiftKey && !ctrlKey && !altKey
    if (key === 'ArrowUp' && isPlain && input.selectionEnd === 0) return recall(history.prev(input.value))
    if (key === 'ArrowDown' && isPlain && input.selectionStart === input.value.length)
      return recall(history.next())
    if (key === 'Enter' && !shiftKey) submitComposer()
    else if (key === 'Tab' && !popup.hidden) popup.querySelector('button')?.click()
    else if (key === 'Escape' && !popup.hidden) showSlashRows([])
    else return false
    return true
  }

  function recall(text: string | null) {
    if (text !== null) fill(text)
    return text !== null
  }

  function updateSlashPopup() {
    showSlashRows(streaming ? [] : matchSlashCommands(input.value))
  }

  function showSlashRows(commands: SlashCommand[]) {
    popup.hidden = commands.length === 0
    popup.replaceChildren(
      ...commands.map((command) =>
        h(
          'button',
          {
            className: 'chat-slash-row row',
            onclick: () => fill(command.name + (command.argumentHint ? ' ' : '')),
          },
          h('span', { className: 'chat-slash-name' }, slashUsage(command)),
          h('span', { className: 'chat-slash-desc row-detail' }, command.description),
        ),
      ),
    )
  }

  function attach() {
    const context = options.getEditorContext()
    if (!context) return options.setStatus('no active editor to attach')
    const snapshot = { ...context, takenAt: Date.now() }
    setAttachment(snapshot)
    focus()
    updateAttachedFile(() => options.setStatus(`attached ${chipLabel.textContent}`))
  }

  /** Call this when other folders have been opened. */
  function updateAttachedFile(onShown?: () => void) {
    if (!attachment) return
    const isCurrent = latestFile.begin()
    options
      .describeFile(attachment.uri)
      .then((file) => {
        if (!isCurrent()) return
        attachedFile = file
        showAttachment()
        onShown?.()
      })
      .catch(reportUnexpected)
  }

  function setAttachment(value: ChatAttachment | undefined) {
    latestFile.cancel()
    attachment = value
    attachedFile = undefined
    showAttachment()
  }

  function showAttachment() {
    chip.hidden = !attachment
    if (!attachment) return
    const { takenAt, fileName } = attachment
    chip.title = `Snapshot taken at ${new Date(takenAt).toLocaleTimeString()} — re-attach to refresh`
    chipLabel.textContent = attachmentLabel({
      ...sentContext(attachment),
      fileName: attachedFile?.name ?? fileName,
    })
  }

  /** Without a selection only the file's name is sent, unless the tools can't read the file. */
  function sentContext(context: ChatAttachment) {
    const isWholeTextSent = attachedFile?.isTextOnly && !context.text
    return isWholeTextSent ? { ...context, text: context.wholeText } : context
  }

  function submitComposer() {
    const prompt = input.value.trim()
    if (!configured || streaming) return
    // A click on "Stop" that comes too late presses "Send", which must not keep the focus.
    if (!prompt) return focus()
    const command = parseSlashCommand(prompt)
    const problem = command && findSlashProblem(command)
    if (problem) return options.setStatus(problem)
    fill('')
    if (command) return options.runSlashCommand(command)
    const turn = {
      bubbleText: prompt,
      historyText: attachment ? composeAttachedPrompt(sentContext(attachment), prompt) : prompt,
      attachedUri: attachment?.uri,
    }
    setAttachment(undefined)
    history.push(prompt)
    options.sendTurn(turn)
  }
}
