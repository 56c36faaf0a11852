import { isRecord } from '@tarn-forge/common/is-record'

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

/** Both forms of the protocol: a tree with ranges, or a flat list with locations. What has no place is left out. */
export function readSymbols(answer: unknown): DocumentSymbol[] {
  if (!Array.isArray(answer)) return []
  return answer.filter(isRecord).flatMap(({ name, kind, range, location, children }) => {
    const place = placeOf(range) ?? placeOf(isRecord(location) ? location.range : null)
    if (!place) return []
    return {
      name: typeof name === 'string' ? name : '',
      kind: typeof kind === 'number' ? kind : 0,
      ...place,
      children: readSymbols(children),
    }
  })
}

/** Every symbol before its children, each with its depth. */
export function flattenSymbols(
  symbols: DocumentSymbol[],
  depth = 0,
): { symbol: DocumentSymbol; depth: number }[] {
  return symbols.flatMap((symbol) => [{ symbol, depth }, ...flattenSymbols(symbol.children, depth + 1)])
}

/** Of the symbols around the line the shortest one, of equally short ones the one that starts last. */
export function innermostSymbolAtLine(symbols: DocumentSymbol[], line: number): DocumentSymbol | undefined {
  const length = (symbol: DocumentSymbol) => symbol.endLine - symbol.line
  return flattenSymbols(symbols)
    .map(({ symbol }) => symbol)
    .filter((symbol) => symbol.name && symbol.line <= line && line <= symbol.endLine)
    .sort((a, b) => length(a) - length(b) || b.line - a.line)[0]
}

function placeOf(range: unknown): Pick<DocumentSymbol, 'line' | 'character' | 'endLine'> | null {
  if (!isRecord(range) || !isRecord(range.start) || !isRecord(range.end)) return null
  const { line, character } = range.start
  const endLine = range.end.line
  if (typeof line !== 'number' || typeof endLine !== 'number') return null
  return { line, character: typeof character === 'number' ? character : 0, endLine }
}
