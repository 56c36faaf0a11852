import { findElements } from '@tarn-forge/metadata-index'
import type { NameDeclaration } from './name-resolution'
import { locateName, type WorkspaceIndex } from './workspace'

/** Returns the declarations of the elements that have the name and a wanted type, such as "AxTable". */
export function elementDeclarations(
  workspace: WorkspaceIndex | null,
  name: string,
  isWanted: (type: string) => boolean,
): NameDeclaration[] {
  if (!workspace) return []
  const named = findElements(workspace.index, name).filter(({ type }) => isWanted(type))
  return named.map((element) => ({
    declaration: `${element.type.replace(/^Ax/, '')} ${element.name}`,
    owner: element.model,
    type: element.name,
    elementType: element.type,
    locate: () => locateName(workspace, element),
  }))
}

/** Returns the name of the class that an attribute means: `[Obsolete]` can stand for `ObsoleteAttribute`. */
export function attributeClass(workspace: WorkspaceIndex | null, name: string): string {
  const [found] = elementDeclarations(workspace, `${name}Attribute`, (type) => type === 'AxClass')
  return found?.type ?? name
}
