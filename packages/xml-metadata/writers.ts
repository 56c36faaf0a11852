import {
  EDT_TYPES,
  enumContainer,
  type MetadataRecord,
  nodesOf,
  readMetadata,
  readTree,
} from './metadata-record'
import { findXmlError, isNode, textOf, withLineFeeds, XMLNS_I, type XmlNode } from './object-tree'
import { readStored, type StoredDocument, spliceDocument, spliceStored } from './splice-document'
import { isSameValue, rootOf, serializeDocument } from './write-xml'

/** Serializes a tree by splicing its changes into the stored text, or from scratch if that isn't possible. */
export function emitDocument(tree: XmlNode, storedText?: string, storedTree?: XmlNode): string {
  return (storedText ? spliceDocument(storedText, tree, storedTree) : null) ?? serializeDocument(tree)
}

/** The record's XML text. Fails for a record without an element, such as one read from broken text. */
export function writeMetadata(record: MetadataRecord): string {
  if (record.type === 'AxClass' || record.type === 'AxClassExtension') return writeClass(record)
  if (record.type === 'AxEnum') return writeEnum(record)
  if (record.type === 'AxEdt') return writeEdt(record)
  return writeTree(record)
}

function writeClass(record: MetadataRecord): string {
  const stored = record.sourceText ? readStored(record.sourceText) : null
  const tree = buildClassDocument(record, stored)
  return (stored && spliceStored(stored, tree)) ?? serializeDocument(tree)
}

function writeEnum(record: MetadataRecord): string {
  return emitDocument(buildEnumDocument(mergeEdits(record)), record.sourceText)
}

function writeEdt(record: MetadataRecord): string {
  return emitDocument(buildEdtDocument(mergeEdits(record)), record.sourceText)
}

function writeTree(record: MetadataRecord): string {
  const { raw, sourceText } = record
  const root = raw && rootOf(raw)
  if (root && isNode(root.value) && sourceText)
    return emitDocument({ [root.tag]: setCommonFields(root.value, mergeEdits(record)) }, sourceText)
  if (root) return emitDocument(raw, sourceText)
  // Writing anything here would overwrite a file that could not be parsed.
  const error = sourceText && findXmlError(sourceText)
  const reason = error
    ? `its stored text is not readable XML: ${error.message} at ${error.place}`
    : 'it has no tree with one root element'
  throw new Error(`the record can't be written, ${reason}`)
}

export {
  writeClass as writeAxClass,
  writeClass as writeAxClassExtension,
  writeEdt as writeAxEdt,
  writeEnum as writeAxEnum,
  writeTree as writeAxEdtExtension,
  writeTree as writeAxEnumExtension,
  writeTree as writeAxForm,
  writeTree as writeAxFormExtension,
  writeTree as writeAxMenu,
  writeTree as writeAxMenuItemAction,
  writeTree as writeAxMenuItemDisplay,
  writeTree as writeAxMenuItemOutput,
  writeTree as writeAxQuery,
  writeTree as writeAxReport,
  writeTree as writeAxSecurityDuty,
  writeTree as writeAxSecurityPrivilege,
  writeTree as writeAxSecurityRole,
  writeTree as writeAxService,
  writeTree as writeAxTable,
  writeTree as writeAxTableExtension,
  writeTree as writeAxView,
}

/**
 * A record exposes much of an element twice, in typed fields and in the raw tree, and either may be edited.
 * A field that still equals the source text's value takes its value from the tree.
 */
function mergeEdits(record: MetadataRecord): MetadataRecord {
  const { raw, sourceText } = record
  if (!raw || !sourceText) return record
  const before = readMetadata(sourceText)
  const now = readTree(raw)
  const fields = ['name', 'declaration', 'methods', 'elements', 'baseType', 'stringSize', 'label'] as const
  const untouched = fields.filter((field) => JSON.stringify(record[field]) === JSON.stringify(before[field]))
  return { ...record, ...Object.fromEntries(untouched.map((field) => [field, now[field]])) }
}

/** Builds a class's tree from the stored document and the record's fields. */
function buildClassDocument(record: MetadataRecord, stored: StoredDocument | null = null): XmlNode {
  const value = stored?.root.span.tag === 'AxClass' ? stored.root.value : undefined
  const root = isNode(value) ? value : { '@_xmlns:i': XMLNS_I, SourceCode: { Methods: '' } }
  return { AxClass: setCommonFields(root, record) }
}

