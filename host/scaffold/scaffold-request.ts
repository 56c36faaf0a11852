/*
 * Turns an untyped value from the page into a `ScaffoldRequest` and refuses names that can't be
 * used. Reading and checking are separate steps: `readScaffoldRequest` replaces missing names by
 * empty strings, and the later name checks report them by their role. `checkNames` covers the
 * folders too, while `checkIdentifiers` suits a caller that has no destination yet. The checks
 * return nothing and throw at the first problem, so they have to run before a name gets into a
 * path or into code.
 */
import { sameName } from '@tarn-forge/common/model-rules'
import { isScaffoldKind, SCAFFOLD_TITLES, type ScaffoldKind } from '@tarn-forge/common/scaffold-kinds'
import { fieldsOf, optionalString } from '@tarn-forge/common/type-guards'
import { validateName } from '@tarn-forge/common/validate-name'
import { type ExtensionTargetKind, findFrameworkEvent, type ScaffoldFieldSpec } from '@tarn-forge/scaffolding'
import { IDENTIFIER_PATTERN } from '@tarn-forge/xml-metadata/designer/names'
import { optionalCount } from '../bridge/arguments'
import type { ScaffoldRequest } from './channels'

/**
 * A target kind from the page counts only if it is in this list. Other values are treated as not
 * given, without an error.
 */
const TARGET_KINDS: readonly ExtensionTargetKind[] = ['class', 'table', 'form', 'query']

export function readKind(value: unknown): ScaffoldKind {
  if (isScaffoldKind(value)) return value
  throw new Error(`unknown scaffold kind "${value}"; use one of ${Object.keys(SCAFFOLD_TITLES).join(', ')}`)
}

/** Checks the shape of a request from the page. Throws for an unknown kind. */
export function readScaffoldRequest(value: unknown): ScaffoldRequest {
  const request = fieldsOf(value)
  const { fields, targetKind } = request
  const kind = readKind(request.kind)
  // A delegate sent with another kind is dropped, because it would otherwise take part in the
  // choice of the target kind below.
  const delegate = kind === 'eventHandler' ? optionalString(request.delegate) : undefined
  return {
    kind,
    model: optionalString(request.model) ?? '',
    module: optionalString(request.module) ?? '',
    targetName: optionalString(request.targetName) ?? '',
    extensionName: optionalString(request.extensionName),
    fields: kind === 'tableExtension' && Array.isArray(fields) ? fields.map(readField) : [],
    signature: optionalString(request.signature),
    delegate,
    // Tables have no events of these names, so that a form which is named like its table can be found.
    targetKind:
      TARGET_KINDS.find((known) => known === targetKind) ??
      (findFrameworkEvent('form', delegate ?? '') ? 'form' : undefined),
  }
}

/** Throws for the first name that is unusable in a path or in X++. */
export function checkNames(request: ScaffoldRequest): void {
  checkFolder('model folder', request.model)
  checkFolder('module folder', request.module)
  checkIdentifiers(request)
}

/** Like `checkNames`, without the folders. */
export function checkIdentifiers({
  kind,
  targetName,
  extensionName,
  delegate,
  fields = [],
}: ScaffoldRequest): void {
  checkIdentifier('target', targetName)
  if (delegate) checkIdentifier('delegate', delegate)
  // A missing name is allowed here, as the service picks a free one when it writes the file.
  if (extensionName !== undefined) {
    if (kind === 'tableExtension') checkTableExtensionName(extensionName, targetName)
    else if (kind === 'eventHandler') checkIdentifier('class name', extensionName)
    else checkClassExtensionName(extensionName)
  }
  // Names are compared without regard to case, so `Seats` and `seats` count as the same field.
  const fieldNames = new Set<string>()
  for (const { name } of fields) {
    checkIdentifier('field name', name)
    if (fieldNames.has(name.toLowerCase())) throw new Error(`field name "${name}" is used twice`)
    fieldNames.add(name.toLowerCase())
  }
}

function readField(value: unknown): ScaffoldFieldSpec {
  const { name, type, label, edt, stringSize } = fieldsOf(value)
  return {
    name: optionalString(name) ?? '',
    type: optionalString(type) ?? '',
    label: optionalString(label),
    edt: optionalString(edt),
    stringSize: optionalCount(stringSize),
  }
}

function checkFolder(role: string, name: string) {
  const problem = validateName(name)
  if (problem) throw new Error(`${role} "${name}" is not usable: ${problem}`)
}

function checkIdentifier(role: string, name: string) {
  if (!IDENTIFIER_PATTERN.test(name)) throw new Error(`${role} "${name}" is not a valid X++ identifier`)
}

function checkClassExtensionName(name: string) {
  checkIdentifier('extension name', name)
  // The compiler recognizes extension classes by their name.
  if (!/_Extension$/i.test(name)) throw new Error(`extension name "${name}" must end in "_Extension"`)
}

/** The part before the dot decides which table the platform extends. */
function checkTableExtensionName(name: string, table: string) {
  // `Cust.Fleet` gives the base `Cust` and the suffix `Fleet`. `Cust` leaves the suffix empty and
  // `Cust.A.B` leaves `B` in `others`, so both are refused.
  const [base = '', suffix = '', ...others] = name.split('.')
  if (sameName(base, table) && IDENTIFIER_PATTERN.test(suffix) && others.length === 0) return
  throw new Error(
    `extension name "${name}" must be the table's name, a dot and an X++ identifier: ${table}.<Suffix>`,
  )
}
