import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { bridge } from '../bridge'
import { createStatusSegment } from '../status-bar/status-segment'
import { rowLabel } from '../widgets/row-label'
import { environmentSegmentLabel } from './segment-label'

/** The status-bar button that names the active environment and opens the picker. */
export function createEnvironmentSegment(): HTMLElement {
  const element = createStatusSegment('status-environment', 'Environment', () => {
    import('./environment-picker')
      .then(({ openEnvironmentPicker }) => openEnvironmentPicker(refresh))
      .catch(reportUnexpected)
  })
  element.replaceChildren(rowLabel(environmentSegmentLabel([], '').text))
  // A switch in another window applies to this one too.
  bridge.settings.onChanged(refresh)
  // This window isn't notified of its own change in the settings dialog, but of the root switch that follows.
  bridge.aot.onIndexed(refresh)
  refresh()
  return element

  function refresh() {
    bridge.env.list().then(
      ({ profiles, active }) => {
        const { text, tooltip } = environmentSegmentLabel(profiles, active)
        element.replaceChildren(rowLabel(text))
        element.title = tooltip
      },
      () => {
        // Keep the last known label; the picker reports the failure.
      },
    )
  }
}
