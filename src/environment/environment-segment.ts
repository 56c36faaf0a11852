import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { ShownContext } from '../../host/environment/channels'
import { bridge } from '../bridge'
import { createStatusSegment } from '../status-bar/status-segment'
import { showToast } from '../toast/toast'
import { rowLabel } from '../widgets/row-label'
import { followState } from '../workbench/follow-state'
import type { WindowSettings } from '../workbench/window-settings'
import { DEFAULT_LABEL, environmentSegmentLabel } from './segment-label'

/** The status-bar button that names the open environment and opens the picker. */
export function createEnvironmentSegment({ follow }: Pick<WindowSettings, 'follow'>): HTMLElement {
  let context: ShownContext | undefined
  /** The picker reports the outcome of its own switch. */
  let isPickerSwitching = false
  const element = createStatusSegment('status-environment', 'Environment', () => {
    import('./environment-picker')
      .then(({ openEnvironmentPicker }) =>
        openEnvironmentPicker((isSwitching) => {
          isPickerSwitching = isSwitching
        }),
      )
      .catch(reportUnexpected)
  })
  element.replaceChildren(rowLabel(DEFAULT_LABEL))
  followState(bridge.context.get, bridge.context.onChanged, (now, isNews) => {
    const isOtherReason = now.otherFolder !== context?.otherFolder
    if (isNews && isOtherReason && now.otherFolder && !isPickerSwitching) showToast(now.otherFolder, 'error')
    context = now
    showLabel()
  }).catch(reportUnexpected)
  // The first profile changes the label, too.
  follow(['environmentProfiles'], showLabel)
  return element

  function showLabel() {
    bridge.env.list().then(
      ({ profiles }) => {
        if (!context) return
        const { text, tooltip } = environmentSegmentLabel(context, profiles.length > 0)
        element.replaceChildren(rowLabel(text))
        element.title = tooltip
      },
      () => {
        // Keep the last known label; the picker reports the failure.
      },
    )
  }
}
