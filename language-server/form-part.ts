// A form can have the name of a table, and its data sources, fields and controls have methods of equal names. What
// belongs to a form therefore has a `formPart` beside its name.
import { isSameName } from './members'

/** Undefined for what belongs to no form, null for the form itself, or a part of it, such as "DataSource.CustTable". */
export type FormPart = string | null | undefined

export function formPartNamed(kind: 'DataSource' | 'Control' | 'Field', name: string): string {
  return `${kind}.${name}`
}

export function isSameFormPart(a: FormPart, b: FormPart): boolean {
  return a === b || (typeof a === 'string' && typeof b === 'string' && isSameName(a, b))
}

/** Returns the type of `element`, or of the variable of a part. X++ has no name for it. */
export function typeOfFormPart(formPart: string | null): string {
  return formPart === null ? FORM_TYPE : `${FORM_TYPE}.${formPart}`
}

/** Returns undefined for a type that X++ has a name for. */
export function formPartOfType(type: string): FormPart {
  if (type === FORM_TYPE) return null
  return type.startsWith(`${FORM_TYPE}.`) ? type.slice(FORM_TYPE.length + 1) : undefined
}

const FORM_TYPE = 'element'

export const isFormText = (xml: string) => /<AxForm[\s>]/.test(xml.slice(0, 300))

/** Returns what of a form has the methods around the offset. */
export function formPartAt(xml: string, offset: number): FormPart {
  if (!isFormText(xml)) return undefined
  const before = xml.slice(0, xml.lastIndexOf('<Methods', offset)).slice(-MAX_PART_HEADER_LENGTH)
  const [, kind, name] = PART_HEADER.exec(before) ?? []
  return kind && name ? `${kind}.${name}` : null
}

/** Returns the offset of the first method of a part in the form's XML, or -1. */
export function startOfPartMethods(xml: string, formPart: string): number {
  const [kind, name] = formPart.split('.')
  const found = new RegExp(`${partHeader(kind!, name!)}<Methods>`, 'i').exec(xml)
  return found ? found.index + found[0].length : -1
}

/** What precedes the methods of a part. */
const partHeader = (kind: string, name: string) =>
  `<(${kind})>\\s*<(?:Name|DataField)>(${name})</\\w+>\\s*(?:<Type>\\w*</Type>\\s*)?`
const PART_HEADER = new RegExp(`${partHeader('DataSource|Control|Field', '\\w+')}$`)
const MAX_PART_HEADER_LENGTH = 300
