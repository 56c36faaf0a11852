import { findElements } from '@tarn-forge/metadata-index'
import { type MacroDefinitions, macroDefinitions, parseXpp, type XppTree } from '@tarn-forge/xpp-parser'
import type { CodePosition } from './code-position'
import { classAndBases } from './members'
import { uniqueByName } from './words'
import type { WorkspaceIndex } from './workspace'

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
  const elementsNamed = (name: string, wanted: string) =>
    findElements(workspace.index, name).flatMap(({ type, file_path, declaration }) =>
      type === wanted && declaration?.includes('#') ? { file_path, declaration } : [],
    )
  const [ownClass] = declaration?.root.descendants('class_declaration') ?? []
  const bases = [...classAndBases(workspace, ownClass?.field('superclass')?.text ?? null)]
  const sources = bases.flatMap((name) => elementsNamed(name, 'AxClass'))
  const namesIn = (text: string) =>
    [...text.matchAll(/#(?:macrolib\s*\.\s*)?(\w+)/gi)].map(([, name]) => name!.toLowerCase())
  const names = new Set([code, ...sources.map((source) => source.declaration)].flatMap(namesIn))
  for (const name of names) {
    for (const library of elementsNamed(name, 'AxMacroDictionary')) {
      sources.push(library)
      // A library can include others. Names that are added to the set are visited by this loop too.
      for (const included of namesIn(library.declaration)) names.add(included)
    }
  }
  return sources
}
