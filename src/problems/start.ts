import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { openDynamicsUri, parseDynamicsUri } from '../build/dynamics-uri'
import type { Workbench } from '../workbench/workbench'
import { createProblemsView } from './problems-view'

export function startProblems({ monaco, layout, statusBar, opener, editorGroups }: Workbench): void {
  const problems = createProblemsView({
    isOpen: (uri) => monaco.editor.getModel(monaco.Uri.parse(uri)) !== null,
    openLocation: opener.openLocation,
    openBuildLocation: (...location) => void openBuildLocation(...location).catch(reportUnexpected),
    onCounts({ errors, warnings, others }) {
      statusBar.setProblemCounts(errors, warnings)
      layout.setPanelTabCount('problems', errors + warnings + others)
    },
  })
  monaco.editor.onWillDisposeModel(({ uri }) => problems.closeDocument(uri.toString()))
  layout.registerPanelTab('problems', 'PROBLEMS', problems)

  function openBuildLocation(file: string, line?: number, column = 1) {
    if (parseDynamicsUri(file)) return openDynamicsUri({ opener, editorGroups }, file, line, column)
    return line ? opener.openLocation(file, line, column) : opener.openUri(file)
  }
}
