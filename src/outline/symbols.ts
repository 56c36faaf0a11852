import { isRecord } from '@tarn-forge/common/type-guards'

/** A symbol of a document; its lines and characters count from 0. */
export interface DocumentSymbol {
  /** Empty when the server gave none. */
  name: string
  /** The protocol's number; 0 when the server gave none. */
  kind: number
  line: number
  character: number
  endLine: number
  children: DocumentSymbol[]
}

/** Parses a hierarchical or flat `documentSymbol` reply. Symbols without a range are skipped. */
export function readSymbols(reply: unknown): DocumentSymbol[] {
  if (!Array.isArray(reply)) return []
  return reply.filter(isRecord).flatMap(({ name, kind, range, location, children }) => {
    const position = parseRange(range) ?? parseRange(isRecord(location) ? location.range : null)
    if (!position) return []
    return {
      name: typeof name === 'string' ? name : '',
      kind: typeof kind === 'number' ? kind : 0,
      ...position,
      children: readSymbols(children),
    }
  })
}

/** Returns the symbols in pre-order, each with its depth. */
export function flattenSymbols(
  symbols: DocumentSymbol[],
  depth = 0,
): { symbol: DocumentSymbol; depth: number }[] {
  return symbols.flatMap((symbol) => [{ symbol, depth }, ...flattenSymbols(symbol.children, depth + 1)])
}

/** Returns the shortest symbol that contains the line; on a tie, the one that starts last. */
export function innermostSymbolAtLine(symbols: DocumentSymbol[], line: number): DocumentSymbol | undefined {
  const length = (symbol: DocumentSymbol) => symbol.endLine - symbol.line
  return flattenSymbols(symbols)
    .map(({ symbol }) => symbol)
    .filter((symbol) => symbol.name && symbol.line <= line && line <= symbol.endLine)
    .sort((a, b) => length(a) - length(b) || b.line - a.line)[0]
}

function parseRange(range: unknown): Pick<DocumentSymbol, 'line' | 'character' | 'endLine'> | null {
  if (!isRecord(range) || !isRecord(range.start) || !isRecord(range.end)) return null
  const { line, character } = range.start
  const endLine = range.end.line
  if (typeof line !== 'number' || typeof endLine !== 'number') return null
  return { line, character: typeof character === 'number' ? character : 0, endLine }
}
