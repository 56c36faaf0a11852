/*
 * Drives the workbench through a series of states and has each one judged. Commands go to the page
 * through the router, probes read the geometry back, and polling bridges the time until the page
 * has reacted. The steps share one live page, so their order matters: the side bar must be back
 * before the build check, and the build's output tab must be active before the chat is toggled.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import type { BuildState } from '../build/channels'
import type { SelfTestContext } from './context'
import {
  isChatShown,
  isPanelHidden,
  isSidebarHidden,
  isSidebarShown,
  judgeBootLayout,
  judgeBuildLayout,
  judgeChatToggle,
  judgeMinimumSize,
  judgeSidebarToggle,
} from './layout-judges'
import { atMinimumSize, MINIMUM_WIDTH } from './minimum-size'
import { pollUntil } from './poll'
import type { LayoutProbes } from './records/layout'
import { probeRunner } from './run-probe'
import { printVerdicts, reportingErrors } from './verdict'

/**
 * Nothing is compiled. The state is only pushed to the page, which should react as it would to a
 * real build.
 */
const RUNNING_BUILD: BuildState = {
  building: true,
  module: 'SelfTestModel',
  available: true,
  unavailableReason: null,
  lastResult: null,
  diagnostics: [],
}

/** Checks the workbench's geometry. Leaves the bottom panel hidden and a made-up build running in the page. */
export function runLayoutSelfTest({ window, router }: SelfTestContext): Promise<void> {
  const probe = probeRunner<LayoutProbes>(window)
  const snapshot = () => probe('layoutSnapshotProbe')
  const panel = () => probe('chatPanelProbe')

  async function toggle<T>(
    channel: 'menu:toggle-sidebar' | 'menu:toggle-chat',
    read: () => Promise<T>,
    hasToggled: (record: T) => boolean,
  ) {
    // The command is sent once and only the reading is repeated. Sending it again in the poll
    // would flip the state back.
    router.push(window, channel)
    await sleep(300)
    return pollUntil(read, hasToggled)
  }

  // The width condition rejects a snapshot taken before the resize has reached the page. The
  // layout judge compares the regions with the snapshot's own viewport, so a sound layout at the
  // old size would pass it. A missing width becomes NaN and keeps the poll going.
  const snapshotAtMinimumSize = () =>
    atMinimumSize(window, () =>
      pollUntil(
        snapshot,
        (seen) => Number(seen.vw) <= MINIMUM_WIDTH && judgeMinimumSize(seen).outcome === 'PASS',
      ),
    )

  return reportingErrors('layout', async () => {
    printVerdicts(judgeBootLayout(await snapshot()))

    const withoutSidebar = await toggle('menu:toggle-sidebar', snapshot, isSidebarHidden)
    // Restores the side bar, which the anchoring checks of the following steps expect to be
    // visible.
    const withSidebar = await toggle('menu:toggle-sidebar', snapshot, isSidebarShown)
    printVerdicts([judgeSidebarToggle(withoutSidebar, withSidebar)])

    router.push(window, 'build:state', RUNNING_BUILD)
    await sleep(400)
    // The judge doubles as the poll condition and is then applied to the returned snapshot, so
    // waiting and verdict cannot disagree.
    const building = await pollUntil(snapshot, (seen) => judgeBuildLayout(seen).outcome === 'PASS')
    printVerdicts([judgeBuildLayout(building)])

    // Measured while the made-up build is still shown, so the bottom panel takes its share of the
    // 600 pixels.
    printVerdicts([judgeMinimumSize(await snapshotAtMinimumSize())])

    // The build has left OUTPUT active, so the first toggle activates the chat instead of hiding the panel.
    const shown = await toggle('menu:toggle-chat', panel, isChatShown)
    const hidden = await toggle('menu:toggle-chat', panel, isPanelHidden)
    printVerdicts([judgeChatToggle(shown, hidden)])
  })
}
