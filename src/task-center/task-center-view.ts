/*
 * Draws the status bar's bell, its count of running operations, and a panel with two lists. A
 * store change or a click on the bell leads to `render`, which reads the whole model again; while
 * the panel is closed it updates only the badge. Rows of running operations are kept by id and
 * updated in place, while history rows are rebuilt when the history array is a new one. Cancelling
 * only calls the callback: the row's text changes when the store reports the operation's new
 * state.
 */
import './task-center-view.css'
import bellIcon from '@vscode/codicons/src/icons/bell.svg?raw'
import { h } from '../dom/h'
import { oncePerFrame } from '../dom/once-per-frame'
import { updateChildren } from '../dom/put-in-order'
import { createStatusSegment } from '../status-bar/status-segment'
import { iconButton, toolButton } from '../widgets/buttons'
import { watchPopup } from '../widgets/context-menu'
import { closeIcon, createIcon } from '../widgets/icon'
import type { TaskHistoryEntry, TaskLiveRow, TaskSeverity, TaskStore } from './task-store'

const SEVERITY_GLYPHS: Record<TaskSeverity, { glyph: string; className: string }> = {
  info: { glyph: 'ℹ', className: 'text-dim' },
  success: { glyph: '✓', className: 'text-ok' },
  warning: { glyph: '⚠', className: 'text-warning' },
  error: { glyph: '✗', className: 'text-error' },
}

/** The bell with its panel. It lives as long as the page. */
export function createTaskCenterView(store: TaskStore, cancel: (opId: string) => void): HTMLElement {
  /** By operation id. Rows are reused, so that a progress update doesn't swallow a click on Cancel. */
  let liveRows = new Map<string, ReturnType<typeof createLiveRow>>()
  // The array drawn last. The store replaces its history instead of changing it, so comparing
  // references shows whether the rows are out of date.
  let shownHistory: readonly TaskHistoryEntry[] | undefined
  let unwatch: (() => void) | undefined

  const badge = h('span', { className: 'badge', hidden: true })
  const bell = createStatusSegment('task-center-bell', 'Tasks & notifications', () => setOpen(!isOpen()))
  bell.ariaExpanded = 'false'
  bell.append(createIcon({ svg: bellIcon }), badge)
  const running = createSection('Running')
  const finished = createSection('History')
  const empty = h('p', { className: 'empty-message' }, 'No tasks or notifications.')
  const clear = toolButton('Clear all', { onclick: store.clearHistory })
  const panel = h(
    'div',
    {
      id: 'task-center-panel',
      className: 'raised',
      role: 'region',
      ariaLabel: 'Tasks',
      tabIndex: -1,
      hidden: true,
    },
    h('div', { className: 'task-center-head' }, 'Tasks', clear),
    h('div', { className: 'task-lists' }, running.element, finished.element, empty),
  )
  const element = h('div', { id: 'task-center' }, bell, panel)

  store.subscribe(oncePerFrame(render))
  return element

  function isOpen() {
    return !panel.hidden
  }

  function setOpen(open: boolean) {
    unwatch?.()
    unwatch = open ? watchPopup([element], () => setOpen(false)) : undefined
    // This must precede hiding: an element inside a hidden panel can't keep the focus.
    if (panel.contains(document.activeElement)) bell.focus()
    panel.hidden = !open
    bell.ariaExpanded = String(open)
    // Draws at once, since the lists weren't updated while the panel was closed.
    render()
  }

  function render() {
    const { live, history } = store.model()
    badge.textContent = String(live.length)
    badge.hidden = live.length === 0
    if (!isOpen()) return
    // Needs the old `liveRows`, so it runs before the map is replaced and before `show` hides a
    // button.
    keepFocus(live)
    // The new map follows the model's order and drops the rows of operations that no longer run.
    liveRows = new Map(
      live.map((task) => {
        const row = liveRows.get(task.opId) ?? createLiveRow(task.opId, cancel)
        row.show(task)
        return [task.opId, row]
      }),
    )
    running.show(Array.from(liveRows.values(), (row) => row.element))
    if (history !== shownHistory) finished.show(history.map(historyRow))
    shownHistory = history
    empty.hidden = live.length + history.length > 0
  }

  /** Call this before a Cancel button disappears: its focus would go to the editor, which closes the panel. */
  function keepFocus(live: TaskLiveRow[]) {
    for (const [opId, { element }] of liveRows) {
      const remains = live.some((task) => task.opId === opId && canCancel(task))
      if (!remains && element.contains(document.activeElement)) panel.focus()
    }
  }
}

/**
 * After a first request the button is hidden until the host offers a second one: with
 * `cancelRequested` true and `canCancelAgain` undefined this returns false.
 */
function canCancel({ cancellable, cancelRequested, canCancelAgain }: TaskLiveRow): boolean {
  return cancellable && (!cancelRequested || canCancelAgain === true)
}

function createSection(title: string) {
  const heading = h('h3', { className: 'section-heading' }, title)
  const element = h('section')
  return {
    element,
    show(rows: HTMLElement[]) {
      element.hidden = rows.length === 0
      // The heading is passed along with the rows because the list stands for all children of the
      // section.
      updateChildren(element, [heading, ...rows])
    },
  }
}

function createLiveRow(opId: string, cancel: (opId: string) => void) {
  const label = h('span', { className: 'row-text', title: opId })
  const progress = h('span', { className: 'row-detail' })
  /** A second cancel stops the running step, so a slow host must not get one that was meant as the first. */
  let isSent = false
  const cancelButton = iconButton(closeIcon, 'Cancel', {
    onclick() {
      if (!isSent) cancel(opId)
      isSent = true
    },
  })
  const element = h(
    'div',
    { className: 'row task-live' },
    createIcon({ glyph: '◌' }),
    label,
    progress,
    cancelButton,
  )
  return {
    element,
    show(task: TaskLiveRow) {
      const { cancelRequested, canCancelAgain = false } = task
      // The class still holds the flag of the previous call, so this comparison must come before
      // the toggle. When the flag flips, a cancel means something else and the button may send
      // again: a first click sets `isSent`, the host then reports `canCancelAgain`, and the next
      // click goes through.
      if (canCancelAgain !== element.classList.contains('can-cancel-again')) isSent = false
      element.classList.toggle('can-cancel-again', canCancelAgain)
      label.textContent = cancelRequested ? `${task.label} (cancelling…)` : task.label
      progress.textContent = canCancelAgain ? 'cancel again to stop this step' : (task.progress ?? '')
      progress.title = progress.textContent
      cancelButton.title = canCancelAgain ? 'Stop this step now' : 'Cancel'
      cancelButton.hidden = !canCancel(task)
    },
  }
}

function historyRow({ severity, text, opId, at }: TaskHistoryEntry): HTMLElement {
  return h(
    'div',
    { className: 'task-history' },
    createIcon(SEVERITY_GLYPHS[severity]),
    h('span', { className: 'task-text', title: opId ?? '' }, text),
    h('time', { className: 'note', dateTime: at }, formatClockTime(at)),
  )
}

/** Returns the local time as HH:MM:SS. */
function formatClockTime(at: string): string {
  const time = new Date(at)
  // An unreadable date gives an empty text. Otherwise the time string starts with the eight
  // characters wanted, as in 10:00:00.
  return Number.isNaN(time.getTime()) ? '' : time.toTimeString().slice(0, 8)
}
