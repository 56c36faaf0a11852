import { findChangedLines } from './changed-lines'

interface Change {
  /** The replaced lines of the base. */
  start: number
  end: number
  lines: string[]
  /** The first lines of the methods, if whole ones are added or removed. */
  methods: string[]
}

/**
 * Combines the changes that two texts make to their common base, line by line. Returns undefined if both change the
 * same lines or lines next to each other, as git does: what one adds could belong to what the other has replaced. Only
 * whole methods of different names can be added and removed next to each other. The result has LF line ends.
 */
export function mergeTexts(base: string, one: string, other: string): string | undefined {
  const baseLines = linesOf(base)
  const changes = findChanges(baseLines, linesOf(one))
  const otherChanges = findChanges(baseLines, linesOf(other))
  if (!changes || !otherChanges) return undefined
  for (const change of otherChanges) {
    const touching = changes.find((known) => touch(known, change))
    if (!touching) changes.push(change)
    else if (JSON.stringify(touching) !== JSON.stringify(change)) return undefined
  }
  const merged = [...baseLines]
  // From the end, so that the positions of earlier changes stay valid.
  for (const { start, end, lines } of changes.sort((a, b) => b.start - a.start || b.end - a.end))
    merged.splice(start, end - start, ...lines)
  return merged.join('\n')
}

/** The first line of a method includes its name, so that the comparison doesn't take it for that of another one. */
const linesOf = (text: string) => text.replace(/\r\n?/g, '\n').split(/(?<!<Method>)\n/)

function touch(one: Change, other: Change): boolean {
  const areMethods = one.methods.length > 0 && other.methods.length > 0
  if (areMethods && !one.methods.some((method) => other.methods.includes(method)))
    return one.start < other.end && other.start < one.end
  return one.start <= other.end && other.start <= one.end
}

function findChanges(base: string[], text: string[]): Change[] | undefined {
  return findChangedLines(base, text)?.map(({ start, end, newStart, newEnd }) => {
    const [removed, lines] = [base.slice(start, end), text.slice(newStart, newEnd)]
    const isWhole = removed.length === 0 || lines.length === 0
    return { start, end, lines, methods: isWhole ? wholeMethods([...removed, ...lines]) : [] }
  })
}

function wholeMethods(lines: string[]): string[] {
  const methods = lines.filter((line) => /^\s*<Method>\n/.test(line))
  return methods[0] === lines[0] && lines.at(-1)?.trim() === '</Method>' ? methods : []
}
