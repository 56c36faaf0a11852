import { RECORD_METHODS } from '@tarn-forge/common/record-members'
import { keepEachWhileUnchanged } from '@tarn-forge/metadata-index/keep-while-unchanged'
import { EVENT_FAMILIES } from '@tarn-forge/scaffolding/framework-events'
import type { XppNode } from '@tarn-forge/xpp-parser'
import type { IsPrescribed } from './best-practices'
import { createHierarchy, headerIn } from './declaring-type'
import { isSameName } from './members'
import { extendedBy } from './own-type'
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

/** Returns the check of one document. It reads the hierarchy of the types only once. */
export function createPrescribedMethods(workspace: WorkspaceIndex | null): IsPrescribed {
  const hierarchy = workspace && createHierarchy(workspace)
  return (method, type) => {
    if (wrapsBuiltIn(type, method)) return true
    const { bases, extended } = headerIn(type)
    const direct = [extended?.element ?? [], bases].flat()
    if (!hierarchy) return direct.length > 0 ? undefined : false
    const formPart = extended?.formPart
    const kind = formPart === undefined ? 'type' : formPart === null ? 'form' : 'part'
    return direct.some((base) =>
      [...hierarchy.withAncestors(base)].some(
        (ancestor) =>
          methodNamesOf(workspace.index, `${kind} ${ancestor}`).has(method) ||
          // Other types without an index entry are classes of the platform's kernel, whose methods are in camelCase.
          (isNetInterface(ancestor) && hierarchy.headerOf(ancestor) === null),
      ),
    )
  }
}

/** A class has few ancestors, but these can have hundreds of methods. */
const MAX_KEPT_TYPES = 500

/**
 * The key has the kind, since a form can have the name of a table or class, and the name. In a form, the names of its
 * own methods are indented like that of its class declaration, and those of its parts further.
 */
const methodNamesOf = keepEachWhileUnchanged(MAX_KEPT_TYPES, ({ db }, key) => {
  const [kind, type = ''] = key.split(' ')
  const isWanted =
    kind === 'type'
      ? `e.type <> 'AxForm'`
      : `e.type = 'AxForm' AND m.name_column ${kind === 'form' ? '=' : '>'}
         (SELECT name_column FROM methods WHERE element_id = e.id AND ordinal = 0)`
  return new Set(
    db
      .prepare<[string], string>(
        `SELECT m.name FROM elements e CROSS JOIN methods m ON m.element_id = e.id
         WHERE e.name = ? AND ${isWanted}`,
      )
      .pluck()
      .all(type),
  )
})

function wrapsBuiltIn(type: XppNode, method: string): boolean {
  return BUILT_IN_METHODS[extendedBy(type)?.kind ?? '']?.some((name) => isSameName(name, method)) ?? false
}

function methodsWithEvents(family: string): string[] {
  const events = EVENT_FAMILIES.find((row) => row.family === family)?.events ?? []
  return events.flatMap(({ sourceMethod }) => sourceMethod ?? [])
}

function isNetInterface(name: string): boolean {
  return /^I[A-Z]/.test(name)
}
