import { findElements } from '@tarn-forge/metadata-index'
import { type MacroDefinitions, macroDefinitions, parseXpp, type XppTree } from '@tarn-forge/xpp-parser'
import { classAndBases } from './members'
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
  if (!workspace || !code.includes('#')) return macros
  const texts = [code]
  const [ownClass] = declaration?.root.descendants('class_declaration') ?? []
  for (const name of classAndBases(workspace, ownClass?.field('superclass')?.text ?? null)) {
    for (const element of findElements(workspace.index, name)) {
      if (element.type === 'AxClass' && element.declaration?.includes('#')) texts.push(element.declaration)
    }
  }
  const names = texts.flatMap((text) => [...text.matchAll(/#(?:macrolib\s*\.\s*)?(\w+)/gi)])
  for (const name of new Set(names.map(([, name]) => name!.toLowerCase()))) {
    for (const element of findElements(workspace.index, name)) {
      if (element.type === 'AxMacroDictionary' && element.declaration) texts.push(element.declaration)
    }
  }
  for (const text of texts.slice(1)) {
    // If two texts define a macro differently, the one that could hold more counts.
    for (const [name, content] of macroDefinitions(parseXpp(text))) {
      macros.set(name, Math.min(content, macros.get(name) ?? content))
    }
  }
  return macros
}