/** The element with the record's name and X++ code. */
function setCommonFields(element: XmlNode, { name, declaration, methods }: MetadataRecord): XmlNode {
  const root = { ...element }
  if (name) setText(root, 'Name', name)
  const code = isNode(root.SourceCode) ? { ...root.SourceCode } : {}
  setCode(code, 'Declaration', declaration)
  setItems(code, 'Methods', 'Method', methods, (method, { source }) => setCode(method, 'Source', source))
  if (Object.keys(code).length > 0) root.SourceCode = code
  return root
}

/** Builds an enum's tree from the record's raw tree and its `elements`. */
function buildEnumDocument({ name, elements, raw }: MetadataRecord): XmlNode {
  const root: XmlNode = isNode(raw?.AxEnum) ? { ...raw.AxEnum } : { '@_xmlns:i': XMLNS_I, EnumValues: '' }
  if (name) setText(root, 'Name', name)
  const [container, item] = enumContainer(root)
  setItems(root, container, item, elements, (element, { value, label }) => {
    setText(element, 'Value', value)
    setText(element, 'Label', label)
  })
  return { AxEnum: root }
}

/** The tree of an extended data type, whose type is an attribute or, in an older form, a child. */
export function buildEdtDocument(record: MetadataRecord): XmlNode {
  const { name, baseType, stringSize, label, raw, sourceText } = record
  const type = Object.keys(EDT_TYPES).find((key) => EDT_TYPES[key] === baseType)
  const root: XmlNode = isNode(raw?.AxEdt) ? { ...raw.AxEdt } : { '@_xmlns:i': XMLNS_I }
  const hasAttribute = typeof root['@_i:type'] === 'string'
  const typeChild = hasAttribute ? undefined : Object.keys(root).find((key) => Object.hasOwn(EDT_TYPES, key))
  let properties = root
  if (typeChild) {
    properties = isNode(root[typeChild]) ? { ...root[typeChild] } : {}
    if (type) delete root[typeChild]
    root[type ?? typeChild] = properties
  } else if (type || !(hasAttribute || sourceText)) {
    root['@_i:type'] = type ?? 'AxEdtString'
  }
  if (name) setText(root, 'Name', name)
  setText(root.StringSize === undefined ? properties : root, 'StringSize', stringSize)
  setText(root.Label === undefined ? properties : root, 'Label', label)
  return { AxEdt: root }
}

/** Sets a list to one element per entry. An existing element, even a renamed one, keeps its other children. */
function setItems<Entry extends { name: string }>(
  parent: XmlNode,
  list: string,
  tag: string,
  entries: Entry[] | undefined,
  fill: (element: XmlNode, entry: Entry) => void,
) {
  if (!entries) return
  const stored = nodesOf(parent[list], tag)
  const storedByName = new Map(stored.toReversed().map((element) => [textOf(element.Name), element]))
  const names = new Set(entries.map(({ name }) => name))
  const elements = entries.map((entry, index) => {
    const storedName = textOf(stored[index]?.Name)
    const isInPlace =
      entries.length === stored.length && (storedName === entry.name || !names.has(storedName))
    const element = { ...(isInPlace ? stored[index] : storedByName.get(entry.name)) }
    if (entry.name) setText(element, 'Name', entry.name)
    fill(element, entry)
    return element
  })
  // Stored lists may hold more than records do, such as elements without content.
  if (isSameValue({ [tag]: elements }, { [tag]: stored })) return
  parent[list] = { ...(isNode(parent[list]) && parent[list]), [tag]: elements }
}

/** Sets or removes a child's text. A child that already has this text keeps its stored form. */
function setText(node: XmlNode, tag: string, text: string | undefined) {
  if (text == null) delete node[tag]
  else if (node[tag] === undefined || textOf(node[tag]) !== text) node[tag] = text
}

/** Sets a child's X++ code. Records from outside may leave out what they don't change. */
function setCode(node: XmlNode, tag: string, code: string | undefined) {
  const stored = node[tag]
  if (code == null || textOf(stored) === withLineFeeds(code)) return
  node[tag] = isNode(stored) ? { ...stored, '#text': undefined, __cdata: code } : { __cdata: code }
}
