/*
 * Reduces an untyped payload to the fields of a build request. `options` and `elements` become
 * undefined if they have the wrong shape, while a bad entry within a list is left out on its own.
 */
import { fieldsOf, isNonEmptyString, isRecord } from '@tarn-forge/common/type-guards'
import type { BuildElementScope, BuildOptions, BuildRequest } from './channels'

/**
 * Other names in the received options are ignored, so a new option has no effect until it is
 * listed here.
 */
const FLAGS: readonly (keyof BuildOptions)[] = [
  'incremental',
  'xref',
  'runBpChecks',
  'buildReports',
  'buildLabels',
  'buildReferencedPackages',
  'syncDatabase',
]

/** Turns whatever a page sent into a request. Malformed parts are dropped, down to a request without packages. */
export function normalizeBuildStartPayload(payload: unknown): BuildRequest {
  if (typeof payload === 'string') return { modules: [payload] }
  const { modules, options, elements } = fieldsOf(payload)
  return {
    modules: Array.isArray(modules) ? modules.filter(isNonEmptyString) : [],
    options: isRecord(options) ? booleanFlags(options) : undefined,
    elements: elementScope(elements),
  }
}

function booleanFlags(received: Record<string, unknown>): BuildOptions {
  const options: BuildOptions = {}
  for (const flag of FLAGS) {
    const value = received[flag]
    // `'yes'` is dropped, not converted, and an explicit false stays distinct from a missing flag.
    if (typeof value === 'boolean') options[flag] = value
  }
  return options
}

function elementScope(value: unknown): BuildElementScope | undefined {
  const { projectName, refs } = fieldsOf(value)
  // A list with nothing but malformed entries still gives a scope, with empty `refs`.
  if (typeof projectName !== 'string' || !Array.isArray(refs)) return undefined
  return { projectName, refs: refs.filter(isElementRef) }
}

function isElementRef(value: unknown): value is BuildElementScope['refs'][number] {
  const { name, axType } = fieldsOf(value)
  return typeof name === 'string' && typeof axType === 'string'
}
