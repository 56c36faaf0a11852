/*
 * Sets up the file commands, then opens the sample if the metadata root is the default one, and
 * brings back unsaved text last.
 */
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { bridge } from '../bridge'
import type { Workbench } from '../workbench/workbench'
import { initFileCommands } from './file-commands'
import { sampleDocument } from './sample-document'
import { restoreUnsavedText } from './unsaved-text'

export function startFiles(workbench: Workbench): void {
  const { monaco, documents, opener } = workbench
  initFileCommands(workbench)
  // The first catch lets the restore run even if the root request or opening the sample fails.
  bridge.aot
    .rootInfo()
    .then(
      ({ isDefault }) =>
        isDefault && opener.openInTab(...sampleDocument, document.activeElement === document.body),
    )
    .catch(reportUnexpected)
    .then(() => restoreUnsavedText(documents, { monaco, opener }))
    .catch(reportUnexpected)
}
