import { isClassDeclaration } from '@tarn-forge/common/ax-class-xml'
import { sameName } from '@tarn-forge/common/model-rules'
import { parseXpp, type XppNode } from '@tarn-forge/xpp-parser'

/** A method with its comments, as offsets in the code. */
export interface FoundMethod {
  name: string
  from: number
  to: number
}

/** Returns the methods in and below the class that are free of syntax errors, in source order. */
export function findMethods(code: string): FoundMethod[] {
  const tree = parseXpp(code)
  const [type] = tree.root.childrenOfType('class_declaration', 'interface_declaration')
  const body = type?.child('class_body')
  if (!body) return []
  const comments = new Map<XppNode, XppNode[]>()
  for (const parent of [body, tree.root]) {
    const beside = parent.childrenOfType('comment')
    for (const method of parent.childrenOfType('method_declaration')) comments.set(method, beside)
  }
  const methods = [...comments.keys()].sort((a, b) => startOf(a) - startOf(b))
  const damaged = new Set<XppNode>()
  for (const error of tree.errors()) {
    const next = countBefore(methods, error.startOffset + 1, startOf)
    // A missing token can be where one method ends and the next one begins.
    const around = methods
      .slice(Math.max(0, next - 2), next)
      .filter(({ endOffset }) => error.endOffset <= endOffset)
    // With an error elsewhere, it isn't certain where the methods begin and end.
    if (around.length === 0) return []
    for (const method of around) damaged.add(method)
  }
  return methods.flatMap((method) => {
    const name = method.field('name')
    if (!name || name.isMissing || damaged.has(method)) return []
    // "super();" is a call, and in "public void ()" the name is still missing.
    if (!method.child('type') && !sameName(name.text, 'new')) return []
    return { name: name.text, ...withComments(code, comments.get(method)!, method) }
  })
}

/** Returns the methods of a `<Source>`, which has no class around them. */
export function findMethodsWithoutClass(code: string): FoundMethod[] {
  return findMethods(withClass(code)).map(({ name, from, to }) => ({
    name,
    from: from - SHELL.length,
    to: to - SHELL.length,
  }))
}

/**
 * Returns the name that a `<Source>` gives its method: `name` if it has one of that name, a syntax error or no method, or
 * else that of the first.
 */
export function declaredName(code: string, name: string): string {
  if (isClassDeclaration(code)) return name
  const found = parseXpp(withClass(code)).errorCount === 0 ? findMethodsWithoutClass(code) : []
  return (found.find((method) => sameName(method.name, name)) ?? found[0])?.name ?? name
}

const withClass = (code: string) => `${SHELL}${code}\n}`
const SHELL = 'class X {\n'

/**
 * The comments directly above the method belong to it, and one behind it on its last line. `comments` are those beside
 * the method, in source order.
 */
function withComments(code: string, comments: XppNode[], method: XppNode): { from: number; to: number } {
  let from = method.startOffset
  let to = method.endOffset
  for (let at = countBefore(comments, from, startOf) - 1; at >= 0; at--) {
    const { startOffset, endOffset } = comments[at]!
    const isOwnLine = indentAt(code, startOffset) !== undefined
    if (!isOwnLine || !/^[ \t]*(?:\r?\n[ \t]*)?$/.test(code.slice(endOffset, from))) break
    from = startOffset
  }
  for (let at = countBefore(comments, to, startOf); at < comments.length; at++) {
    const { startOffset, endOffset } = comments[at]!
    if (!/^[ \t]*$/.test(code.slice(to, startOffset))) break
    to = endOffset
  }
  return { from, to }
}

/** Returns how many of the items, which are in source order, start before the offset. */
export function countBefore<T>(items: readonly T[], offset: number, startOf: (item: T) => number): number {
  let low = 0
  for (let high = items.length; low < high; ) {
    const middle = (low + high) >> 1
    if (startOf(items[middle]!) < offset) low = middle + 1
    else high = middle
  }
  return low
}

const startOf = ({ startOffset }: XppNode) => startOffset

/** Returns the white space before the offset if nothing else precedes it in its line. */
export function indentAt(code: string, offset: number): string | undefined {
  let start = offset
  while (start > 0 && ' \t'.includes(code[start - 1]!)) start--
  return start === 0 || code[start - 1] === '\n' ? code.slice(start, offset) : undefined
}
