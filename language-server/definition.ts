import { findElements } from '@tarn-forge/metadata-index'
import type { Location } from 'vscode-languageserver/node'
import { type NamedRow, placeName, type WorkspaceIndex } from './workspace'

/** Deeper than any real hierarchy of classes. */
const MAX_EXTENDS_HOPS = 8
const MEMBERS = ['methods', "(SELECT * FROM subelements WHERE type LIKE '%field%')", 'enum_values']

/**
 * Where a name is defined: the elements of that name, else the methods, else the enum values. With the type that
 * the name is used on, the member that is meant comes first.
 */
export function findDefinition(workspace: WorkspaceIndex, word: string, owner: string | null): Location[] {
  const meant = owner === null ? [] : placeAll(workspace, membersNamed(workspace, word, owner))
  let places = placeAll(workspace, findElements(workspace.index, word))
  if (places.length === 0) places = placeAll(workspace, methodsNamed(workspace, word))
  if (places.length === 0) places = placeAll(workspace, enumValuesNamed(workspace, word))
  return [...meant, ...places.filter((place) => !meant.some((other) => isSame(place, other)))]
}

/** A class's name, then that of its base class, and so on as far as the index knows them. */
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

/** The members of this name that the type has, or else the nearest of its base classes. */
function membersNamed(workspace: WorkspaceIndex, word: string, owner: string): NamedRow[] {
  const statements = MEMBERS.map((members) =>
    workspace.index.db.prepare<[string, string], NamedRow>(
      `SELECT m.name, m.name_line, m.name_column, file_path
       FROM elements e JOIN ${members} m ON element_id = e.id
       WHERE e.name = ? AND m.name = ? AND e.type IN ('AxClass', 'AxTable', 'AxMap', 'AxView', 'AxEnum')`,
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

function placeAll(workspace: WorkspaceIndex, rows: NamedRow[]): Location[] {
  return rows.flatMap((row) => placeName(workspace, row) ?? [])
}

function isSame(a: Location, b: Location): boolean {
  return a.range.start.line === b.range.start.line && a.uri === b.uri
}
