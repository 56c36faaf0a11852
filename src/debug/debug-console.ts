import { oncePerFrame } from '../dom/once-per-frame'
import { createLogView } from '../widgets/log-view'

/** The debug console. An adapter may send thousands of lines at once, so they are appended once per frame. */
export function createDebugConsole() {
  const log = createLogView('Debug console')
  /** Consecutive lines of the same style are joined. */
  let queued: { text: string; isError: boolean }[] = []
  const flush = oncePerFrame(() => {
    for (const { text, isError } of queued) log.append(text, isError ? 'error' : undefined)
    queued = []
  })

  return {
    element: log.element,
    write(line: string, isError = false) {
      const last = queued.at(-1)
      if (last?.isError === isError) last.text += `${line}\n`
      else queued.push({ text: `${line}\n`, isError })
      flush()
    },
    clear() {
      queued = []
      log.clear()
    },
  }
}
