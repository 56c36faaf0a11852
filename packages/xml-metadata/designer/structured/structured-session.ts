// Opens, inspects, validates and saves a table, an enum or an EDT. The edits are in structured-commands.ts.
import { type Result, refuse } from '@tarn-forge/common/ipc-result'
import { listedChildren } from '../../child-order'
import { EDT_TYPES, type MetadataRecord, readMetadata } from '../../metadata-record'
import { isNode, type XmlNode } from '../../object-tree'
import { emitDocument } from '../../writers'
import type { OpenMeta, PropertyBag, PropertyValue } from '../document'
import { buildInspector, type DesignerInspector, type PropertyDescriptor } from '../inspector'
import { type DesignerIssue, issueKeysOf, type SaveResult, saveUnlessNewErrors } from '../issues'
import { accept } from '../result'
import { type DesignerSession, startSession } from '../session'
import { type ListedNode, STRUCTURED_ROOT_NODE_ID } from './documents'
import { type LoadedEdt, loadEdtDocument, mergeEdtDocument, validateEdtDocument } from './edt-document'
import { type LoadedEnum, loadEnumDocument, mergeEnumDocument, validateEnumDocument } from './enum-document'
import { lostReferenceWarnings } from './field-references'
import {
  AX_EDT_PROPERTIES,
  AX_ENUM_ELEMENT_PROPERTIES,
  AX_ENUM_PROPERTIES,
  AX_TABLE_FIELD_PROPERTIES,
} from './properties'
import {
  type LoadedTable,
  loadTableDocument,
  mergeTableDocument,
  validateTableDocument,
} from './table-document'

/**
 * The kind tells the three forms apart. Code has to test it before using what only one form has,
 * such as the fields and known EDTs of a table.
 */
type LoadedElement =
  ({ kind: 'table' } & LoadedTable) | ({ kind: 'enum' } & LoadedEnum) | ({ kind: 'edt' } & LoadedEdt)

export type StructuredDesignerSession = DesignerSession & LoadedElement

/** "form" means that the text is a form, which needs a form session instead. */
type OpenedStructuredDesigner = Result<{ value: StructuredDesignerSession }, { code?: 'form' }>

export interface LocatedNode {
  properties: PropertyBag
  descriptors: readonly PropertyDescriptor[]
  /** Missing for the enum or EDT itself. */
  listed?: ListedNode
}

const FORM_POINTER = 'AxForm elements use the form designer session'

/**
 * Text that cannot be read as an element has no raw entry for its type, so it gets the same
 * refusal as an unsupported one. The form code lets the caller tell a form from other refusals.
 */
export function createDesignerSession(sourceText: string, meta: OpenMeta): OpenedStructuredDesigner {
  const record = readMetadata(sourceText)
  const { type, raw = {} } = record
  const root = raw[type]
  const loaded = isNode(root) && loadElement(root, record, meta)
  if (type === 'AxForm') return refuse(FORM_POINTER, 'form')
  if (!loaded) return refuse(unsupportedReason(type))
  const session = { ...startSession(sourceText, raw, root), ...loaded }
  // Validation needs the finished session, so the baseline is filled in afterwards. Issues found
  // now count as known, and later only errors added by edits block a save.
  session.baselineIssueKeys = issueKeysOf(validateDesigner(session))
  return accept(session)
}

export function validateDesigner(session: StructuredDesignerSession): DesignerIssue[] {
  // A table is validated together with its root, since that holds the indexes, groups and
  // relations that refer to fields.
  if (session.kind === 'table')
    return [...validateTableDocument(session, session.root), ...lostReferenceWarnings(session)]
  return session.kind === 'enum'
    ? validateEnumDocument(session.document)
    : validateEdtDocument(session.document)
}

/** Returns the text read at open with all edits made since. The session doesn't change. */
export function serializeDesigner(session: StructuredDesignerSession): SaveResult {
  // Merging is passed as a function, so it need not run when new errors refuse the save.
  return saveUnlessNewErrors(validateDesigner(session), session.baselineIssueKeys, () =>
    emitDocument(mergeDocument(session), session.sourceText),
  )
}

/**
 * A table has no node of its own here. For an enum or EDT the root id comes first, so an EDT gives
 * exactly one id.
 */
export function designerNodeIds(session: StructuredDesignerSession): string[] {
  const ids = listedNodes(session).map(({ id }) => id)
  return session.kind === 'table' ? ids : [STRUCTURED_ROOT_NODE_ID, ...ids]
}

