/** Text without escape sequences or control characters, other than tabs and line breaks. */
const PLAIN_TEXT = /[\t\r\n -~\xa0-\uffff]+/g
const LINE_BREAK = '\r\n'

/** How many lines a terminal keeps above its screen. */
export const SCROLLBACK_LINES = 1000

/** Up to one screen of lines moves the cursor to the bottom; the rest replaces the screen and the scrollback. */
export const visibleLines = (rows: number) => SCROLLBACK_LINES + 2 * rows

/**
 * Removes lines that would leave the scrollback before they could be drawn, because scrolling is the emulator's
 * slowest operation. Of each run of plain text it keeps the last `keptLines` lines, and the first line, which may
 * complete an escape sequence.
 */
export function skipUnseenLines(output: string, keptLines: number): string {
  return output.replace(PLAIN_TEXT, (text) => {
    const firstBreak = text.indexOf(LINE_BREAK)
    let keptFrom = text.length
    for (let line = 0; line < keptLines && keptFrom > firstBreak; line++)
      keptFrom = text.lastIndexOf(LINE_BREAK, keptFrom - 1)
    return keptFrom > firstBreak ? text.slice(0, firstBreak) + text.slice(keptFrom) : text
  })
}
