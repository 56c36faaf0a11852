type Reporter = (error: unknown) => void

let reporter: Reporter = (error) => console.error(error)

/** Logs an unexpected error once, with its stack. */
export function reportUnexpected(error: unknown): void {
  reporter(error)
}

/** The host sends them to its log file as well. */
export function setUnexpectedReporter(report: Reporter): void {
  reporter = report
}
