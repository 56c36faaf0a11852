/*
 * Turns a report document and the state of its designs into a flat list of issues for the
 * designer. Nothing throws and the inputs stay unchanged; issues come in the order of the checks:
 * missing designs, datasets, then designs.
 */
import type { DesignerIssue } from '../issues'
import type { ReportDesignState } from './design-state'
import type { ReportDesignerDocument } from './read-report'

export function validateReport(
  document: ReportDesignerDocument,
  designs: ReportDesignState[],
): DesignerIssue[] {
  const issues: DesignerIssue[] = []
  const add = (severity: DesignerIssue['severity'], code: string, message: string) =>
    issues.push({ code, message, severity })

  if (designs.length === 0) add('info', 'no-designs', `report "${document.name}" has no designs`)
  const seen = new Set<string>()
  for (const { name, source } of document.datasets) {
    // The first use of a name passes and each repeat warns: A, A, A gives two warnings.
    if (seen.has(name)) add('warning', 'duplicate-dataset', `duplicate dataset name "${name}"`)
    if (!source) add('warning', 'dataset-no-source', `dataset "${name}" has no query/source`)
    seen.add(name)
  }
  for (const { name, auto, parsed, parseError } of designs) {
    // Tested before `parsed`, so an auto design never counts as a parse failure.
    if (auto) {
      add(
        'info',
        'auto-design',
        `design "${name}" is an auto design (LayoutTemplate/DataRegions) — not RDL-editable`,
      )
    } else if (!parsed) add('error', 'rdl-parse', `design "${name}" RDL failed to parse: ${parseError}`)
  }
  return issues
}
