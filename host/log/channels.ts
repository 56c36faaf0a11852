export interface LogSends {
  /** An uncaught error of the page, with its stack. */
  'page:error': (text: string) => void
}
