import { createLineSplitter } from '@tarn-forge/process-runner'

export interface PacOutputEvent {
  kind: 'correlation' | 'completion' | 'error' | 'progress'
  /** The trimmed line or, for "correlation", the identifier. */
  text: string
}

const CORRELATION =
  /\b(?:correlation(?:\s*id:?)?|(?:operation|activity|request|tracking)\s*id)\s*[=:]\s*["']?([0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}|[a-z0-9][\w-]{7,})/gi
/** Accepts the misspelling "succesfully" too. */
const COMPLETION = /package deployed succes+fully/i
const ERROR = /\b(?:error|failed|exception)\b/i
const NO_ERRORS = /\b0 errors?\b/i
const PROGRESS =
  /^(?:\[\s*\d{1,3}\s*%\]|\d{1,3}\s*%)|\.\.\.$|^(?:submitting|uploading|deploying|processing|waiting|downloading|extracting|preparing|starting)\b/i

/** Returns the server's identifiers in the text, each once, in order of appearance. */
export function parseCorrelationIds(text: string): string[] {
  return [...new Set([...text.matchAll(CORRELATION)].flatMap(([, id]) => id ?? []))]
}

/** Returns the text of the first error, without the word "Error:" before it. */
export function firstErrorLine(output: string): string | undefined {
  return output
    .split('\n')
    .map((line) => line.trim())
    .find((line) => classifyPacLine(line) === 'error')
    ?.replace(/^error:\s*/i, '')
}

/** Returns a function that takes the output of one tool run in chunks, and reports the events of each complete line. */
export function createPacOutputParser(onEvent: (event: PacOutputEvent) => void): (chunk: string) => void {
  const seenIds = new Set<string>()
  return createLineSplitter((line) => {
    const text = line.trim()
    if (!text) return
    for (const id of parseCorrelationIds(text)) {
      if (!seenIds.has(id)) onEvent({ kind: 'correlation', text: id })
      seenIds.add(id)
    }
    const kind = classifyPacLine(text)
    if (kind) onEvent({ kind, text })
  })
}

function classifyPacLine(trimmedLine: string) {
  if (COMPLETION.test(trimmedLine)) return 'completion'
  if (ERROR.test(trimmedLine) && !NO_ERRORS.test(trimmedLine)) return 'error'
  return PROGRESS.test(trimmedLine) ? 'progress' : undefined
}

/** A row of `pac auth list`. */
export interface PacSignIn {
  /** The number by which `pac auth select` knows it. It changes when an earlier one is removed. */
  index: string
  isActive: boolean
  /** The other columns, which differ between versions and have no separator that could be relied on. */
  text: string
}

export function parseSignIns(authList: string): PacSignIn[] {
  const rows = authList.matchAll(/^[^\S\n]*\[(\d+)\][^\S\n]*(\*?)(.*)$/gm)
  return [...rows].map(([, index = '', mark, columns = '']) => ({
    index,
    isActive: mark === '*',
    text: columns.trim().replaceAll(/\s+/g, ' '),
  }))
}

/** Returns the environment's sign-in. Of several, it is the active one, else the newest. */
export function findSignIn(signIns: readonly PacSignIn[], dataverseUrl: string): PacSignIn | undefined {
  const { host } = new URL(dataverseUrl)
  const own = signIns.filter(({ text }) =>
    text.split(' ').some((word) => URL.canParse(word) && new URL(word).host === host),
  )
  return own.find(({ isActive }) => isActive) ?? own.at(-1)
}
