import { LineStarts } from '@tarn-forge/common/line-starts'
import { findStrayText } from '@tarn-forge/common/stray-text'
import { readMethodHeader } from '@tarn-forge/metadata-index/xpp-header'
import { MAX_DIAGNOSTICS } from './analyze'
import type { BestPracticeFinding } from './best-practices'

const STRAY_MESSAGES = {
  text: 'This text is outside of the code and the properties; other tools ignore or delete it',
  comment: 'The platform ignores what an XML comment contains, and its tools delete the comment',
}
/** Code can have it in a string, and after the indexes in a comparison. */
const CODE_END_MESSAGE = '"]]>" ends the code here; write it as "]] >", or in a string as "]]]]><![CDATA[>"'

/** Finds what is wrong in the XML of an element, apart from its code. Other documents have no findings. */
export function markupFindings(xml: string): BestPracticeFinding[] {
  const lines = new LineStarts(xml)
  const finding = (code: string, message: string, start: number, end: number): BestPracticeFinding => ({
    code,
    message,
    severity: 'warning',
    start: lines.positionAt(start),
    end: lines.positionAt(end),
  })
  const stray = findStrayText(xml).map(({ kind, start, end }) => {
    // Only the first line is marked, because the rest can be a whole method.
    const [line = ''] = /.*/.exec(xml.slice(start, end))!
    if (kind === 'text' && xml.startsWith(']]>', start - ']]>'.length))
      return finding('code-end', CODE_END_MESSAGE, start, start + line.length)
    return finding(`stray-${kind}`, STRAY_MESSAGES[kind], start, start + line.length)
  })
  const taken = methodLists(xml)
    .flatMap(findTakenNames)
    .map(({ name, declaredName, start }) => {
      const knownAs = name === declaredName ? '' : `, so this one is still known as '${name}'`
      const message = `Another method has the name '${declaredName}'${knownAs}`
      return finding('method-name-taken', message, start, start + name.length)
    })
  return [...stray, ...taken].slice(0, MAX_DIAGNOSTICS)
}

interface ListedMethod {
  /** The content of its `<Name>`. */
  name: string
  /** Where that begins. */
  start: number
  /** The name in its code. Undefined if that is not a method. */
  declaredName: string | undefined
}

/** Returns the methods whose code declares the name of another one. Of two with the same `<Name>`, that is the second. */
function findTakenNames(methods: ListedMethod[]): ListedMethod[] {
  const owners = new Map(methods.toReversed().map((method) => [method.name.toLowerCase(), method]))
  return methods.filter((method) => {
    const owner = owners.get(method.declaredName?.toLowerCase() ?? '')
    return owner !== undefined && owner !== method
  })
}

/** The start of a list, or that of a method up to its code. */
const LIST_OR_METHOD = /<Methods[\s>]|(<Method>\s*<Name>)([^<]*)<\/Name>\s*<Source>\s*<!\[CDATA\[/g

/** Returns the methods of each list. A form has some for its data sources and controls, too. */
function methodLists(xml: string): ListedMethod[][] {
  const lists: ListedMethod[][] = [[]]
  const pattern = new RegExp(LIST_OR_METHOD)
  for (let match = pattern.exec(xml); match; match = pattern.exec(xml)) {
    const [, opening, name] = match
    if (opening === undefined || name === undefined) {
      lists.push([])
      continue
    }
    const codeStart = pattern.lastIndex
    const codeEnd = xml.indexOf(']]>', codeStart)
    if (codeEnd === -1) break
    const { signature } = readMethodHeader(xml.slice(codeStart, codeEnd))
    const declaredName = signature?.match(/(\w+)\s*\(/)?.[1]
    lists.at(-1)!.push({ name, start: match.index + opening.length, declaredName })
    pattern.lastIndex = codeEnd
  }
  return lists
}
