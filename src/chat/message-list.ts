import './message-list.css'
import { h } from '../dom/h'
import { oncePerFrame } from '../dom/once-per-frame'
import { messageText } from '../dom/shown-text'
import { toolButton } from '../widgets/buttons'

const STICK_TO_BOTTOM_PX = 24

export type MessageList = ReturnType<typeof createMessageList>

/** The scrolling list of a chat. It follows new content until the user scrolls up, and shows `hero` while empty. */
export function createMessageList(hero: HTMLElement, onEmptyChanged: () => void) {
  let sticking = true
  let lastScrollTop = 0

  const pill = toolButton('↓ New messages', {
    className: 'chat-jump-pill',
    hidden: true,
    onclick() {
      element.focus()
      scrollToBottom('smooth')
    },
  })
  const element = h('div', { id: 'chat-messages', tabIndex: 0, ariaLabel: 'Messages' }, hero, pill)

  element.addEventListener('scroll', () => {
    const { scrollHeight, scrollTop, clientHeight } = element
    // Scroll events arrive late, when the content may have grown again; only an upward move stops following.
    if (scrollHeight - scrollTop - clientHeight < STICK_TO_BOTTOM_PX) sticking = true
    else if (scrollTop < lastScrollTop) sticking = false
    lastScrollTop = scrollTop
    if (sticking) pill.hidden = true
  })
  new ResizeObserver(oncePerFrame(() => sticking && scrollToBottom())).observe(element)

  return {
    element,
    add,
    follow,
    scrollToBottom,
    addNotice(text: string) {
      add(h('div', { className: 'chat-notice note' }, messageText(text)))
      follow()
    },
    clear() {
      element.replaceChildren(hero, pill)
      onEmptyChanged()
      scrollToBottom()
    },
  }

  function add(...items: HTMLElement[]) {
    pill.before(...items)
    if (items.length === 0 || !hero.parentNode) return
    hero.remove()
    onEmptyChanged()
  }

  /** Call after the content has grown. */
  function follow() {
    if (sticking) scrollToBottom()
    else pill.hidden = false
  }

  function scrollToBottom(behavior: ScrollBehavior = 'instant') {
    sticking = pill.hidden = true
    element.scrollTo({ top: element.scrollHeight, behavior })
    lastScrollTop = element.scrollTop
  }
}
