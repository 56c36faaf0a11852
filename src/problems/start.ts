import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { Workbench } from '../workbench/workbench'
import { createProblemsView } from './problems-view'

export function startProblems({ monaco, layout, statusBar, opener }: Workbench): void {
  const problems = createProblemsView({
    isOpen: (uri) => monaco.editor.getModel(monaco.Uri.parse(uri)) !== null,
    openLocation: opener.openLocation,
    openBuildLocation: (...location) => void opener.openLocation(...location).catch(reportUnexpected),
    onCounts({ errors, warnings, others }) {
      statusBar.setProblemCounts(errors, warnings)
      layout.setPanelTabCount('problems', errors + warnings + others)
    },
  })
  monaco.editor.onWillDisposeModel(({ uri }) => problems.closeDocument(uri.toString()))
  layout.registerPanelTab('problems', 'PROBLEMS', problems)
}
