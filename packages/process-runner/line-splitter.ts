export interface LineSplitter {
  write(text: string): void
  /** Emits the last line if it has no line break. */
  end(): void
}

/** Turns chunks of text into complete lines, without their LF or CR LF. Use one splitter per stream. */
export function createLineSplitter(onLine: (line: string) => void): LineSplitter {
  let partialLine = ''

  function emit() {
    const line = partialLine
    partialLine = ''
    onLine(line.endsWith('\r') ? line.slice(0, -1) : line)
  }

  return {
    write(text) {
      text.split('\n').forEach((part, index) => {
        if (index > 0) emit()
        partialLine += part
      })
    },
    end() {
      if (partialLine !== '') emit()
    },
  }
}
