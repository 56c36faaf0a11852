import { sameName } from '@tarn-forge/common/model-rules'
import { listedChildren } from '../../child-order'
import type { MetadataRecord } from '../../metadata-record'
import { EDT_BASE_TYPES, EDT_TYPES } from '../../metadata-record'
import { XMLNS_I, type XmlNode } from '../../object-tree'
import { buildEdtDocument } from '../../writers'
import { bagFromRaw, mergeBagIntoRaw } from '../designer-values'
import type { DesignerMeta, PropertyBag, PropertyChanges, PropertyValue } from '../document'
import type { DesignerIssue } from '../issues'
import type { EdtDesignerDocument } from './documents'
import type { EdtInfo } from './field-type'
import { AX_EDT_PROPERTIES } from './properties'

export interface LoadedEdt {
  document: EdtDesignerDocument
  record: MetadataRecord
  /** The EDTs that the session's owner has looked up, by lower-case name. */
  edts: Map<string, EdtInfo>
}

/** Older files keep `StringSize` and `Label` inside a type element, so those two go through the record. */
const ROOT_PROPERTIES = AX_EDT_PROPERTIES.filter(({ key }) => key !== 'StringSize' && key !== 'Label')

export function loadEdtDocument(edt: XmlNode, record: MetadataRecord, meta: DesignerMeta): LoadedEdt {
  const properties = { ...bagFromRaw(edt, ROOT_PROPERTIES), ...recordProperties(record) }
  const document = { schemaVersion: 1, meta, baseType: record.baseType ?? 'unknown', properties } as const
  return { document, record, edts: new Map() }
}

/** Returns the tree to save. `edt` is the element as read, and is not modified. */
export function mergeEdtDocument({ document, record }: LoadedEdt, edt: XmlNode): XmlNode {
  const { baseType, properties } = document
  const root = { ...edt }
  for (const tag of propertiesLostWith(record.baseType, baseType)) delete root[tag]
  mergeBagIntoRaw(root, properties, ROOT_PROPERTIES)
  // An EDT without a type may not declare the prefix of `i:type` yet.
  if (record.baseType === 'unknown' && baseType !== 'unknown') root['@_xmlns:i'] ??= XMLNS_I
  const isSizeEdited = properties.StringSize !== recordProperties(record).StringSize
  const stringSize = isSizeEdited ? properties.StringSize?.toString() : record.stringSize
  return buildEdtDocument({
    ...record,
    baseType,
    stringSize,
    label: properties.Label?.toString(),
    raw: { AxEdt: root },
  })
}

export function validateEdtDocument({ meta, baseType, properties }: EdtDesignerDocument): DesignerIssue[] {
  const issues: DesignerIssue[] = []
  if (!EDT_BASE_TYPES.includes(baseType)) {
    const message = `Base type "${baseType}" is not a recognized X++ base type; the original i:type is preserved on save.`
    issues.push({ severity: 'warning', code: 'unknown-base-type', message, propertyKey: 'BaseType' })
  }
  if (properties.Extends === meta.targetElementName) {
    const message = `EDT "${meta.targetElementName}" cannot extend itself.`
    issues.push({ severity: 'error', code: 'self-extending-edt', message, propertyKey: 'Extends' })
  }
  if (baseType === 'enum' && !properties.EnumType && !properties.Extends) {
    const message = `EDT "${meta.targetElementName}" has the base type enum, but names no enum.`
    issues.push({ severity: 'error', code: 'missing-enum-type', message, propertyKey: 'EnumType' })
  }
  return issues
}

/**
 * Returns the values that other properties get when the EDT gets another base type, or extends another EDT: it then has
 * that one's type, enum and size.
 */
export function changedWithEdt(
  { document: { properties }, edts }: LoadedEdt,
  key: string,
  value: PropertyValue | undefined,
): PropertyChanges {
  if (key === 'BaseType') return withoutProperties(properties, `${value}`)
  const parent = key === 'Extends' ? edts.get(`${value ?? ''}`.toLowerCase()) : undefined
  if (!parent) return {}
  return {
    ...withoutProperties(properties, parent.baseType),
    StringSize: undefined,
    EnumType: parent.enumType,
    BaseType: parent.baseType,
  }
}

/** Returns why the EDT can't have this type or enum, if it has another one from the EDT that it extends. */
export function findContradiction(
  { document, edts }: LoadedEdt,
  key: string,
  value: PropertyValue | undefined,
): string | undefined {
  const { Extends: name } = document.properties
  const { baseType, enumType } = edts.get(`${name ?? ''}`.toLowerCase()) ?? {}
  const reason = `EDT "${name}", which this one extends, has the`
  if (key === 'BaseType' && baseType && baseType !== value) return `${reason} base type "${baseType}"`
  if (key === 'EnumType' && value && enumType && !sameName(enumType, `${value}`))
    return `${reason} enum "${enumType}"`
  return undefined
}

/** Returns an undefined value for each property that an EDT of this base type doesn't have. */
function withoutProperties(properties: PropertyBag, baseType: string): PropertyChanges {
  const listed = childrenOf(baseType)
  if (listed.length === 0) return {}
  const lost = Object.keys(properties).filter((key) => !listed.includes(key))
  return Object.fromEntries(lost.map((key) => [key, undefined]))
}

/** Returns the properties that only the old base type has, except for those that the designer shows. */
function propertiesLostWith(oldType: string | undefined, newType: string): string[] {
  const [old, listed] = [childrenOf(oldType), childrenOf(newType)]
  if (oldType === newType || listed.length === 0) return []
  const own = old.slice(old.indexOf('TableReferences') + 1)
  return own.filter((tag) => !listed.includes(tag) && !AX_EDT_PROPERTIES.some(({ key }) => key === tag))
}

function childrenOf(baseType: string | undefined): readonly string[] {
  return (
    listedChildren('AxEdt', Object.keys(EDT_TYPES).find((name) => EDT_TYPES[name] === baseType) ?? '') ?? []
  )
}

function recordProperties({ stringSize = '', label }: MetadataRecord): PropertyBag {
  const size = Number.parseInt(stringSize, 10)
  return { ...(Number.isFinite(size) && { StringSize: size }), ...(label !== undefined && { Label: label }) }
}