export function buildDesignerInspector(
  session: StructuredDesignerSession,
  nodeId: string,
): DesignerInspector | null {
  // An unknown id gives null, which for a table includes the root id.
  const node = locateNode(session, nodeId)
  if (!node) return null
  const currentValue = ({ key }: PropertyDescriptor) => propertyValue(session, node, key)
  // A value that is already there is shown, so that it can be cleared.
  const offered = node.descriptors.filter(
    (descriptor) => currentValue(descriptor) !== undefined || hasProperty(session, nodeId, descriptor.key),
  )
  return buildInspector(nodeId, offered, currentValue)
}

/** Whether the platform has the property for an EDT or a field of this type. */
function hasProperty(session: StructuredDesignerSession, nodeId: string, key: string): boolean {
  // The base type is turned back into its type name to look up the children it may have. An
  // unknown base type has no such name, and then everything is offered.
  if (session.kind === 'edt') {
    const { baseType } = session.document
    const typeName = Object.keys(EDT_TYPES).find((name) => EDT_TYPES[name] === baseType)
    return typeName === undefined || listedChildren('AxEdt', typeName)!.includes(key)
  }
  // Among table fields, StringSize alone depends on the type: a field that gets a date EDT is no
  // longer offered it unless a value is still there.
  if (session.kind === 'enum' || key !== 'StringSize') return true
  const type = session.document.fields.find(({ id }) => id === nodeId)?.type
  return type?.kind === 'primitive' && type.baseType === 'string'
}

/** Returns the document's own list of fields or enum elements. An EDT has none. */
export function listedNodes(session: StructuredDesignerSession): ListedNode[] {
  // For tables and enums the caller gets the live array, and the commands splice it in place, so
  // it must not be replaced by a copy.
  if (session.kind === 'edt') return []
  return session.kind === 'table' ? session.document.fields : session.document.elements
}

export function locateNode(session: StructuredDesignerSession, nodeId: string): LocatedNode | undefined {
  // For a table the root id falls through to the field list and is not found there, so properties
  // of the table itself cannot be edited.
  if (nodeId === STRUCTURED_ROOT_NODE_ID && session.kind !== 'table') {
    const descriptors = session.kind === 'enum' ? AX_ENUM_PROPERTIES : AX_EDT_PROPERTIES
    return { properties: session.document.properties, descriptors }
  }
  const listed = listedNodes(session).find(({ id }) => id === nodeId)
  const descriptors = session.kind === 'table' ? AX_TABLE_FIELD_PROPERTIES : AX_ENUM_ELEMENT_PROPERTIES
  // The property bag is the node's own, not a copy: setting a property writes straight into it.
  return listed && { properties: listed.properties, descriptors, listed }
}

export function propertyValue(
  session: StructuredDesignerSession,
  { listed, properties }: LocatedNode,
  key: string,
): PropertyValue | undefined {
  // The name of an enum or EDT itself reads as undefined, as listed is missing there. BaseType of
  // an EDT likewise comes from the document, not from the bag.
  if (key === 'Name') return listed?.name
  return key === 'BaseType' && session.kind === 'edt' ? session.document.baseType : properties[key]
}

function loadElement(root: XmlNode, record: MetadataRecord, openMeta: OpenMeta): LoadedElement | undefined {
  // The name in the text wins. The one from the caller is used if the text has none or an empty
  // one.
  const meta = { ...openMeta, targetElementName: record.name || openMeta.targetElementName }
  switch (record.type) {
    case 'AxTable':
      return { kind: 'table', ...loadTableDocument(root, { ...meta, targetKind: 'table' }) }
    case 'AxEnum':
      return { kind: 'enum', ...loadEnumDocument(root, { ...meta, targetKind: 'enum' }) }
    case 'AxEdt':
      return { kind: 'edt', ...loadEdtDocument(root, record, { ...meta, targetKind: 'edt' }) }
    default:
      return undefined
  }
}

function unsupportedReason(type: string): string {
  if (type === 'AxTableExtension') return 'the table designer does not support AxTableExtension'
  const isClass = type === 'AxClass' || type === 'AxClassExtension'
  return isClass
    ? `no designer for ${type} — classes are edited as source`
    : `no designer for ${type} elements`
}

/**
 * The root comes from the session, not from the text read at open, so raw changes made by commands
 * are included.
 */
function mergeDocument(session: StructuredDesignerSession): XmlNode {
  if (session.kind === 'table') return mergeTableDocument(session, session.root)
  return session.kind === 'enum'
    ? mergeEnumDocument(session, session.root)
    : mergeEdtDocument(session, session.root)
}
