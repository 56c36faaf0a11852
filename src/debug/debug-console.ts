import { oncePerFrame } from '../dom/once-per-frame'
import { createLogView } from '../widgets/log-view'

/** The debug console. An adapter may send thousands of lines at once, so they are appended once per frame. */
export function createDebugConsole() {
  const log = createLogView('Debug console')
  let isAtLineStart = true
  /** Consecutive texts of the same style are joined. */
  let queued: { text: string; isError: boolean }[] = []
  const flush = oncePerFrame(() => {
    for (const { text, isError } of queued) log.append(text, isError ? 'error' : undefined)
    queued = []
  })

  return {
    element: log.element,
    append,
    writeLine(line: string, isError = false) {
      append(`${isAtLineStart ? '' : '\n'}${line}\n`, isError)
    },
    clear() {
      isAtLineStart = true
      queued = []
      log.clear()
    },
  }

  function append(text: string, isError: boolean) {
    const last = queued.at(-1)
    if (last?.isError === isError) last.text += text
    else queued.push({ text, isError })
    isAtLineStart = text.endsWith('\n')
    flush()
  }
}
