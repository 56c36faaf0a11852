import { join } from 'node:path'
import { fsPathToCanonicalUri } from '@tarn-forge/common/canonical-file-uri'
import { LineStarts } from '@tarn-forge/common/line-starts'
import { findElements } from '@tarn-forge/metadata-index'
import { type MacroDefinitions, macroDefinitions, parseXpp, type XppTree } from '@tarn-forge/xpp-parser'
import type { CodePosition } from './code-position'
import { classAndBases } from './members'
import type { NameDeclaration } from './name-resolution'
import { elementsNamed } from './named-elements'
import { uniqueByName } from './words'
import { readIndexedFile, type WorkspaceIndex } from './workspace'

/**
 * Returns the macros that the code of a class can use: those of its declaration, of the declarations of its base
 * classes, and of the macro libraries that any of them includes.
 */
export function macrosOfClass(
  workspace: WorkspaceIndex | null,
  declaration: XppTree | null,
  code: string,
): MacroDefinitions {
  const macros = new Map(declaration ? macroDefinitions(declaration) : [])
  for (const { declaration: text } of macroSources(workspace, declaration, code)) {
    // If two texts define a macro differently, the one that could hold more counts.
    for (const [name, content] of macroDefinitions(parseXpp(text))) {
      macros.set(name, Math.min(content, macros.get(name) ?? content))
    }
  }
  return macros
}

/** Returns the declaration of the macro or macro library that the code at the position uses. */
export function findMacro(
  name: string,
  code: CodePosition,
  workspace: WorkspaceIndex | null,
): NameDeclaration[] {
  const pattern = new RegExp(`#(?:define|globaldefine|(?:local|global)?macro)\\.(${name})\\b.*`, 'i')
  const { uri, text } = code.document
  const own = macroIn(uri, text, pattern)
  if (own || !workspace) return own ? [own] : []
  const library = elementsNamed(workspace, name, (type) => type === 'AxMacroDictionary')
  if (library.length > 0) return library
  for (const source of macroSources(workspace, (code.header ?? code).tree, text)) {
    if (!pattern.test(source.declaration)) continue
    const file = fsPathToCanonicalUri(join(workspace.root, source.file_path))
    const found = macroIn(file, readIndexedFile(workspace, source.file_path) ?? '', pattern)
    if (found) return [found]
  }
  return []
}

function macroIn(uri: string, text: string, pattern: RegExp): NameDeclaration | null {
  const found = pattern.exec(text)
  if (!found) return null
  const start = found.index + found[0].indexOf('.') + 1
  const lines = new LineStarts(text)
  const range = { start: lines.positionAt(start), end: lines.positionAt(start + found[1]!.length) }
  return { declaration: found[0].trim(), owner: null, type: null, locate: () => ({ uri, range }) }
}

/** Returns the names of the macros that the code at the position can use, and of the libraries that it includes. */
export function macroNames(code: CodePosition, workspace: WorkspaceIndex | null): string[] {
  const { text } = code.document
  const sources = macroSources(workspace, (code.header ?? code).tree, text)
  const definitions = [text, ...sources.map(({ declaration }) => declaration)].flatMap((source) => [
    ...source.matchAll(/#(?:define|globaldefine|(?:local|global)?macro)\s*\.\s*(\w+)/gi),
  ])
  return uniqueByName(
    definitions.map(([, name]) => name!),
    (name) => name,
  )
}

/** Returns the base classes and macro libraries whose macros the code of a class can use. */
export function macroSources(
  workspace: WorkspaceIndex | null,
  declaration: XppTree | null,
  code: string,
): { file_path: string; declaration: string }[] {
  if (!workspace || !code.includes('#')) return []
  const [ownClass] = declaration?.root.descendants('class_declaration') ?? []
  const bases = [...classAndBases(workspace, ownClass?.field('superclass')?.text ?? null)]
  const sources = bases.flatMap((name) =>
    findElements(workspace.index, name).flatMap(({ type, file_path, declaration }) =>
      type === 'AxClass' && declaration?.includes('#') ? { file_path, declaration } : [],
    ),
  )
  const names = new Set<string>()
  // A library can include others.
  for (let texts = [code, ...sources.map((source) => source.declaration)]; texts.length > 0; ) {
    const added = [...new Set(texts.flatMap(macroNamesIn))].filter((name) => !names.has(name))
    for (const name of added) names.add(name)
    const libraries = librariesNamed(workspace, added)
    sources.push(...libraries)
    texts = libraries.map((library) => library.declaration)
  }
  return sources
}

/** A text with more different macros is generated data. */
const MAX_MACRO_NAMES = 10_000

/** Returns the names of the macros and libraries that a text uses, in lower case. */
function macroNamesIn(text: string): string[] {
  const uses = new Set(text.match(/#(?:macrolib\s*\.\s*)?\w+/gi))
  return [...uses].slice(0, MAX_MACRO_NAMES).map((use) => /\w+$/.exec(use)![0].toLowerCase())
}

function librariesNamed({ index }: WorkspaceIndex, names: string[]) {
  return index.db
    .prepare<[string], { file_path: string; declaration: string }>(
      `SELECT file_path, declaration FROM json_each(?) AS wanted CROSS JOIN elements ON name = wanted.value
       WHERE elements.type = 'AxMacroDictionary' AND declaration LIKE '%#%'`,
    )
    .all(JSON.stringify(names))
}
