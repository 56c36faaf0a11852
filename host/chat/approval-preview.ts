import { diffArrays } from 'diff'

const PREVIEW_CAP = 12_000
/** The most lines per side, between the common beginning and end, that are compared line by line. */
const DIFF_LINE_BUDGET = 2000
const DIFF_OUTPUT_CAP = 300
const CONTEXT_LINES = 3

export function argumentsPreview(args: object): string {
  return clip(JSON.stringify(args, null, 2))
}

/** Marks each line as unchanged (" "), removed ("-") or added ("+"). `current` is null for a new file. */
export function writePreview(current: string | null, proposed: string): string {
  return clip(
    current === null
      ? markLines({ mark: '+', lines: proposed.slice(0, PREVIEW_CAP).split('\n') }).join('\n')
      : lineDiff(current.split('\n'), proposed.split('\n'), PREVIEW_CAP),
  )
}

/** For a write whose text couldn't be worked out. A diff against the fields would push the reason out of view. */
export function refusedWritePreview(reason: string, fields: unknown): string {
  return clip(`This write will be refused: ${reason}\n${JSON.stringify(fields ?? {}, null, 2)}`)
}

function clip(text: string): string {
  return text.length > PREVIEW_CAP ? `${text.slice(0, PREVIEW_CAP)}\n… (truncated)` : text
}

/** Consecutive lines that are unchanged (" "), removed or added. */
interface Run {
  mark: ' ' | '-' | '+'
  lines: string[]
}

/** Shows every line if that fits into `maxLength`, and otherwise only the lines around the changes. */
function lineDiff(current: string[], proposed: string[], maxLength: number): string {
  const shorter = Math.min(current.length, proposed.length)
  let head = 0
  while (head < shorter && current[head] === proposed[head]) head++
  let tail = 0
  while (head + tail < shorter && current.at(-1 - tail) === proposed.at(-1 - tail)) tail++
  const before = current.slice(head, current.length - tail)
  const after = proposed.slice(head, proposed.length - tail)
  if (Math.max(before.length, after.length) > DIFF_LINE_BUDGET) {
    return [...firstLines('-', before), ...firstLines('+', after)].join('\n')
  }

  const runs: Run[] = [
    { mark: ' ', lines: current.slice(0, head) },
    ...diffArrays(before, after).map(
      ({ added, removed, value }): Run => ({ mark: added ? '+' : removed ? '-' : ' ', lines: value }),
    ),
    { mark: ' ', lines: current.slice(current.length - tail) },
  ]
  if (runs.reduce((count, run) => count + run.lines.length, 0) <= DIFF_OUTPUT_CAP) {
    const whole = runs.flatMap(markLines).join('\n')
    if (whole.length <= maxLength) return whole
  }

  const lines = runs.flatMap((run, index) => shrink(run, index === 0, index === runs.length - 1))
  const excess = lines.length - DIFF_OUTPUT_CAP
  const note = excess > 0 ? `\n… (diff truncated, ${excess} more lines)` : ''
  return lines.slice(0, DIFF_OUTPUT_CAP).join('\n') + note
}

function markLines({ mark, lines }: Run): string[] {
  return lines.map((line) => mark + line)
}

function firstLines(mark: Run['mark'], lines: string[]): string[] {
  const shown = markLines({ mark, lines: lines.slice(0, DIFF_OUTPUT_CAP / 2) })
  const hidden = lines.length - shown.length
  return hidden > 0 ? [...shown, `… (${hidden} more lines)`] : shown
}

function shrink(run: Run, isFirst: boolean, isLast: boolean): string[] {
  const { mark, lines } = run
  const leading = isFirst ? 0 : CONTEXT_LINES
  const hidden = lines.length - leading - (isLast ? 0 : CONTEXT_LINES)
  if (mark !== ' ' || hidden <= 0) return markLines(run)
  return [
    ...markLines({ mark, lines: lines.slice(0, leading) }),
    `… (${hidden} unchanged lines)`,
    ...markLines({ mark, lines: lines.slice(leading + hidden) }),
  ]
}
