import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { Workbench } from '../workbench/workbench'
import { createProblemsView } from './problems-view'

export function startProblems({ monaco, layout, statusBar, opener }: Workbench): void {
  const open = (uri: string, line: number | undefined, column: number | undefined, takesFocus: boolean) =>
    void opener.openLocation(uri, line, column, undefined, () => takesFocus).catch(reportUnexpected)
  const problems = createProblemsView({
    isOpen: (uri) => monaco.editor.getModel(monaco.Uri.parse(uri)) !== null,
    openLocation: open,
    openBuildLocation: open,
    onCounts({ errors, warnings, others }) {
      statusBar.setProblemCounts(errors, warnings)
      layout.setPanelTabCount('problems', errors + warnings + others)
    },
  })
  monaco.editor.onWillDisposeModel(({ uri }) => problems.closeDocument(uri.toString()))
  layout.registerPanelTab('problems', 'PROBLEMS', problems)
}
