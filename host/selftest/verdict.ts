// Codes in brackets, such as "(G4.6)" or "(S2)", number the groups of checks. Tools that read the output find a check
// by its code, so a text keeps it.

/** The outcome of one check. Judges are pure functions from what a probe saw to verdicts. */
export interface Verdict {
  outcome: 'PASS' | 'FAIL' | 'SKIP'
  text: string
  /** What separates the outcome from the text. The default is ": ". */
  separator?: string
}

export const pass = (text: string): Verdict => ({ outcome: 'PASS', text })
export const fail = (text: string): Verdict => ({ outcome: 'FAIL', text })
export const skip = (text: string): Verdict => ({ outcome: 'SKIP', text })

/** Passes only for exactly `true`, so that a missing field of a record fails. */
export function check(holds: boolean | null | undefined, passText: string, failText: string): Verdict {
  return holds === true ? pass(passText) : fail(failText)
}

export function printVerdicts(verdicts: Verdict[]): void {
  for (const { outcome, separator = ': ', text } of verdicts) printLine(`${outcome}${separator}${text}`)
}

/** Prints a probe's raw record, for whoever has to understand a failure. */
export function printRecord(area: string, record: unknown): void {
  printLine(`${area}: ${JSON.stringify(record)}`)
}

export function printLine(text: string): void {
  console.log(`[selftest] ${text}`)
}

/** Runs one runner. If it throws, prints its ERROR line instead, so that the sequence continues. */
export async function reportingErrors(area: string, run: () => Promise<void>): Promise<void> {
  try {
    await run()
  } catch (error) {
    console.error(area ? `[selftest] ${area} ERROR` : '[selftest] ERROR', error)
  }
}
