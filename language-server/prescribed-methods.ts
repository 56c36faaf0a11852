import { findMethods } from '@tarn-forge/metadata-index'
import type { XppNode } from '@tarn-forge/xpp-parser'
import { createHierarchy, headerIn } from './declaring-type'
import { isSameName } from './members'
import type { WorkspaceIndex } from './workspace'

/** Whether a type that the class extends or implements declares the method. Undefined if that isn't known. */
export function isPrescribedMethod(
  workspace: WorkspaceIndex | null,
  type: XppNode,
  method: string,
): boolean | undefined {
  const { bases, extended } = headerIn(type)
  const direct = extended ? [extended, ...bases] : bases
  if (!workspace) return direct.length > 0 ? undefined : false
  const { headerOf, withAncestors } = createHierarchy(workspace)
  const declaring = findMethods(workspace.index, method).filter(({ name }) => name === method)
  return direct.some((base) =>
    [...withAncestors(base)].some(
      (ancestor) =>
        declaring.some(({ element_name }) => isSameName(element_name, ancestor)) ||
        // Other types without an index entry are classes of the platform's kernel, whose methods are in camelCase.
        (isNetInterface(ancestor) && headerOf(ancestor) === null),
    ),
  )
}

function isNetInterface(name: string): boolean {
  return /^I[A-Z]/.test(name)
}
