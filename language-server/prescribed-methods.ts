import { RECORD_METHODS } from '@tarn-forge/common/record-members'
import { findMethods } from '@tarn-forge/metadata-index'
import { EVENT_FAMILIES } from '@tarn-forge/scaffolding/framework-events'
import type { XppNode } from '@tarn-forge/xpp-parser'
import { createHierarchy, headerIn } from './declaring-type'
import { isSameName } from './members'
import type { WorkspaceIndex } from './workspace'

/**
 * The methods that the platform gives to tables, forms and their parts, by the function that names them in
 * `ExtensionOf`. An extension class can't add a method with such a name, only wrap it.
 */
const BUILT_IN_METHODS: Record<string, readonly string[]> = {
  tablestr: RECORD_METHODS,
  viewstr: RECORD_METHODS,
  dataentityviewstr: RECORD_METHODS,
  mapstr: RECORD_METHODS,
  formstr: [...methodsWithEvents('form'), 'canClose', 'closeOk', 'closeCancel', 'task'],
  formdatasourcestr: [...methodsWithEvents('formDataSource'), 'initValue', 'refresh', 'research'],
  formdatafieldstr: ['modified', 'validate', 'lookup', 'jumpRef'],
  formcontrolstr: [...methodsWithEvents('formControl'), 'lookup', 'jumpRef'],
}

/** Whether a type that the class extends or implements has the method. Undefined if that isn't known. */
export function isPrescribedMethod(
  workspace: WorkspaceIndex | null,
  type: XppNode,
  method: string,
): boolean | undefined {
  if (wrapsBuiltIn(type, method)) return true
  const { bases, extended, form } = headerIn(type)
  const direct = [extended, form, ...bases].filter((name) => name !== null)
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

function wrapsBuiltIn(type: XppNode, method: string): boolean {
  return type.childrenOfType('attribute').some(({ text }) => {
    const [, kind = ''] = /^ExtensionOf\s*\(\s*(\w+)/i.exec(text) ?? []
    return BUILT_IN_METHODS[kind.toLowerCase()]?.some((name) => isSameName(name, method))
  })
}

function methodsWithEvents(family: string): string[] {
  const events = EVENT_FAMILIES.find((row) => row.family === family)?.events ?? []
  return events.flatMap(({ sourceMethod }) => sourceMethod ?? [])
}

function isNetInterface(name: string): boolean {
  return /^I[A-Z]/.test(name)
}
