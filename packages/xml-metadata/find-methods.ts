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
  const inClass = body.childrenOfType('method_declaration')
  const methods = [...inClass, ...tree.root.childrenOfType('method_declaration')]
  const isWithin = (node: XppNode, method: XppNode) =>
    method.startOffset <= node.startOffset && node.endOffset <= method.endOffset
  const errors = [...tree.errors()]
  // With an error elsewhere, it isn't certain where the methods begin and end.
  if (errors.some((error) => !methods.some((method) => isWithin(error, method)))) return []
  return methods.flatMap((method) => {
    const name = method.field('name')
    if (!name || name.isMissing || errors.some((error) => isWithin(error, method))) return []
    // "super();" is a call, and in "public void ()" the name is still missing.
    if (!method.child('type') && !sameName(name.text, 'new')) return []
    return { name: name.text, ...withComments(code, inClass.includes(method) ? body : tree.root, method) }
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

/** The comments directly above the method belong to it, and one behind it on its last line. */
function withComments(code: string, parent: XppNode, method: XppNode): { from: number; to: number } {
  let from = method.startOffset
  let to = method.endOffset
  const comments = parent.childrenOfType('comment')
  for (const { startOffset, endOffset } of comments.toReversed()) {
    if (endOffset > from) continue
    const isOwnLine = /(?:^|\n)[ \t]*$/.test(code.slice(0, startOffset))
    if (!isOwnLine || !/^[ \t]*\r?\n?[ \t]*$/.test(code.slice(endOffset, from))) break
    from = startOffset
  }
  for (const { startOffset, endOffset } of comments)
    if (startOffset >= to && /^[ \t]*$/.test(code.slice(to, startOffset))) to = endOffset
  return { from, to }
}
