import { LineStarts } from '@tarn-forge/common/line-starts'
import { findElements } from '@tarn-forge/metadata-index'
import {
  definedMacro,
  type MacroDefinitions,
  macroDefinitions,
  parseXpp,
  type XppNode,
  type XppTree,
} from '@tarn-forge/xpp-parser'
import type { Location } from 'vscode-languageserver/node'
import { firstRegion } from './cdata'
import { type CodePosition, type CodeText, enclosingMethod, locationInDocument } from './code-position'
import { elementDeclarations } from './element-declarations'
import { classAndBases, isSameName } from './members'
import type { NameDeclaration } from './name-resolution'
import { uniqueByName } from './words'
import { locationOf, readIndexedFile, type WorkspaceIndex } from './workspace'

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

interface MacroDefinition {
  name: string
  /** The first line of the directive. */
  declaration: string
  locate: NameDeclaration['locate']
}

/** Returns the declaration of the macro or macro library that the code at the position uses. */
export function findMacro(
  name: string,
  code: CodePosition,
  workspace: WorkspaceIndex | null,
): NameDeclaration[] {
  const isWanted = (macro: MacroDefinition) => isSameName(macro.name, name)
  const own = ownMacros(code).find(isWanted)
  if (own) return [{ ...own, owner: null, type: null }]
  const library = elementDeclarations(workspace, name, (type) => type === 'AxMacroDictionary')
  if (library.length > 0) return library
  for (const macro of includedMacros(code, workspace)) {
    if (isWanted(macro)) return [{ ...macro, owner: null, type: null }]
  }
  return []
}

/** Returns the names of the macros that the code at the position can use, and of the libraries that it includes. */
export function macroNames(code: CodePosition, workspace: WorkspaceIndex | null): string[] {
  const names = [...ownMacros(code), ...includedMacros(code, workspace)].map(({ name }) => name)
  return uniqueByName(names, (name) => name)
}

/** Returns the macros of the method, the last one before the position first, and then those of its class. */
function ownMacros(code: CodePosition): MacroDefinition[] {
  const { tree, offset, header } = code
  // In an element file, a method's code is a text of its own, whose macros can precede the method's header.
  const method = header ? tree.root : enclosingMethod(tree, offset)
  const inMethod = [...directivesIn(tree)].filter(
    (node) => method && method.startOffset <= node.startOffset && node.endOffset <= method.endOffset,
  )
  const [before, after] = [true, false].map((isBefore) =>
    inMethod.filter(({ startOffset }) => startOffset < offset === isBefore),
  )
  const inClass = [...directivesIn((header ?? code).tree)].filter(
    (node) => !node.closest('method_declaration'),
  )
  const define = (nodes: XppNode[], text: CodeText) =>
    nodes.flatMap((node) => definitionAt(node, (name) => locationInDocument(code, text, name)))
  return [...define([...before!.reverse(), ...after!], code), ...define(inClass, header ?? code)]
}

/** Yields the macros of the base classes and of the libraries. */
function* includedMacros(
  code: CodePosition,
  workspace: WorkspaceIndex | null,
): Generator<MacroDefinition, void, void> {
  if (!workspace) return
  for (const { file_path } of macroSources(workspace, (code.header ?? code).tree, code.document.text)) {
    const text = readIndexedFile(workspace, file_path) ?? ''
    const region = firstRegion(text)
    if (!region) continue
    for (const node of directivesIn(parseXpp(region.text))) {
      yield* definitionAt(node, ({ startOffset, endOffset }) => {
        const start = new LineStarts(text).positionAt(region.start + startOffset)
        return locationOf(workspace, file_path, start, endOffset - startOffset)
      })
    }
  }
}

function directivesIn(tree: XppTree): Iterable<XppNode> {
  return tree.root.descendants('macro_directive')
}

function definitionAt(
  directive: XppNode,
  locate: (name: Pick<XppNode, 'startOffset' | 'endOffset'>) => Location | null,
): MacroDefinition[] {
  const defined = definedMacro(directive.text)
  if (!defined) return []
  const startOffset = directive.startOffset + defined.at
  const endOffset = startOffset + defined.name.length
  const declaration = directive.text.replace(/\r?\n[\s\S]*/, '').trim()
  return [{ name: defined.name, declaration, locate: () => locate({ startOffset, endOffset }) }]
}

/** Returns the base classes and macro libraries whose macros the code of a class can use. */
function macroSources(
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
