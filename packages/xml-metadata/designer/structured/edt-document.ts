import { listedChildren } from '../../child-order'
import type { MetadataRecord } from '../../metadata-record'
import { EDT_BASE_TYPES, EDT_TYPES } from '../../metadata-record'
import { XMLNS_I, type XmlNode } from '../../object-tree'
import { buildEdtDocument } from '../../writers'
import { bagFromRaw, mergeBagIntoRaw } from '../designer-values'
import type { DesignerMeta, PropertyBag } from '../document'
import type { DesignerIssue } from '../issues'
import type { EdtDesignerDocument } from './documents'
import { AX_EDT_PROPERTIES } from './properties'

export interface LoadedEdt {
  document: EdtDesignerDocument
  record: MetadataRecord
}

/** Older files keep `StringSize` and `Label` inside a type element, so those two go through the record. */
const ROOT_PROPERTIES = AX_EDT_PROPERTIES.filter(({ key }) => key !== 'StringSize' && key !== 'Label')

export function loadEdtDocument(edt: XmlNode, record: MetadataRecord, meta: DesignerMeta): LoadedEdt {
  const properties = { ...bagFromRaw(edt, ROOT_PROPERTIES), ...recordProperties(record) }
  return { document: { schemaVersion: 1, meta, baseType: record.baseType ?? 'unknown', properties }, record }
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
  return issues
}

/**
 * Returns the properties that only the old base type has, such as the enum of an EDT that is now a number. Those that
 * the designer shows stay until the user clears them.
 */
function propertiesLostWith(oldType: string | undefined, newType: string): string[] {
  const listed = (baseType: string | undefined) =>
    listedChildren('AxEdt', Object.keys(EDT_TYPES).find((name) => EDT_TYPES[name] === baseType) ?? '') ?? []
  if (oldType === newType || listed(newType).length === 0) return []
  const own = listed(oldType).slice(listed(oldType).indexOf('TableReferences') + 1)
  return own.filter(
    (tag) => !listed(newType).includes(tag) && !AX_EDT_PROPERTIES.some(({ key }) => key === tag),
  )
}

function recordProperties({ stringSize = '', label }: MetadataRecord): PropertyBag {
  const size = Number.parseInt(stringSize, 10)
  return { ...(Number.isFinite(size) && { StringSize: size }), ...(label !== undefined && { Label: label }) }
}
