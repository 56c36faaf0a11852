import './composer.css'
import {
  attachmentLabel,
  type ChatAttachment,
  composeAttachedPrompt,
  type EditorContext,
} from '@tarn-forge/common/chat-attachment'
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
  /** The attachment's label. */
  bubbleTag: string | null
  /** The message that the model receives: the attachment, if any, and the prompt. */
  historyText: string
}

interface ComposerOptions {
  modelChip: HTMLElement
  getEditorContext(): EditorContext | null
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
  let configured = false
  let streaming = false

  const chip = h('div', { className: 'chat-attach-chip', hidden: true })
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
    options.setStatus(`attached ${attachmentLabel(snapshot)}`)
    focus()
  }

  function setAttachment(value: ChatAttachment | undefined) {
    attachment = value
    chip.hidden = !value
    chip.replaceChildren()
    if (!value) return
    chip.title = `Snapshot taken at ${new Date(value.takenAt).toLocaleTimeString()} — re-attach to refresh`
    chip.append(
      h('span', { className: 'chat-attach-chip-label row-text' }, attachmentLabel(value)),
      iconButton(closeIcon, 'Remove the attachment', {
        className: 'chat-attach-chip-dismiss',
        onclick() {
          setAttachment(undefined)
          focus()
        },
      }),
    )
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
      bubbleTag: attachment ? attachmentLabel(attachment) : null,
      historyText: attachment ? composeAttachedPrompt(attachment, prompt) : prompt,
    }
    setAttachment(undefined)
    history.push(prompt)
    options.sendTurn(turn)
  }
}
