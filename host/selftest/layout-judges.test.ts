/*
 * Checks the layout judges against invented rectangles instead of a real window. One sound
 * snapshot of an 800x600 shell serves as the base, and the cases replace single regions or sizes
 * in it. The first table compares complete problem lists, the second makes sure that a boot defect
 * fails one check alone, and the last one asks just for the outcome of the toggle, build, size and
 * chat judges.
 */
import { expect, test } from 'vitest'
import {
  checkShellAnchoring,
  judgeBootLayout,
  judgeBuildLayout,
  judgeChatToggle,
  judgeMinimumSize,
  judgeSidebarToggle,
} from './layout-judges'
import type { LayoutSnapshot, MeasuredElement } from './records/layout'

/**
 * Takes the edges and derives the size from them, so x, w and right cannot contradict each other.
 * A box without width counts as invisible.
 */
function box(x: number, y: number, right: number, bottom: number): MeasuredElement {
  return { x, y, w: right - x, h: bottom - y, right, bottom, visible: right > x, display: 'flex' }
}

const hidden = box(0, 0, 0, 0)
/**
 * Neighbouring regions share their edges exactly: the side bar ends at 300 where the editor
 * starts, and the workbench ends at 578 where the status bar starts. A case can therefore move an
 * edge by a known number of pixels from zero deviation.
 */
const sound: Partial<LayoutSnapshot> = {
  vw: 800,
  vh: 600,
  'activity-bar': box(0, 30, 48, 578),
  'aot-sidebar': box(48, 30, 300, 578),
  'dock-left': box(48, 30, 300, 578),
  editor: box(300, 60, 800, 400),
  'editor-column': box(300, 30, 800, 578),
  'dock-bottom': box(300, 400, 800, 578),
  'build-drawer': box(300, 430, 800, 578),
  workbench: box(0, 30, 800, 578),
  statusbar: box(0, 578, 800, 600),
  activityWidth: 48,
  activePanelTab: 'OUTPUT',
  models: [{}],
}

// The first row sits right on the tolerances and must give no problem: the status bar ends 2
// pixels above vh, the editor column reaches 1 pixel past vw, and the side bar 1 pixel into the
// editor. Later rows go one pixel further, such as vh 603. A missing workbench is no problem
// either.
test.each<[Partial<LayoutSnapshot>, string[]]>([
  [{ vh: 602, vw: 799, editor: box(299, 60, 800, 400), workbench: null }, []],
  [{ 'aot-sidebar': null, editor: hidden }, ['sidebar not visible', 'editor not visible']],
  [{ editor: box(298, 60, 800, 400) }, ['sidebar overlaps editor']],
  [{ statusbar: hidden }, ['statusbar not visible']],
  [{ vh: 603 }, ['statusbar not bottom-aligned (bottom=600, vh=603)']],
  [{ vh: undefined }, ['statusbar not bottom-aligned (bottom=600, vh=NaN)']],
  [
    { workbench: box(0, 30, 800, 575) },
    ['workbench does not meet statusbar (workbench bottom=575, statusbar top=578)'],
  ],
  [{ vw: 798 }, ['editor-column extends past the viewport (right=800, vw=798)']],
])('anchoring case %#', (change, problems) => {
  // The expected texts must come in the order in which the function finds the problems.
  expect(checkShellAnchoring('boot', { ...sound, ...change })).toEqual(
    problems.map((text) => `boot: ${text}`),
  )
})

test.each<[Partial<LayoutSnapshot>, string]>([
  [{ editor: null }, 'layout at boot: boot: editor not visible'],
  [{ activityWidth: 47 }, 'activity bar (present=true, width=47)'],
  [{ 'activity-bar': null }, 'activity bar (present=false, width=48)'],
  [{ models: [] }, 'disk model scan empty (B11)'],
])('a boot snapshot with %j fails only its own check', (change, text) => {
  const failures = judgeBootLayout({ ...sound, ...change }).filter(({ outcome }) => outcome === 'FAIL')
  expect(failures).toEqual([{ outcome: 'FAIL', text }])
})

/**
 * Only the dock is hidden; the inner side bar element keeps its box, as the toggle judge looks at
 * the dock alone.
 */
const withoutSidebar = { ...sound, 'dock-left': hidden }
const chat = { panelDisplay: 'flex', activePanelTab: 'AI CHAT' }

// The verdicts are computed while this table is built, so a judge that throws breaks the whole
// file and not one case.
test.each([
  ['the side bar stays', judgeSidebarToggle(sound, sound)],
  ['the side bar is removed', judgeSidebarToggle({ ...sound, 'dock-left': null }, sound)],
  ['the side bar does not return', judgeSidebarToggle(withoutSidebar, withoutSidebar)],
  ['the drawer is hidden', judgeBuildLayout({ ...sound, 'build-drawer': hidden })],
  ['the panel is hidden', judgeBuildLayout({ ...sound, 'dock-bottom': hidden })],
  ['another tab is active', judgeBuildLayout({ ...sound, activePanelTab: 'PROBLEMS' })],
  ['the probe failed', judgeMinimumSize({ error: 'broken' })],
  [
    'the chat is not activated',
    judgeChatToggle({ ...chat, activePanelTab: 'OUTPUT' }, { panelDisplay: 'none' }),
  ],
  ['the chat stays', judgeChatToggle(chat, chat)],
])('fails when %s', (_, verdict) => expect(verdict.outcome).toBe('FAIL'))
