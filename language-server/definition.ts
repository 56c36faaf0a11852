import { findElements } from '@tarn-forge/metadata-index'
import type { Location } from 'vscode-languageserver/node'
import { locateName, type NamedRow, type WorkspaceIndex } from './workspace'

/** Deeper than any real hierarchy of classes. */
const MAX_EXTENDS_HOPS = 8
const MEMBERS = ['methods', "(SELECT * FROM subelements WHERE type LIKE '%field%')", 'enum_values']

/**
 * Returns the definitions of a name: elements, otherwise methods, otherwise enum values. If the name is accessed on
 * the type `owner`, the member of that type comes first.
 */
export function findDefinition(workspace: WorkspaceIndex, word: string, owner: string | null): Location[] {
  const ownMembers = owner === null ? [] : locateAll(workspace, membersNamed(workspace, word, owner))
  let locations = locateAll(workspace, findElements(workspace.index, word))
  if (locations.length === 0) locations = locateAll(workspace, methodsNamed(workspace, word))
  if (locations.length === 0) locations = locateAll(workspace, enumValuesNamed(workspace, word))
  return [
    ...ownMembers,
    ...locations.filter((location) => !ownMembers.some((other) => isSameLine(location, other))),
  ]
}

/** Yields the class name, then the names of its base classes as far as they are indexed. */
export function* classAndBases(workspace: WorkspaceIndex | null, className: string | null) {
  const baseOf = workspace?.index.db.prepare<[string], { base_class: string }>(
    "SELECT base_class FROM elements WHERE name = ? AND type = 'AxClass' AND base_class IS NOT NULL",
  )
  const seen = new Set<string>()
  let name = className
  while (name !== null && seen.size < MAX_EXTENDS_HOPS && !seen.has(name.toLowerCase())) {
    yield name
    seen.add(name.toLowerCase())
    name = baseOf?.get(name)?.base_class ?? null
  }
}

/** Returns the members with this name in the type, or else in its nearest base class that has any. */
function membersNamed(workspace: WorkspaceIndex, word: string, owner: string): NamedRow[] {
  const statements = MEMBERS.map((members) =>
    workspace.index.db.prepare<[string, string], NamedRow>(
      `SELECT m.name, m.name_line, m.name_column, file_path
       FROM elements e JOIN ${members} m ON element_id = e.id
       WHERE e.name = ? AND m.name = ? AND e.type IN ('AxClass', 'AxTable', 'AxMap', 'AxView', 'AxDataEntityView', 'AxEnum')`,
    ),
  )
  for (const name of classAndBases(workspace, owner)) {
    const rows = statements.flatMap((statement) => statement.all(name, word))
    if (rows.length > 0) return rows
  }
  return []
}

function methodsNamed({ index }: WorkspaceIndex, word: string): NamedRow[] {
  return index.db
    .prepare<[string], NamedRow>(
      `SELECT m.name, m.name_line, m.name_column, file_path
       FROM methods m JOIN elements e ON e.id = element_id WHERE m.name = ?`,
    )
    .all(word)
}

function enumValuesNamed({ index }: WorkspaceIndex, word: string): NamedRow[] {
  return index.db
    .prepare<[string], NamedRow>(
      `SELECT v.name, v.name_line, v.name_column, file_path
       FROM enum_values v JOIN elements e ON e.id = element_id WHERE v.name = ? ORDER BY e.name`,
    )
    .all(word)
}

function locateAll(workspace: WorkspaceIndex, rows: NamedRow[]): Location[] {
  return rows.flatMap((row) => locateName(workspace, row) ?? [])
}

function isSameLine(a: Location, b: Location): boolean {
  return a.range.start.line === b.range.start.line && a.uri === b.uri
}
