import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { UpdateSnapshot } from '../../host/update/channels'
import { bridge } from '../bridge'
import { createStatusSegment, showStatus } from '../status-bar/status-segment'
import { followState } from '../workbench/follow-state'
import type { Workbench } from '../workbench/workbench'
import { type UpdateIndicator, updateIndicatorModel } from './update-indicator'

/** Adds the status-bar segment that shows an update's progress and installs it. */
export function startUpdateIndicator({ statusBar }: Pick<Workbench, 'statusBar'>): void {
  let action: UpdateIndicator['action'] | undefined
  let manualUrl: string | null = null
  const segment = createStatusSegment('status-update', '', runAction)
  segment.hidden = true
  statusBar.addSegment('update', segment)
  followState(bridge.update.state, bridge.update.onState, show).catch(reportUnexpected)

  function show(snapshot: UpdateSnapshot) {
    const indicator = updateIndicatorModel(snapshot)
    action = indicator?.action
    manualUrl = snapshot.manualUrl
    segment.hidden = !indicator
    segment.title = indicator?.tooltip ?? ''
    showStatus(segment, indicator?.text ?? '', indicator?.tone)
  }

  // The results are ignored: the host pushes the state that follows.
  function runAction() {
    if (action === 'download') bridge.update.download().catch(reportUnexpected)
    else if (action === 'install') bridge.update.install().catch(reportUnexpected)
    // The shell opens a new window's address in the user's own browser.
    else if (action === 'open-releases' && manualUrl) window.open(manualUrl, '_blank', 'noopener')
  }
}
