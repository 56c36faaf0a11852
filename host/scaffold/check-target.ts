// Refuses extensions that the platform's compiler would reject.
import { sameName } from '@tarn-forge/common/model-rules'
import { RECORD_METHODS } from '@tarn-forge/common/record-members'
import type { IndexElementRow } from '@tarn-forge/metadata-index/rows'
import {
  canExtend,
  EVENT_FAMILIES,
  type ExtensionTargetKind,
  extendedTypes,
  findFrameworkEvent,
  type HandledMethod,
  type ParsedSignature,
  parseSignature,
  type ScaffoldKind,
  TABLE_EVENTS,
  valueTypeOf,
} from '@tarn-forge/scaffolding'
import type { ExtensibleMember } from './channels'
import type { TargetCode, TargetMethod } from './extension-target'

/** One of the elements that a name can mean. */
export interface ExtensionTarget {
  kind: ExtensionTargetKind
  code: TargetCode
}

const KIND_NAMES: Record<ScaffoldKind, string> = {
  tableExtension: 'a table extension',
  classExtension: 'a class extension',
  cocWrapper: 'a method wrapper',
  eventHandler: 'an event handler',
}
/** The types whose extensions only change properties and parts, which none of the kinds can do. */
const TYPES_WITH_OWN_EXTENSION = /^Ax(Enum|Edt|Menu|MenuItem\w+|SecurityDuty|SecurityRole)$/
/** The methods that every class has without declaring them. */
const OBJECT_METHODS = (
  'cancelTimeOut equal finalize getTimeOutTimerHandle handle notify notifyAll objectOnServer owner setTimeOut ' +
  'toString usageCount wait xml'
).split(' ')
/** The methods that tables and forms override most. Only the names of the parameters can differ. */
const PLATFORM_SIGNATURES: Partial<Record<ExtensionTargetKind, readonly string[]>> = {
  table: [
    ...['insert', 'update', 'delete', 'initValue'].map((name) => `void ${name}()`),
    ...['validateWrite', 'validateDelete'].map((name) => `boolean ${name}()`),
    'boolean validateField(FieldId _fieldId)',
    'void modifiedField(FieldId _fieldId)',
  ],
  form: [...['init', 'run', 'close', 'closeOk'].map((name) => `void ${name}()`), 'boolean canClose()'],
}
/** Names in a message before it becomes too long to read. */
const MAX_LISTED = 10

export function checkTargetType(kind: ScaffoldKind, { name, type }: IndexElementRow): void {
  if (canExtend(kind, type)) return
  const refusal = `"${name}" has the type ${type}, which can't have ${KIND_NAMES[kind]}`
  if (canExtend('classExtension', type)) throw new Error(`${refusal}; use ${KIND_NAMES.classExtension}`)
  if (TYPES_WITH_OWN_EXTENSION.test(type))
    throw new Error(`${refusal}; it is extended by an ${type}Extension, which can't be generated here`)
  throw new Error(`${refusal}; ${KIND_NAMES[kind]} needs one of ${extendedTypes(kind).join(', ')}`)
}

/** Whether the extension can refer to the class. */
export function isVisible({ declaration, isForeign }: TargetCode): boolean {
  return !isForeign || !/\binternal\s+([a-z]+\s+)*(class|interface)\s/i.test(withoutComments(declaration))
}

