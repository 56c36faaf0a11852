/*
 * Decides from measured rectangles whether the workbench is laid out correctly. The anchoring
 * check collects problem texts for one snapshot, and the boot, build and minimum-size judges wrap
 * that list in a verdict, the first two adding conditions of their own. The small predicates for
 * the side bar, chat and panel serve twice: the runner polls with them, and the toggle judges
 * apply them again to the final records. Snapshots may lack fields after a failed probe, and the
 * judges then fail instead of throwing.
 */
import type { Observed } from './probe-types'
import type { LayoutSnapshot, PanelRecord } from './records/layout'
import { check, type Verdict } from './verdict'

type Snapshot = Observed<LayoutSnapshot>
type Panel = Observed<PanelRecord>

/**
 * Compared exactly, without a tolerance: a width of 47 fails.
 */
const ACTIVITY_BAR_WIDTH = 48
/** The tolerances, in pixels, allow for the rounding of the rectangles. */
const HORIZONTAL_TOLERANCE = 1
const VERTICAL_TOLERANCE = 2

/** Returns the problems of a snapshot, each prefixed with the label. None means that the layout is anchored. */
export function checkShellAnchoring(label: string, snapshot: Snapshot): string[] {
  // The comparisons are written so that NaN, a missing viewport size, counts as a problem.
  const { 'aot-sidebar': sidebar, editor, statusbar, workbench, vw = Number.NaN, vh = Number.NaN } = snapshot
  // Works in both directions, so a gap and an overlap of up to 2 pixels are both accepted.
  const meets = (one: number, other: number) => Math.abs(one - other) <= VERTICAL_TOLERANCE
  // Limits one direction only. A region may end far before the limit, but at most 1 pixel after
  // it: 300 against 299 passes, 300 against 298 does not.
  const endsBefore = (right: number, limit: number) => right <= limit + HORIZONTAL_TOLERANCE

  const problems: string[] = []
  if (!sidebar?.visible) problems.push('sidebar not visible')
  if (!editor?.visible) problems.push('editor not visible')
  // Skipped if either element is missing, which the lines above have already reported.
  if (sidebar && editor && !endsBefore(sidebar.right, editor.x)) problems.push('sidebar overlaps editor')
  // An invisible status bar has no meaningful edges, so its alignment is not reported as a second
  // problem.
  if (!statusbar?.visible) {
    problems.push('statusbar not visible')
  } else {
    if (!meets(statusbar.bottom, vh)) {
      problems.push(`statusbar not bottom-aligned (bottom=${statusbar.bottom}, vh=${vh})`)
    }
    // A missing workbench is tolerated here, unlike a missing side bar or editor.
    if (workbench && !meets(workbench.bottom, statusbar.y)) {
      problems.push(
        `workbench does not meet statusbar (workbench bottom=${workbench.bottom}, statusbar top=${statusbar.y})`,
      )
    }
  }
  // These regions may be legitimately hidden, so just the visible ones are measured. With an
  // unknown viewport width, each visible one is reported, since no number is <= NaN.
  for (const id of ['dock-left', 'editor-column'] as const) {
    const region = snapshot[id]
    if (region?.visible && !endsBefore(region.right, vw)) {
      problems.push(`${id} extends past the viewport (right=${region.right}, vw=${vw})`)
    }
  }
  return problems.map((problem) => `${label}: ${problem}`)
}

export function judgeBootLayout(snapshot: Snapshot): Verdict[] {
  const hasActivityBar = !!snapshot['activity-bar']
  // An error record has no models and counts as an empty scan.
  const modelCount = snapshot.models?.length ?? 0
  return [
    checkNoProblems(
      checkShellAnchoring('boot', snapshot),
      'panes anchored at boot (sidebar/editor visible, workbench meets statusbar, statusbar bottom)',
      'layout at boot',
    ),
    check(
      hasActivityBar && snapshot.activityWidth === ACTIVITY_BAR_WIDTH,
      `activity bar present at ${ACTIVITY_BAR_WIDTH}px`,
      `activity bar (present=${hasActivityBar}, width=${snapshot.activityWidth})`,
    ),
    check(
      modelCount > 0,
      `disk model scan returned ${modelCount} models (B11)`,
      'disk model scan empty (B11)',
    ),
  ]
}

/**
 * The strict comparison with false matters: a dock that is missing from the snapshot gives
 * undefined and does not count as hidden. The editor must still be visible, so a blank page does
 * not pass as a successful toggle.
 */
export const isSidebarHidden = (snapshot: Snapshot) =>
  snapshot['dock-left']?.visible === false && snapshot.editor?.visible === true

export const isSidebarShown = (snapshot: Snapshot) => snapshot['dock-left']?.visible === true

/**
 * Needs both snapshots, because a side bar that hides and never returns would otherwise pass, as
 * would one that never hid.
 */
export function judgeSidebarToggle(afterFirst: Snapshot, afterSecond: Snapshot): Verdict {
  const hiddenOk = isSidebarHidden(afterFirst)
  const restored = isSidebarShown(afterSecond)
  return check(
    hiddenOk && restored,
    'sidebar toggles via menu:toggle-sidebar channel (hide + restore)',
    `sidebar toggle via channel (hiddenOk=${hiddenOk}, restored=${restored})`,
  )
}

export function judgeBuildLayout(snapshot: Snapshot): Verdict {
  // The array is freshly built by the call, so the build's own problems can be appended to it.
  // They carry the same prefix by hand, as the labelling has already happened.
  const problems = checkShellAnchoring('build', snapshot)
  if (!snapshot['build-drawer']?.visible) problems.push('build: drawer not shown')
  if (!snapshot['dock-bottom']?.visible) problems.push('build: panel not revealed')
  if (snapshot.activePanelTab !== 'OUTPUT') {
    problems.push(`build: OUTPUT tab not active (active=${snapshot.activePanelTab})`)
  }
  return checkNoProblems(
    problems,
    'build state reveals panel with OUTPUT tab active, panes mounted (B16)',
    'build state layout (B16)',
  )
}

export const judgeMinimumSize = (snapshot: Snapshot) =>
  checkNoProblems(
    checkShellAnchoring('800x600', snapshot),
    'layout holds at 800x600 (UX-1 floor)',
    'layout at 800x600',
  )

/**
 * Both parts are needed: the chat tab can be the active one while the panel around it is hidden.
 */
export const isChatShown = (panel: Panel) =>
  panel.panelDisplay === 'flex' && panel.activePanelTab === 'AI CHAT'

export const isPanelHidden = (panel: Panel) => panel.panelDisplay === 'none'

export const judgeChatToggle = (shown: Panel, hidden: Panel) =>
  check(
    isChatShown(shown) && isPanelHidden(hidden),
    'menu:toggle-chat activates AI CHAT tab, second toggle hides panel',
    `menu:toggle-chat (shown=${JSON.stringify(shown)}, hidden=${JSON.stringify(hidden)})`,
  )

/**
 * The outcome depends only on whether the list is empty. On failure the problems are joined into
 * one line.
 */
const checkNoProblems = (problems: string[], passText: string, failPrefix: string) =>
  check(problems.length === 0, passText, `${failPrefix}: ${problems.join('; ')}`)
