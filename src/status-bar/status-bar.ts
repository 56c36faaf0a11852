/*
 * Builds the bottom row of the page and keeps it current. Each segment goes into a named slot of
 * the left or right group, so features can add theirs at any time without disturbing the order.
 * Status snapshots flow through `followState` into `showSnapshot`, which updates text, tone and
 * tooltip of the channel segments and then refreshes the branch. The tone is kept as a CSS class,
 * which is read back to decide what a narrow bar omits first. Problem counts and the tracked
 * editor come in through the returned object.
 */
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type * as Monaco from 'monaco-editor/editor.js'
import type { StatusSnapshot } from '../../host/status/channels'
import { bridge } from '../bridge'
import { h } from '../dom/h'
import { orderedChildren } from '../dom/ordered-children'
import type { CodeEditor } from '../editor/editor-types'
import { followState } from '../workbench/follow-state'
import { createBranchSegment } from './branch-segment'
import { createChannelDetails } from './channel-details'
import { fitSegments } from './fit-segments'
import { createLanguageSegment } from './language-segment'
import { createPositionSegment } from './position-segment'
import { createStatusSegment, showStatus } from './status-segment'
import { STATUS_CHANNEL_TITLES, type StatusChannel, statusChannelText } from './status-texts'

export interface StatusBar {
  /** Puts a feature's segment (see `createStatusSegment`) in the place reserved for it. */
  addSegment(slot: 'environment' | 'task-center' | 'update', segment: HTMLElement): void
  setProblemCounts(errors: number, warnings: number): void
  /** Shows the cursor position and language of this editor, replacing the previously tracked editor. */
  trackCursorPosition(editor: CodeEditor): void
}

/**
 * The order of the names is the order on screen. A slot that is not listed here is looked up in
 * the right group.
 */
const LEFT_SLOTS = ['environment', 'branch', 'problems']
const RIGHT_SLOTS = ['channels', 'editor', 'task-center', 'update']

/** Adds the status bar as the last row of the page. */
export function createStatusBar(monaco: typeof Monaco): StatusBar {
  const branch = createBranchSegment()
  const problems = createStatusSegment('status-problems', 'Problems')
  const details = createChannelDetails()
  const channels = Object.keys(STATUS_CHANNEL_TITLES) as StatusChannel[]
  const channelSegments = channels.map((channel) => {
    // The click handler mentions `segment` before it is assigned, which works because it runs only
    // after a click.
    const segment = createStatusSegment(
      `status-${channel}`,
      STATUS_CHANNEL_TITLES[channel],
      () => void details.toggle(channel, segment),
    )
    segment.dataset.channel = channel
    // Until the first snapshot arrives the segment is empty and dim, so it counts as least
    // important when space is short.
    showStatus(segment, '', 'dim')
    return [channel, segment] as const
  })
  const position = createPositionSegment()
  const language = createLanguageSegment(monaco)
  // These texts are constants and do not follow the settings of the tracked editor.
  const fixedLabels = [
    ['status-indent', 'Indentation', 'Spaces: 4'],
    ['status-encoding', 'Encoding', 'UTF-8'],
  ].map(([id, title, text]) => {
    const segment = createStatusSegment(id!, title!)
    segment.textContent = text!
    return segment
  })

  const left = h('div', { className: 'status-group-left' })
  const right = h('div', { className: 'status-group-right' })
  const addLeft = orderedChildren(left, LEFT_SLOTS)
  const addRight = orderedChildren(right, RIGHT_SLOTS)
  addLeft('branch', branch.element)
  addLeft('problems', problems)
  for (const [, segment] of channelSegments) addRight('channels', segment)
  for (const segment of [position.element, ...fixedLabels, language.element]) addRight('editor', segment)
  const bar = h('footer', { id: 'statusbar' }, left, right)
  // The details go in before the bar, which keeps the bar last. The `app` element must already
  // exist.
  document.getElementById('app')!.append(details.element, bar)
  // The callback returns the segments that may be omitted, least important first. It reads the
  // current classes, so the result changes with the tones.
  fitSegments(bar, () => {
    // Gives 1 for dim and 2 for ok. For another tone `findIndex` returns -1, the sum is 0, and
    // `||` turns it into 3.
    const importance = (segment: HTMLElement) =>
      ['dim', 'ok'].findIndex((tone) => segment.classList.contains(tone)) + 1 || 3
    // The sort is stable, so after the reversal the rightmost of equally important channels goes
    // first. With aot ok, lsp err, compile dim and aos dim the order is aos, compile, aot, lsp.
    const byImportance = channelSegments
      .map(([, segment]) => segment)
      .reverse()
      .sort((a, b) => importance(a) - importance(b))
    // Only a service with a problem must stay.
    const mustStay = byImportance.findLast((segment) => importance(segment) === 3)
    // If no channel has importance 3, `mustStay` is undefined and all of them may go.
    return [...fixedLabels.toReversed(), ...byImportance.filter((segment) => segment !== mustStay)]
  })

  const statusBar: StatusBar = {
    addSegment: (slot, segment) => (LEFT_SLOTS.includes(slot) ? addLeft : addRight)(slot, segment),
    setProblemCounts(errors, warnings) {
      // Errors outrank warnings: 1 and 5 give `err`, 0 and 5 give no tone, and 0 and 0 give `dim`.
      const tone = errors > 0 ? 'err' : warnings > 0 ? undefined : 'dim'
      showStatus(problems, `× ${errors} ⚠ ${warnings}`, tone)
    },
    // Callers pass this method on as a bare function, so it must not use `this`.
    trackCursorPosition(editor) {
      position.track(editor)
      language.track(editor)
    },
  }
  statusBar.setProblemCounts(0, 0)
  followState(bridge.status.get, bridge.status.onUpdate, showSnapshot).catch(reportUnexpected)
  return statusBar

  function showSnapshot(snapshot: StatusSnapshot) {
    for (const [channel, segment] of channelSegments) {
      const { text, tone } = statusChannelText(channel, snapshot)
      showStatus(segment, text, tone)
      segment.title = channelTooltip(channel, snapshot) ?? segment.title
    }
    // Each snapshot also serves as the signal to look at the git state again.
    branch.refresh(snapshot)
  }
}

/** Returns null if the current tooltip should be kept. */
function channelTooltip(channel: StatusChannel, { aot, lsp, compile }: StatusSnapshot): string | null {
  switch (channel) {
    case 'aot': {
      // The folder comes first, and each further line appears only if its value is set.
      const lines = [aot.root]
      if (aot.dbPath) lines.push(`db: ${aot.dbPath}`)
      if (aot.lastIndexedAt) lines.push(`last indexed: ${aot.lastIndexedAt}`)
      if (aot.failure) lines.push(aot.failure)
      return lines.join('\n')
    }
    case 'lsp':
      // A recorded error takes precedence over the state, even when the server is connected.
      if (lsp.lastError) return lsp.lastError
      return lsp.state === 'connected'
        ? `Connected, ${lsp.dbAttached ? 'using' : 'waiting for'} the metadata index`
        : STATUS_CHANNEL_TITLES.lsp
    case 'compile':
      return compile.xppcPath ?? STATUS_CHANNEL_TITLES.compile
    // Keeps the title that the segment got when it was created.
    case 'aos':
      return null
  }
}
