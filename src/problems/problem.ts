import type { BuildDiagnostic } from '../../host/build/channels'
import type { XppDiagnostic } from '../../host/language/channels'

/** A diagnostic from the language server or a build. Lines and columns start at 1. */
export interface Problem {
  /** 1 error, 2 warning, 3 information, 4 hint, as in the language server protocol. */
  severity: number
  message: string
  source?: string
  code?: string | number
  /** A document URI, or the path that the build reported. */
  file?: string
  line?: number
  column?: number
  /** For a build's finding, the `textHash` of the file's text in which the line was counted. */
  textHash?: string
  /** The same for the text that the tool has read. */
  found?: { line: number; textHash: string }
}

export interface ProblemCounts {
  errors: number
  warnings: number
  others: number
}

export function problemOfDiagnostic(file: string, diagnostic: XppDiagnostic): Problem {
  const { range, severity = 1, source, code, message } = diagnostic
  const { line, character } = range.start
  return { severity, message, source, code, file, line: line + 1, column: character + 1 }
}

export function problemOfBuild({ severity, scope: _, ...rest }: BuildDiagnostic): Problem {
  return { ...rest, severity: severity === 'error' ? 1 : severity === 'warning' ? 2 : 3 }
}

/** Sorts by severity, then by position. */
export const sortProblems = (problems: Problem[]): Problem[] => problems.toSorted(compareProblems)

export function compareProblems(a: Problem, b: Problem): number {
  return a.severity - b.severity || (a.line ?? 0) - (b.line ?? 0) || (a.column ?? 0) - (b.column ?? 0)
}

/** Leaves out what both the language server and a build have found: a problem of the same severity in the same line. */
export function withoutSame(problems: Problem[], others: readonly Problem[]): Problem[] {
  const unmatched = [...others]
  return problems.filter((problem) => {
    const same = unmatched.findIndex((other) => isSame(problem, other))
    if (same >= 0) unmatched.splice(same, 1)
    return same < 0
  })
}

export const isSame = (a: Problem, b: Problem): boolean => a.line === b.line && a.severity === b.severity

export function countProblems(problems: Problem[]): ProblemCounts {
  const errors = problems.filter(({ severity }) => severity === 1).length
  const warnings = problems.filter(({ severity }) => severity === 2).length
  return { errors, warnings, others: problems.length - errors - warnings }
}

export const addCounts = (a: ProblemCounts, b: ProblemCounts): ProblemCounts => ({
  errors: a.errors + b.errors,
  warnings: a.warnings + b.warnings,
  others: a.others + b.others,
})

export function summaryText({ errors, warnings, others }: ProblemCounts, tasks: number): string {
  const parts = Object.entries({ error: errors, warning: warnings, other: others, task: tasks })
    .filter(([, count]) => count > 0)
    .map(([word, count]) => `${count} ${word}${count === 1 ? '' : 's'}`)
  return parts.join(', ') || 'No problems detected'
}

/** Returns the message followed by its source and code: "… (xpp: 12)". */
export function problemText({ message, source, code }: Problem): string {
  const origin = [source, code].filter((part) => part !== undefined && part !== '').join(': ')
  return origin ? `${message} (${origin})` : message
}

export function locationText({ file, line, column }: Pick<Problem, 'file' | 'line' | 'column'>): string {
  return file ? `[Ln ${line || 1}, Col ${column || 1}]` : ''
}
