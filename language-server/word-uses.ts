import { parseXpp, type XppNode, type XppTree } from '@tarn-forge/xpp-parser'
import { escapedRegion } from './cdata'
import { type CodePosition, codeInRegion, codePositionsIn } from './code-position'
import { wordOffsets } from './words'

/** A whole word in an element file. */
export type WordUse = WordInMarkup | WordInCode | WordInComment

/** A word in the value of a property. */
interface WordInMarkup {
  place: 'markup'
  offset: number
  /** The name of the property. */
  tag: string
}

export interface WordInCode {
  place: 'code' | 'string'
  offset: number
  /** The word itself, or the string that contains it. */
  token: XppNode
  /** Where the variables are declared that code at the word can use. In the text of a macro, that is around it. */
  scope: CodePosition
}

interface WordInComment {
  place: 'comment'
  offset: number
}

type Document = CodePosition['document']

const parser = { parse: parseXpp }

/**
 * Returns the whole words in an element file that equal this one in any letter case, in order. `isWanted` can exclude
 * some by the text around them, which is much faster than parsing their code.
 */
export function wordUsesIn(
  document: Document,
  word: string,
  isWanted: (offset: number) => boolean = () => true,
): WordUse[] {
  const outside = new Set([...wordOffsets(document.text, word)].filter(isWanted))
  if (outside.size === 0) return []
  const uses: WordUse[] = []
  for (const [code, inside] of codePositionsIn(parser, document, outside)) {
    for (const offset of inside) {
      outside.delete(offset + code.shift)
      uses.push(...usesInCode(code, offset))
    }
  }
  if (outside.size === 0) return uses
  uses.push(...usesInMarkup(document, outside))
  return uses.sort((a, b) => a.offset - b.offset)
}

/** Yields the word at an offset in the text of the tree. */
function* usesInCode(code: CodePosition, at: number, scope = { ...code, offset: at }): Generator<WordUse> {
  const offset = at + code.shift
  const node = code.tree.nodeAtOffset(at)
  if (node.is('macro_directive')) {
    yield* usesInMacro(code, node, at, scope)
    return
  }
  // A string without its end consists of its text and a missing quotation mark.
  const string = node.is('string_text') ? node.parent : node.type === 'string_literal' ? node : null
  if (string) yield { place: 'string', offset, token: string, scope }
  else if (code.tree.isToken(node.index)) yield { place: 'code', offset, token: node, scope }
  else yield { place: 'comment', offset }
}

/** The parsed texts of macros, by the tree around them and their offsets. */
const macroTrees = new WeakMap<XppTree, Map<number, XppTree>>()

const MACRO_START = /^#(\w+)(?:\s*\.\s*\w*)?/

/** The text of a macro is code, although the tree has no tokens for it. The same goes for code under a condition. */
function* usesInMacro(
  code: CodePosition,
  { text, startOffset }: XppNode,
  at: number,
  scope: CodePosition,
): Generator<WordUse> {
  const [start, directive] = MACRO_START.exec(text) ?? []
  const textStart = startOffset + (start?.length ?? 0)
  if (!start || at < textStart) return
  if (/region$/i.test(directive!) || /^#if\s*\.\s*never$/i.test(start)) {
    yield { place: 'comment', offset: at + code.shift }
    return
  }
  let trees = macroTrees.get(code.tree)
  if (!trees) macroTrees.set(code.tree, (trees = new Map()))
  let tree = trees.get(textStart)
  if (!tree) trees.set(textStart, (tree = parseXpp(text.slice(start.length))))
  yield* usesInCode({ ...code, tree, shift: code.shift + textStart }, at - textStart, scope)
}

function* usesInMarkup(document: Document, offsets: Iterable<number>): Generator<WordUse> {
  const tagBefore = createTagFinder(document.text)
  let escaped: { start: number; code: CodePosition } | undefined
  for (const offset of offsets) {
    const tag = tagBefore(offset)
    if (!tag) continue
    // Some files store their code escaped instead of in CDATA sections.
    if (tag.name === 'Source' || tag.name === 'Declaration') {
      if (escaped?.start !== tag.end) {
        escaped = {
          start: tag.end,
          code: codeInRegion(parser, document, escapedRegion(document.text, tag.end)),
        }
      }
      yield* usesInCode(escaped.code, offset - escaped.code.shift)
    } else yield { place: 'markup', offset, tag: tag.name }
  }
}

/**
 * Returns a function that finds the tag before an offset. It returns null inside tags, after end tags and in CDATA
 * sections. The offsets must increase. No text is read twice, because a property can be megabytes long.
 */
function createTagFinder(text: string): (offset: number) => { name: string; end: number } | null {
  let readTo = 0
  let start = -1
  let isInSection = false
  let tag: { name: string; end: number } | null = null
  return (offset) => {
    const read = text.slice(readTo, offset)
    const sectionStart = read.lastIndexOf('<![CDATA[')
    const sectionEnd = read.lastIndexOf(']]>')
    if (sectionStart !== sectionEnd) isInSection = sectionStart > sectionEnd
    const last = read.lastIndexOf('<')
    if (last !== -1) {
      start = readTo + last
      tag = null
    }
    const close = tag || start === -1 ? -1 : read.indexOf('>', Math.max(0, last))
    if (close !== -1) {
      const end = readTo + close + 1
      tag = { name: /[^\s>/]*/.exec(text.slice(start + 1, end))![0], end }
    }
    readTo = offset
    return tag?.name && !isInSection ? tag : null
  }
}
