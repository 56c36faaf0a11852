import { validateName } from '@tarn-forge/common/validate-name'
import type { ScaffoldFieldSpec } from '@tarn-forge/scaffolding'
import { IDENTIFIER_PATTERN } from '@tarn-forge/xml-metadata/designer/names'
import { fieldsOf, optionalCount, optionalString } from '../bridge/arguments'
import type { ScaffoldKind, ScaffoldRequest } from './channels'

const KINDS: readonly ScaffoldKind[] = ['tableExtension', 'classExtension', 'cocWrapper', 'eventHandler']

/** Checks the shape of a request from the page. Throws for an unknown kind. */
export function readScaffoldRequest(value: unknown): ScaffoldRequest {
  const request = fieldsOf(value)
  const { fields, targetKind } = request
  const kind = KINDS.find((known) => known === request.kind)
  if (!kind) throw new Error(`unknown scaffold kind "${request.kind}"; use one of ${KINDS.join(', ')}`)
  return {
    kind,
    model: optionalString(request.model) ?? '',
    module: optionalString(request.module) ?? '',
    targetName: optionalString(request.targetName) ?? '',
    extensionName: kind === 'eventHandler' ? undefined : optionalString(request.extensionName),
    fields: kind === 'tableExtension' && Array.isArray(fields) ? fields.map(readField) : [],
    signature: optionalString(request.signature),
    delegate: kind === 'eventHandler' ? optionalString(request.delegate) : undefined,
    targetKind: targetKind === 'table' || targetKind === 'class' ? targetKind : undefined,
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
  if (extensionName !== undefined) {
    if (kind === 'tableExtension') checkTableExtensionName(extensionName)
    else checkIdentifier('extension name', extensionName)
  }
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

function checkTableExtensionName(name: string) {
  const parts = name.split('.')
  if (parts.length === 2 && parts.every((part) => IDENTIFIER_PATTERN.test(part))) return
  throw new Error(`extension name "${name}" must be two X++ identifiers joined by a dot: <Table>.<Suffix>`)
}
