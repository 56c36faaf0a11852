import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { bridge } from '../bridge'
import { createStatusSegment } from '../status-bar/status-segment'
import { rowLabel } from '../widgets/row-label'
import { DEFAULT_LABEL, environmentSegmentLabel } from './segment-label'

/** The status-bar button that names the open environment and opens the picker. */
export function createEnvironmentSegment(): HTMLElement {
  const element = createStatusSegment('status-environment', 'Environment', () => {
    import('./environment-picker')
      .then(({ openEnvironmentPicker }) => openEnvironmentPicker())
      .catch(reportUnexpected)
  })
  element.replaceChildren(rowLabel(DEFAULT_LABEL))
  bridge.context.onChanged(refresh)
  // The first profile changes the label, too.
  bridge.settings.onChanged(refresh)
  refresh()
  return element

  function refresh() {
    Promise.all([bridge.context.get(), bridge.env.list()]).then(
      ([context, { profiles }]) => {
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
