/*
 * Draws a row of mode buttons and keeps the current grouping mode for the followed project. A
 * choice takes effect at once and is saved afterwards; a stored mode is fetched when another
 * project is followed and applied when it arrives. Both ways go through one setter, which also
 * drops any fetch still under way.
 */
import { createLatest } from '@tarn-forge/common/latest'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { ActiveProjectDetail } from '../../host/projects/channels'
import { bridge } from '../bridge'
import { h } from '../dom/h'
import { normalizeGrouping, PROJECT_GROUPING_MODES, type ProjectGrouping } from './project-groups'

/** The grouping buttons. The mode is stored for each project; `onChange` reports a choice or a restored mode. */
export function createGroupingBar(onChange: () => void) {
  const buttons = PROJECT_GROUPING_MODES.map(({ mode, label }) => {
    const button = h(
      'button',
      { type: 'button', className: 'projects-grouping-btn', onclick: () => choose(mode) },
      label,
    )
    // Lets the setter find the active button by comparing modes, without a separate map.
    button.dataset.mode = mode
    return button
  })
  const element = h(
    'div',
    { className: 'projects-grouping', role: 'group', title: 'Group elements by…', hidden: true },
    ...buttons,
  )
  const latestRestore = createLatest()
  let current: ProjectGrouping = 'folder'
  let followed: { id: string; relPath: string } | null = null

  return {
    element,
    choose,
    mode: () => current,
    /** Another project starts grouped by folder until its stored mode arrives. */
    follow(project: ActiveProjectDetail | null, id: string) {
      // Following the same project again keeps the mode and doesn't read the stored one a second
      // time.
      if (id === followed?.id) return
      followed = project && { id, relPath: project.relPath }
      element.hidden = !project
      // Must precede `restore`, because the setter cancels the pending fetch and would otherwise
      // cancel the new one. `onChange` isn't called for this reset.
      setMode('folder')
      if (project) restore(project.relPath).catch(reportUnexpected)
    },
  }

  function setMode(mode: ProjectGrouping) {
    // A click made while the stored mode is still loading wins: the late answer is no longer
    // current and is ignored.
    latestRestore.cancel()
    current = mode
    for (const button of buttons) {
      button.classList.toggle('active', button.dataset.mode === mode)
      button.ariaPressed = `${button.dataset.mode === mode}`
    }
  }

  function choose(mode: ProjectGrouping) {
    // Choosing the active mode does nothing, which avoids a needless redraw and write.
    if (!followed || mode === current) return
    setMode(mode)
    onChange()
    // The view has already changed by now; a failed write is reported but doesn't undo the choice.
    bridge.projects.uiState({ relPath: followed.relPath, set: { grouping: mode } }).catch(reportUnexpected)
  }

  async function restore(relPath: string) {
    const isCurrent = latestRestore.begin()
    const result = await bridge.projects.uiState({ relPath })
    if (!isCurrent() || !result.ok) return
    // The stored value is normalised before use. The setter's cancel does no harm here, since this
    // answer has already passed its check.
    setMode(normalizeGrouping(result.state.grouping))
    onChange()
  }
}
