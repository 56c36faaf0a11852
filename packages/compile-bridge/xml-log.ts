import { isNode, readElement, textOf } from '@tarn-forge/xml-metadata/object-tree'
import { scanXml, XmlError } from '@tarn-forge/xml-metadata/scan-xml'
import { type LogItem, toDiagnostic } from './log-item'
import type { ToolDiagnostic } from './types'

export interface XmlLog {
  /** In a damaged log, the items that could be read. */
  diagnostics: ToolDiagnostic[]
  state: 'complete' | 'damaged' | 'empty'
}

/** Far above any real item. Parsing a damaged one of megabytes would block the thread. */
const MAX_ITEM_LENGTH = 100_000
const ITEM_START = /<Diagnostic[\s>]/
const ITEM_END = '</Diagnostic>'
const LOG_END = /(<\/Diagnostics>|<Diagnostics\b[^<>]*\/>)\s*$/

/** Parses the XML log of a tool item by item, so that a log of many megabytes never blocks the thread. */
export async function parseXmlLog(chunks: AsyncIterable<string> | Iterable<string>): Promise<XmlLog> {
  const diagnostics: ToolDiagnostic[] = []
  let hasItems = false
  let hasDamagedItem = false
  let rest = ''
  for await (const chunk of chunks) {
    const parts = (rest + chunk).split(ITEM_END)
    rest = parts.pop() ?? ''
    for (const part of parts) {
      const item = parseItem(part)
      const diagnostic = item && toDiagnostic(item)
      if (diagnostic) diagnostics.push(diagnostic)
      hasItems = true
      hasDamagedItem ||= !item
    }
  }
  if (!hasItems && rest.trim() === '') return { diagnostics, state: 'empty' }
  const isComplete = !hasDamagedItem && LOG_END.test(rest) && !ITEM_START.test(rest)
  return { diagnostics, state: isComplete ? 'complete' : 'damaged' }
}

/** `part` is the text between two close tags. Returns undefined if it doesn't hold a well-formed item. */
function parseItem(part: string): LogItem | undefined {
  const start = part.search(ITEM_START)
  if (start < 0 || part.length - start > MAX_ITEM_LENGTH) return undefined
  const xml = part.slice(start) + ITEM_END
  try {
    const node = readElement(xml, scanXml(xml))
    if (!isNode(node)) return undefined
    return {
      type: textOf(node.DiagnosticType),
      severity: textOf(node.Severity),
      elementType: textOf(node.ElementType),
      path: textOf(node.Path),
      moniker: textOf(node.Moniker),
      line: textOf(node.Line),
      column: textOf(node.Column),
      message: textOf(node.Message),
    }
  } catch (error) {
    if (error instanceof XmlError) return undefined
    throw error
  }
}
