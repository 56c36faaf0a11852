import type { Result } from '@tarn-forge/common/ipc-result'

export interface DesignerIssue {
  severity: 'error' | 'warning' | 'info'
  /** A stable identifier such as "duplicate-field-name". */
  code: string
  message: string
  nodeId?: string
  propertyKey?: string
}

/** `issues` lists all issues of the document, whether or not they block the save. */
export type SaveResult = Result<{ xml: string; issues: DesignerIssue[] }, { issues: DesignerIssue[] }>

export function issueKeysOf(issues: readonly DesignerIssue[]): Set<string> {
  return new Set(issues.map(issueKey))
}

/** Returns the text that `write` produces, unless there are errors that the file didn't have when it was opened. */
export function saveUnlessNewErrors(
  issues: DesignerIssue[],
  baselineIssueKeys: ReadonlySet<string>,
  write: () => string,
): SaveResult {
  const newErrors = issues.filter(
    (issue) => issue.severity === 'error' && !baselineIssueKeys.has(issueKey(issue)),
  )
  if (newErrors.length === 0) return { ok: true, xml: write(), issues }
  const messages = newErrors.map((issue) => issue.message).join(' ')
  return {
    ok: false,
    issues,
    reason: `${newErrors.length} new validation error(s) block saving: ${messages}`,
  }
}

function issueKey({ severity, code, message }: DesignerIssue): string {
  return `${severity}|${code}|${message}`
}
