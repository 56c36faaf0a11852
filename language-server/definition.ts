import { findElements } from '@tarn-forge/metadata-index'
import type { Location } from 'vscode-languageserver/node'
import type { CodePosition } from './code-position'
import { declarationsAt } from './name-resolution'
import { locateName, type WorkspaceIndex } from './workspace'

/** Returns where the name at a position in X++ code is declared. Returns null if there is no name in the code. */
export function findDeclarations(code: CodePosition, workspace: WorkspaceIndex | null): Location[] | null {
  const declarations = declarationsAt(code, workspace)
  return declarations?.flatMap((declaration) => declaration.locate() ?? []) ?? null
}

/** Returns the elements with a name that occurs in markup, in a comment or in a string. */
export function findElementsNamed(workspace: WorkspaceIndex, word: string): Location[] {
  return findElements(workspace.index, word).flatMap((element) => locateName(workspace, element) ?? [])
}
