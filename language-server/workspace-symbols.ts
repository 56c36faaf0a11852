/*
 * Answers a symbol search from the metadata index. Four queries run in order of rank, as
 * generators that the caller reads until it has enough symbols, so a later query doesn't start
 * once earlier ones fill the list. Rows whose location can't be determined are skipped and don't
 * count towards the limit.
 */
import { COPIES_LAST } from '@tarn-forge/metadata-index'
import { partNameContains } from '@tarn-forge/metadata-index/search-names'
import { beginsWith, type Condition, containsAny } from '@tarn-forge/metadata-index/sql'
import { type SymbolInformation, SymbolKind } from 'vscode-languageserver/node'
import { locateName, locationOf, type NamedRow, openTextOf, type WorkspaceIndex } from './workspace'

/**
 * Limits the whole answer, and also the rows read by the element query and for each method name.
 */
const MAX_WORKSPACE_SYMBOLS = 50

const WORKSPACE_SYMBOL_KIND: Record<string, SymbolKind> = {
  AxClass: SymbolKind.Class,
  AxClassExtension: SymbolKind.Class,
  AxInterface: SymbolKind.Interface,
  AxTable: SymbolKind.Struct,
  AxMap: SymbolKind.Struct,
  AxView: SymbolKind.Struct,
  AxQuery: SymbolKind.Struct,
  AxEnum: SymbolKind.Enum,
  AxEdt: SymbolKind.TypeParameter,
}

/** Returns matching elements and methods: prefix matches before substring matches, elements before methods. */
export function workspaceSymbols(workspace: WorkspaceIndex, query: string): SymbolInformation[] {
  const text = query.trim()
  if (text === '') return []
  const symbols: SymbolInformation[] = []
  // Leaving the loop closes the generators, including a names query that is still being read.
  for (const symbol of inRankOrder(workspace, text)) {
    symbols.push(symbol)
    if (symbols.length === MAX_WORKSPACE_SYMBOLS) break
  }
  return symbols
}

function* inRankOrder(workspace: WorkspaceIndex, text: string) {
  const begins = beginsWith('name', text)
  // Removes what the prefix queries already yielded, so no symbol is listed twice. The values must
  // be appended in the order of their placeholders in the SQL.
  const excludingPrefixMatches = ({ sql, values }: Condition): Condition => ({
    sql: `${sql} AND NOT (${begins.sql})`,
    values: [...values, ...begins.values],
  })
  yield* elements(workspace, begins)
  yield* methods(workspace, begins)
  yield* elements(workspace, excludingPrefixMatches(containsAny('name', [text])))
  yield* methods(workspace, excludingPrefixMatches(partNameContains(workspace.index.db, text)))
}

function* elements(workspace: WorkspaceIndex, { sql, values }: Condition): Generator<SymbolInformation> {
  // The inner query applies the limit. The outer one has to sort again, because IN doesn't keep
  // the order of the ids.
  const rows = workspace.index.db
    .prepare<(string | number)[], NamedRow & { type: string }>(
      `SELECT name, type, file_path, name_line, name_column FROM elements WHERE id IN (
         SELECT id FROM elements WHERE ${sql} ORDER BY length(name), name LIMIT ${MAX_WORKSPACE_SYMBOLS}
       ) ORDER BY length(name), name, ${COPIES_LAST}`,
    )
    .all(...values)
  for (const row of rows) {
    const location = locateName(workspace, row)
    // Element types without an entry in the table are shown as files.
    const kind = WORKSPACE_SYMBOL_KIND[row.type] ?? SymbolKind.File
    if (location) yield { name: row.name, kind, location, containerName: row.type }
  }
}

function* methods(workspace: WorkspaceIndex, { sql, values }: Condition): Generator<SymbolInformation> {
  const { db } = workspace.index
  // Runs once per name, so methods come out grouped by name, with shorter names first.
  const named = db.prepare<[string], NamedRow & { line: number | null; element: string }>(
    `SELECT m.name, m.line, m.name_line, m.name_column, e.name AS element, file_path
     FROM methods m JOIN elements e ON e.id = element_id WHERE m.name = ? LIMIT ${MAX_WORKSPACE_SYMBOLS}`,
  )
  // The `names` table has each distinct member name once, which avoids scanning every method with a common name.
  const names = db
    .prepare<(string | number)[], { name: string }>(
      `SELECT name FROM names WHERE ${sql} ORDER BY length(name), name`,
    )
    .iterate(...values)
  for (const { name } of names) {
    for (const row of named.all(name)) {
      // The indexed line is used only while the file isn't open, since an open text may have moved
      // the method. Indexed lines start at 1 and protocol lines at 0, so 12 becomes 11.
      const location =
        row.line === null || openTextOf(workspace, row.file_path) !== undefined
          ? locateName(workspace, row)
          : locationOf(workspace, row.file_path, { line: row.line - 1, character: 0 }, row.name.length)
      if (location) {
        yield { name: row.name, kind: SymbolKind.Method, location, containerName: row.element }
      }
    }
  }
}
