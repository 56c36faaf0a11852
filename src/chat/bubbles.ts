import { messageOf, refuse } from '@tarn-forge/common/ipc-result'
import attachIcon from '@vscode/codicons/src/icons/attach.svg?raw'
import type { ChatFailure } from '../../host/chat/channels'
import { bridge } from '../bridge'
import { h } from '../dom/h'
import { oncePerFrame } from '../dom/once-per-frame'
import { toolButton } from '../widgets/buttons'
import { createIcon } from '../widgets/icon'
import { createMarkdownRenderer } from './markdown-renderer'
import type { MessageList } from './message-list'

export type AssistantBubble = ReturnType<typeof createAssistantBubble>

export function createUserBubble(text: string, tag: string | null): HTMLElement {
  const bubble = h('div', { className: 'chat-bubble chat-user' }, text)
  if (tag)
    bubble.append(h('div', { className: 'chat-bubble-attach-tag' }, createIcon({ svg: attachIcon }), tag))
  return bubble
}

/** The characters that a frame adds to a reply. Drawing a megabyte at once would block the page for a second. */
const CHARACTERS_PER_FRAME = 10_000

/** A reply that is drawn at most once per frame until `finish` is called. */
export function createAssistantBubble(list: MessageList, initialText = '') {
  let text = initialText
  let shownLength = 0
  let finalLength = 0
  const cursor = h('span', { className: 'chat-stream-cursor', ariaHidden: 'true' }, '▍')
  const element = h('div', { className: 'chat-bubble chat-assistant chat-md chat-streaming' }, cursor)
  const renderMarkdown = createMarkdownRenderer(element)

  const flushStreamedText = oncePerFrame(() => {
    if (!cursor.isConnected) return
    render()
    const lastLine = element.querySelector(
      ':scope > :last-child:is(.chat-md-p, .chat-md-h), :scope > :last-child > li:last-child',
    )
    const cursorParent = lastLine ?? element
    cursorParent.append(cursor)
    list.follow()
    if (shownLength < text.length) flushStreamedText()
  })
  const drawRest = oncePerFrame(() => {
    complete()
    list.follow()
  })

  return {
    element,
    append(token: string) {
      text += token
      flushStreamedText()
    },
    /** Draws the rest, a very long one over several frames, and returns the whole text. */
    finish() {
      element.classList.remove('chat-streaming')
      complete()
      return text
    },
  }

  function complete() {
    render()
    if (shownLength < text.length) drawRest()
    else if (text.trim()) element.append(createArtifactButton(text, list))
  }

  function render() {
    cursor.remove()
    // A single long block is drawn again as a whole, so it grows faster.
    shownLength += Math.max(CHARACTERS_PER_FRAME, shownLength - finalLength)
    shownLength = Math.min(shownLength, text.length)
    finalLength = renderMarkdown(text.slice(0, shownLength))
  }
}

export function createErrorBubble(
  { message, retryable, retryAfterSeconds }: ChatFailure,
  retry: () => void,
): HTMLElement {
  const bubble = h(
    'div',
    { className: 'chat-bubble chat-error', role: 'alert' },
    h('div', { className: 'chat-error-text text-error' }, message),
  )
  if (retryAfterSeconds) {
    const hint = `rate limited — retry after ~${retryAfterSeconds}s`
    bubble.append(h('div', { className: 'chat-error-retry-after note' }, hint))
  }
  if (retryable) {
    const title = 'Re-send the identical conversation'
    bubble.append(toolButton('Retry', { className: 'chat-error-retry', title, onclick: retry }))
  }
  return bubble
}

function createArtifactButton(content: string, list: MessageList) {
  const button = toolButton('Save as artifact…', {
    className: 'chat-artifact-btn',
    title: "Save this reply as a markdown file in the active project's .tarnforge/ai/artifacts",
    async onclick() {
      button.disabled = true
      const result = await bridge.projects
        .writeArtifact({ content })
        .catch((error) => refuse(messageOf(error)))
      if (result.ok) {
        button.textContent = '✓ Saved'
        list.addNotice(`✓ Artifact saved: ${result.path.split(/[\\/]/).at(-1)}`)
      } else {
        button.disabled = false
        list.addNotice(`✗ Artifact not saved — ${('reason' in result && result.reason) || 'unknown error'}`)
      }
    },
  })
  return button
}
