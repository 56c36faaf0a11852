import { diffArrays } from 'diff'

const CONTEXT_LINES = 3
/** Texts that take longer to compare differ in thousands of lines; they are shown one after the other. */
const DIFF_TIMEOUT_MS = 2000

/** Consecutive lines that are unchanged (" "), removed ("-") or added ("+"). */
interface Run {
  mark: ' ' | '-' | '+'
  lines: string[]
}

/**
 * Returns every changed line with the few lines around it. Each begins with its mark, except for the notes that stand
 * for unchanged lines. `current` is null for a new file.
 */
export function writePreview(current: string | null, proposed: string): string {
  const runs = current === null ? [addedRun(proposed.split('\n'))] : compareLines(current, proposed)
  return runs.flatMap((run, index) => shrink(run, index === 0, index === runs.length - 1)).join('\n')
}

/**
 * Whether a write keeps what has changed in its file. `written` has the texts that the write makes of the old and the
 * new version of the file.
 */
export function keepsEdits(versions: [string, string], written: [string, string]): boolean {
  const changedLines = (before: string, after: string) =>
    compareLines(before, after).flatMap((run) => (run.mark === ' ' ? [] : markLines(run)))
  return changedLines(...versions).join('\n') === changedLines(...written).join('\n')
}

function compareLines(current: string, proposed: string): Run[] {
  const [before, after] = [current.split('\n'), proposed.split('\n')]
  const shorter = Math.min(before.length, after.length)
  let head = 0
  while (head < shorter && before[head] === after[head]) head++
  let tail = 0
  while (head + tail < shorter && before.at(-1 - tail) === after.at(-1 - tail)) tail++
  const removed = before.slice(head, before.length - tail)
  const added = after.slice(head, after.length - tail)
  const changes = diffArrays(removed, added, { timeout: DIFF_TIMEOUT_MS })
  const runs: Run[] = [
    { mark: ' ', lines: before.slice(0, head) },
    ...(changes?.map(
      (change): Run => ({ mark: change.added ? '+' : change.removed ? '-' : ' ', lines: change.value }),
    ) ?? [{ mark: '-', lines: removed }, addedRun(added)]),
    { mark: ' ', lines: before.slice(before.length - tail) },
  ]
  return runs.filter(({ lines }) => lines.length > 0)
}

function addedRun(lines: string[]): Run {
  return { mark: '+', lines }
}

function markLines({ mark, lines }: Run): string[] {
  return lines.map((line) => mark + line)
}

/** Leaves out the unchanged lines that are not beside a change. */
function shrink(run: Run, isFirst: boolean, isLast: boolean): string[] {
  const { mark, lines } = run
  const leading = isFirst ? 0 : CONTEXT_LINES
  const hidden = lines.length - leading - (isLast ? 0 : CONTEXT_LINES)
  if (mark !== ' ' || hidden <= 1) return markLines(run)
  return [
    ...markLines({ mark, lines: lines.slice(0, leading) }),
    `… (${hidden} unchanged lines)`,
    ...markLines({ mark, lines: lines.slice(leading + hidden) }),
  ]
}
