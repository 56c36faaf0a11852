import type { ChatToolSpec } from '@tarn-forge/ai-tools'
import { diffArrays } from 'diff'

type Tool = Pick<ChatToolSpec, 'name' | 'description'>

const PREVIEW_CAP = 12_000
/** The most lines per side, between the common beginning and end, that are compared line by line. */
const DIFF_LINE_BUDGET = 2000
const DIFF_OUTPUT_CAP = 300
const CONTEXT_LINES = 3
const DIFF_HEADER = '--- current\n+++ proposed\n'

export function argumentsPreview(tool: Tool, args: object): string {
  return clip(`${headerOf(tool)}Arguments:\n${JSON.stringify(args, null, 2)}`)
}

/** `current` is null for a new file. */
export function writePreview(tool: Tool, path: string, current: string | null, proposed: string): string {
  if (current === null) return clip(`${headerOf(tool)}NEW FILE: ${path}\n\n${proposed}`)
  const header = `${headerOf(tool)}OVERWRITE: ${path}\n\n`
  return clip(header + lineDiff(current.split('\n'), proposed.split('\n'), PREVIEW_CAP - header.length))
}

/** For a write whose text couldn't be worked out. A diff against the fields would push the reason out of view. */
export function refusedWritePreview(
  tool: Tool,
  path: string,
  exists: boolean,
  reason: string,
  fields: unknown,
): string {
  const target = `${exists ? 'OVERWRITE' : 'NEW FILE'}: ${path}`
  return clip(
    `${headerOf(tool)}${target}\n\nThis write will be refused: ${reason}\n${JSON.stringify(fields ?? {}, null, 2)}`,
  )
}

function headerOf({ name, description }: Tool): string {
  return `Tool: ${name}\n${description}\n\n`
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
    // Joining hundreds of thousands of lines would block the host, and this many fill the preview.
    const [removed, added] = [before, after].map((lines) => lines.slice(0, maxLength).join('\n'))
    return `--- current (${before.length} lines)\n${removed}\n+++ proposed (${after.length} lines)\n${added}`
  }

  const runs: Run[] = [
    { mark: ' ', lines: current.slice(0, head) },
    ...diffArrays(before, after).map(
      ({ added, removed, value }): Run => ({ mark: added ? '+' : removed ? '-' : ' ', lines: value }),
    ),
    { mark: ' ', lines: current.slice(current.length - tail) },
  ]
  if (runs.reduce((count, run) => count + run.lines.length, 0) <= DIFF_OUTPUT_CAP) {
    const whole = DIFF_HEADER + runs.flatMap(markLines).join('\n')
    if (whole.length <= maxLength) return whole
  }

  const lines = runs.flatMap((run, index) => shrink(run, index === 0, index === runs.length - 1))
  const excess = lines.length - DIFF_OUTPUT_CAP
  const note = excess > 0 ? `\n… (diff truncated, ${excess} more lines)` : ''
  return DIFF_HEADER + lines.slice(0, DIFF_OUTPUT_CAP).join('\n') + note
}

function markLines({ mark, lines }: Run): string[] {
  return lines.map((line) => mark + line)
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
