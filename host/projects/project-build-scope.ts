import { compareProjectNames, type ProjectElementRef } from '@tarn-forge/common/project-rules'
import { MAX_LIST_LENGTH } from '@tarn-forge/process-runner'
import type { ProjectSyncScope } from '../db-sync/sync-types'

type ElementRef = Pick<ProjectElementRef, 'axType' | 'name'>
type FlagFamily = 'tables' | 'classes' | 'queries' | 'forms' | 'enums'

export interface ProjectCompilePlan {
  /** The additional compiler arguments; empty when widened. */
  args: string[]
  /** Duplicates are included. */
  counts: Record<FlagFamily, number>
  /** The references that the compiler can't compile by name. */
  unsupported: ElementRef[]
  /** True when the whole model must be compiled; `reason` explains why. */
  widened: boolean
  reason?: string
}

export type ProjectSyncPlan = { kind: 'none'; reason: string } | { kind: 'partial'; scope: ProjectSyncScope }

/** The element types that the compiler can compile by name, in the order of their flags. */
const GRANULAR_FLAG = new Map<string, FlagFamily>([
  ['axtable', 'tables'],
  ['axclass', 'classes'],
  ['axquery', 'queries'],
  ['axform', 'forms'],
  ['axenum', 'enums'],
])

/** The element types that the database is made from. */
const DATABASE_TYPE = /^Ax(?:(Table)|View|DataEntityView)(Extension)?$/i

/** Limits a compile to the project's elements, or widens it to the model when the flags can't express them. */
export function shapeElementScope(refs: readonly ElementRef[]): ProjectCompilePlan {
  const counts = { tables: 0, classes: 0, queries: 0, forms: 0, enums: 0 }
  const args: string[] = []
  for (const [type, family] of GRANULAR_FLAG) {
    const names = namesOfType(refs, type)
    counts[family] = names.length
    // The compiler has no list form for enums: the flag selects all enums of the model.
    if (names.length > 0)
      args.push(family === 'enums' ? '-enums' : `-${family}=${sortedSet(names).join(',')}`)
  }
  const unsupported = refs
    .filter(({ axType }) => !GRANULAR_FLAG.has(axType.toLowerCase()))
    .map(({ axType, name }) => ({ axType, name }))
  const widen = (reason: string) => ({ args: [], counts, unsupported, widened: true, reason })

  if (refs.length === 0) {
    return widen(
      "the project has no elements — a D365 package always builds in its entirety (Microsoft's own CI guidance); compiling the whole model",
    )
  }
  if (unsupported.length > 0) {
    const types = [...new Set(unsupported.map(({ axType }) => axType))].sort().join(', ')
    return widen(
      `${unsupported.length} project element(s) of type(s) ${types} cannot be compiled element-granularly by xppc (only tables/classes/queries/forms/enums can) — widening to the whole model, matching Visual Studio's .NET-module integrity widening`,
    )
  }
  if (args.join(' ').length > MAX_LIST_LENGTH) {
    return widen(
      `the names of the project's ${refs.length} elements are too long for a command line — compiling the whole model`,
    )
  }
  return { args, counts, unsupported, widened: false }
}

/** Unlike the compile, the sync never widens: with nothing to synchronize, it is skipped. */
export function planProjectSyncScope(refs: readonly ElementRef[]): ProjectSyncPlan {
  const scope: ProjectSyncScope = {
    scope: 'project',
    tables: [],
    views: [],
    tableExtensions: [],
    elements: [],
  }
  for (const { axType, name } of refs) {
    const [type, isTable, isExtension] = DATABASE_TYPE.exec(axType) ?? []
    if (!type) continue
    scope.elements.push({ axType, name })
    if (!isTable) scope.views.push(isExtension ? name.replace(/\..*/, '') : name)
    else if (isExtension) scope.tableExtensions.push(name)
    else scope.tables.push(name)
  }
  for (const list of ['tables', 'views', 'tableExtensions'] as const) scope[list] = sortedSet(scope[list])
  if (scope.elements.length > 0) return { kind: 'partial', scope }
  return {
    kind: 'none',
    reason:
      'the project contains no tables, views, or table extensions — there is nothing to synchronize (a project-scope sync never widens to a full-database sync)',
  }
}

function namesOfType(refs: readonly ElementRef[], lowerCaseType: string): string[] {
  return refs.filter(({ axType }) => axType.toLowerCase() === lowerCaseType).map(({ name }) => name)
}

function sortedSet(names: string[]): string[] {
  return [...new Set(names)].sort(compareProjectNames)
}
