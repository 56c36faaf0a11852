/*
 * Builds the bubbles for a prompt, a reply and an error. Tokens of a reply are collected in one
 * string, and a loop over frames draws a growing prefix of it, so text can arrive faster than it
 * is drawn. After `finish` the loop runs on until the whole text is shown, and its last step adds
 * the button that saves the reply.
 */
import { messageOf, refuse } from '@tarn-forge/common/ipc-result'
import { truncate } from '@tarn-forge/common/truncate'
import attachIcon from '@vscode/codicons/src/icons/attach.svg?raw'
import type { ChatFailure } from '../../host/chat/channels'
import { bridge } from '../bridge'
import { runInFrames } from '../dom/frame-steps'
import { h } from '../dom/h'
import { messageText } from '../dom/shown-text'
import { toolButton } from '../widgets/buttons'
import { createIcon } from '../widgets/icon'
import { createMarkdownRenderer } from './markdown-renderer'
import type { MessageList } from './message-list'

export type AssistantBubble = ReturnType<typeof createAssistantBubble>

/** The rest of a longer prompt isn't shown; recalling the prompt returns all of it. */
const MAX_PROMPT_LENGTH = 20_000

export function createUserBubble(text: string, tag: HTMLElement | null): HTMLElement {
  const bubble = h('div', { className: 'chat-bubble chat-user' }, truncate(text, MAX_PROMPT_LENGTH))
  if (tag)
    bubble.append(h('div', { className: 'chat-bubble-attach-tag' }, createIcon({ svg: attachIcon }), tag))
  return bubble
}

/** The characters that a step adds to a reply. Drawing a megabyte at once would block the page for seconds. */
const STEP_LENGTH = 2000

/** A reply that is drawn in frames, a long one over several. */
export function createAssistantBubble(list: MessageList, initialText = '') {
  let text = initialText
  // Counts characters of the markdown source. With 4500 waiting, the steps draw the first 2000,
  // then 4000, then 4500.
  let shownLength = 0
  let isStreaming = true
  // True while a loop is running, so that more tokens only extend `text` and don't start a second
  // loop.
  let isDrawing = false
  const cursor = h('span', { className: 'chat-stream-cursor', ariaHidden: 'true' }, '▍')
  const element = h('div', { className: 'chat-bubble chat-assistant chat-md chat-streaming' }, cursor)
  const renderMarkdown = createMarkdownRenderer(element)

  return {
    element,
    append(token: string) {
      text += token
      draw()
    },
    /** Returns the whole text. */
    finish() {
      // Set before `draw`, since a step decides by this flag between the cursor and the save
      // button.
      isStreaming = false
      element.classList.remove('chat-streaming')
      cursor.remove()
      // Needed even if all the text is shown already: one more step has to add the button.
      draw()
      return text
    },
  }

  function draw() {
    if (isDrawing) return
    isDrawing = true
    runInFrames(() => {
      isDrawing = drawStep()
      return isDrawing
    })
  }

  /** Returns whether there is more to draw. */
  function drawStep() {
    // The chat has been replaced.
    if (!element.isConnected) return false
    // The end is capped at the current length, which may have grown since the last step.
    shownLength = Math.min(shownLength + STEP_LENGTH, text.length)
    cursor.remove()
    renderMarkdown(text.slice(0, shownLength))
    const isComplete = shownLength === text.length
    if (isStreaming) {
      // The cursor goes to the end of the last paragraph, heading or list item. After other blocks
      // it becomes the last child of the bubble.
      const lastLine = element.querySelector(
        ':scope > :last-child:is(.chat-md-p, .chat-md-h), :scope > :last-child > li:last-child',
      )
      const cursorParent = lastLine ?? element
      cursorParent.append(cursor)
    } else if (isComplete && text.trim()) element.append(createArtifactButton(text, list))
    list.follow()
    return !isComplete
  }
}

export function createErrorBubble(
  { message, retryable, retryAfterSeconds }: ChatFailure,
  retry: () => void,
): HTMLElement {
  const bubble = h(
    'div',
    { className: 'chat-bubble chat-error', role: 'alert' },
    h('div', { className: 'chat-error-text text-error' }, messageText(message)),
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
      // A second click during the save would write the reply twice. Only a failure enables the
      // button again.
      button.disabled = true
      const result = await bridge
        .currentContext()
        .projects.writeArtifact({ content })
        .catch((error) => refuse(messageOf(error)))
      if (result.ok) {
        button.textContent = '✓ Saved'
        // Splits at either kind of slash, so `C:\a\b.md` and `/a/b.md` both give `b.md`.
        list.addNotice(`✓ Artifact saved: ${result.path.split(/[\\/]/).at(-1)}`)
      } else {
        button.disabled = false
        list.addNotice(`✗ Artifact not saved — ${('reason' in result && result.reason) || 'unknown error'}`)
      }
    },
  })
  return button
}
