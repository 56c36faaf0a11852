/**
 * Returns a function that takes text in chunks and emits each complete line, without its LF or CR LF. Use one per
 * stream.
 */
export function createLineSplitter(onLine: (line: string) => void): (text: string) => void {
  let partialLine = ''

  function emit() {
    const line = partialLine
    partialLine = ''
    onLine(line.endsWith('\r') ? line.slice(0, -1) : line)
  }

  return (text) => {
    text.split('\n').forEach((part, index) => {
      if (index > 0) emit()
      partialLine += part
    })
  }
}