export function checkTargetClass(name: string, { declaration }: TargetCode): void {
  const code = withoutComments(declaration)
  if (/\bExtensionOf(Attribute)?\s*\(/i.test(code))
    throw new Error(`"${name}" is an extension itself; extend the class that it belongs to`)
  if (/\binterface\s+\w+(\s+extends\s+\w+)?\s*\{/i.test(code))
    throw new Error(`"${name}" is an interface, which can't be extended`)
}

/**
 * Returns the signature as the method declares it, or as given if the method isn't known. Throws if it can't be wrapped,
 * has other types, or certainly doesn't exist.
 */
export function checkWrappable(
  target: string,
  kind: ExtensionTargetKind,
  signature: string,
  { methods, isComplete }: TargetCode,
): string {
  const typed = parseSignature(signature)
  const { name: method } = typed
  const found = methods.find(({ name }) => sameName(name, method))
  if (found) {
    const name = `${found.declaredBy}.${found.name}`
    const reason = reasonNotToWrap(found)
    if (reason) throw new Error(`${name} can't be wrapped: it is ${reason}`)
    if (!found.signature) return signature
    if (typesIn(signature) !== typesIn(found.signature))
      throw new Error(`${name} has another signature: ${found.signature}`)
    return found.signature
  }
  if (isConstructor(method)) throw new Error("a constructor can't be wrapped")
  if (isComplete && !isPlatformMethod(kind, method))
    throw new Error(`"${target}" has no method "${method}" to wrap`)
  const inherited = PLATFORM_SIGNATURES[kind]?.find((known) => sameName(parseSignature(known).name, method))
  if (inherited && !isSameShape(typed, parseSignature(inherited)))
    throw new Error(`${target}.${method} has another signature: ${inherited}`)
  return signature
}

/**
 * Returns the element that a typed method, delegate or event belongs to: the first that declares it, with the types of
 * the signature if possible, or else the first that has it from the platform.
 */
export function findOwner(
  kind: ScaffoldKind,
  targets: readonly ExtensionTarget[],
  member: string,
  signature = '',
): ExtensionTarget | undefined {
  const declared = ({ kind: targetKind, code }: ExtensionTarget) =>
    code.methods.find(
      (method) =>
        sameName(method.name, member) &&
        (kind === 'cocWrapper' || targetKind === 'table' || isDelegate(method)),
    )
  const hasTypes = (target: ExtensionTarget) => {
    const found = declared(target)?.signature
    return found != null && signature !== '' && typesIn(found) === typesIn(signature)
  }
  const inherits = ({ kind: targetKind }: ExtensionTarget) =>
    findFrameworkEvent(targetKind, member) || isPlatformMethod(targetKind, member)
  return targets.find(hasTypes) ?? targets.find(declared) ?? targets.find(inherits)
}

/** Throws if the element certainly has no such delegate or event. */
export function checkEvent(
  target: string,
  kind: ExtensionTargetKind,
  event: string,
  { methods, isComplete }: TargetCode,
): void {
  const known = listEvents(kind, methods).map(({ name }) => name)
  if (known.some((name) => sameName(name, event)) || findFrameworkEvent(kind, event)) return
  // There are events before and after the methods that a table declares, and for some that every table has.
  const isTableMethod =
    kind === 'table' &&
    [...methods.map(({ name }) => name), ...TABLE_EVENTS.map(({ sourceMethod = '' }) => sourceMethod)].some(
      (name) => sameName(name, event),
    )
  if (isTableMethod || (kind !== 'form' && !isComplete)) return
  const listed = `${known.slice(0, MAX_LISTED).join(', ')}${known.length > MAX_LISTED ? ' …' : ''}`
  throw new Error(
    `"${target}" has no delegate${kind === 'class' ? '' : ' or event'} "${event}"${listed && `; it has ${listed}`}`,
  )
}

/** Returns the delegates, then the events that the platform raises for every element of this kind. */
export function listEvents(kind: ExtensionTargetKind, methods: readonly TargetMethod[]): ExtensibleMember[] {
  const family = EVENT_FAMILIES.find((row) => row.family === kind)
  return [
    ...methods
      .filter((method) => isDelegate(method) && !(method.isForeign && method.modifiers.includes('internal')))
      .map(({ name, declaredBy }) => ({ name, declaredBy })),
    ...(family?.events ?? []).map(({ name }) => ({ name, declaredBy: '' })),
  ]
}

/** Returns the methods that can be wrapped. */
export function listWrappable(methods: readonly TargetMethod[]): ExtensibleMember[] {
  // An override comes before the method that it replaces.
  return firstOfEachName(methods).flatMap((method) => {
    const { name, signature, declaredBy } = method
    return signature && !reasonNotToWrap(method) ? { name, signature, declaredBy } : []
  })
}

export function firstOfEachName<Member extends { name: string }>(members: readonly Member[]): Member[] {
  const byName = new Map(members.toReversed().map((member) => [member.name.toLowerCase(), member]))
  return [...byName.values()].toReversed()
}

export function isDelegate({ modifiers }: TargetMethod): boolean {
  return modifiers.includes('delegate')
}

function reasonNotToWrap(method: TargetMethod): string | undefined {
  const { name, modifiers } = method
  if (isConstructor(name)) return 'a constructor'
  if (sameName(name, 'classDeclaration')) return 'the header of the class'
  if (isDelegate(method)) return 'a delegate; use an event handler'
  if (modifiers.includes('abstract')) return 'abstract; extend a class that implements it'
  if (hasAttribute(method, 'Wrappable', false)) return 'marked Wrappable(false)'
  if (modifiers.includes('private')) return 'private'
  const reason = reasonNotToHook(method)
  if (reason || hasAttribute(method, 'Wrappable', true)) return reason
  if (modifiers.includes('final')) return 'final'
  return modifiers.includes('internal') && !modifiers.includes('protected') ? 'internal' : undefined
}

/** Returns why the method can have neither wrappers nor handlers before and after it. */
function reasonNotToHook(method: TargetMethod): string | undefined {
  const { modifiers, isForeign } = method
  if (isForeign && modifiers.includes('internal')) return 'internal to its package'
  return hasAttribute(method, 'Hookable', false) ? 'marked Hookable(false)' : undefined
}

/** Returns what a handler has to know of a table's methods. */
export function describeForHandler(method: TargetMethod): HandledMethod {
  const hidden = ['private', 'protected'].find((modifier) => method.modifiers.includes(modifier))
  const isHidden = hidden && !hasAttribute(method, 'Hookable', true)
  return {
    name: method.name,
    declaredBy: method.declaredBy,
    isStatic: method.modifiers.includes('static'),
    obstacle: reasonNotToHook(method) ?? (isHidden ? `${hidden} and not marked Hookable(true)` : undefined),
  }
}

/** Without an argument, the value of an attribute is true. */
function hasAttribute({ attributes }: TargetMethod, name: string, value: boolean): boolean {
  const argument = value ? '($|\\(\\s*(true\\b|\\)))' : '\\(\\s*false\\b'
  const attribute = new RegExp(`^${name}(Attribute)?\\s*${argument}`, 'i')
  return attributes.some((text) => attribute.test(text))
}

function isConstructor(method: string): boolean {
  return /^(new|typenew)$/i.test(method)
}

/** Returns the types of the result and of the parameters, for comparison. */
function typesIn(signature: string): string {
  const { params, ...header } = parseSignature(signature)
  return [valueTypeOf(header), ...params.map(({ type }) => type)].join().toLowerCase()
}

/** Whether the results have one type and there are as many parameters. Their types can be spelled in several ways. */
function isSameShape(one: ParsedSignature, other: ParsedSignature): boolean {
  return sameName(valueTypeOf(one), valueTypeOf(other)) && one.params.length === other.params.length
}

function withoutComments(declaration: string): string {
  return declaration.replace(/\/\/.*|\/\*[\s\S]*?(?:\*\/|$)/g, '')
}

/** Forms and queries inherit so many methods from the platform that any name counts as one. */
function isPlatformMethod(kind: ExtensionTargetKind, method: string): boolean {
  if (kind === 'form' || kind === 'query') return true
  return (kind === 'table' ? RECORD_METHODS : OBJECT_METHODS).some((name) => sameName(name, method))
}
