import { EDT_TYPES, enumContainer, type MetadataRecord, type MethodEntry, nodesOf } from './metadata-record'
import { isNode, parseXml, textOf, XMLNS_I, type XmlNode, type XmlValue } from './object-tree'
import { XmlError } from './scan-xml'
import { spliceDocument } from './splice-document'
import { rootOf, serializeDocument } from './write-xml'

/** The document's text: the stored one with just the differences, or a new one where that can't be. */
export function emitDocument(tree: XmlNode, storedText?: string): string {
  return (storedText ? spliceDocument(storedText, tree) : null) ?? serializeDocument(tree)
}

/** The record's XML text. Fails for a record without an element, such as one read from broken text. */
export function writeMetadata(record: MetadataRecord): string {
  if (record.type === 'AxClass' || record.type === 'AxClassExtension') return writeClass(record)
  if (record.type === 'AxEnum') return writeEnum(record)
  if (record.type === 'AxEdt') return writeEdt(record)
  return writeTree(record)
}

function writeClass(record: MetadataRecord): string {
  const tree = buildClassDocument(record)
  return (record.sourceText ? spliceDocument(record.sourceText, tree, true) : null) ?? serializeDocument(tree)
}

function writeEnum(record: MetadataRecord): string {
  return emitDocument(buildEnumDocument(record), record.sourceText)
}

function writeEdt(record: MetadataRecord): string {
  return emitDocument(buildEdtDocument(record), record.sourceText)
}

function writeTree({ raw, sourceText }: MetadataRecord): string {
  if (raw && rootOf(raw)) return emitDocument(raw, sourceText)
  // Anything written now would take the place of a file that nobody could read.
  let reason = 'it has no tree with one root element'
  try {
    if (sourceText) parseXml(sourceText)
  } catch (error) {
    if (!(error instanceof XmlError)) throw error
    reason = `its stored text is not readable XML: ${error.message} at ${error.place}`
  }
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

/** The tree of a class, with no more in it than the record knows. */
export function buildClassDocument({ name, declaration, methods, sourceText }: MetadataRecord): XmlNode {
  const code: XmlNode = {}
  if (declaration != null) code.Declaration = { __cdata: declaration }
  if (methods?.length) code.Methods = { Method: methods.map(buildMethod) }
  else if (methods || !sourceText) code.Methods = ''
  const root = { '@_xmlns:i': XMLNS_I, Name: name }
  // An empty element would mean that a stored class has no code any more.
  return { AxClass: Object.keys(code).length > 0 ? { ...root, SourceCode: code } : root }
}

/** A record from outside may name a method and leave out its source: then the stored one stays. */
function buildMethod({ name, source }: MethodEntry): XmlNode {
  return source == null ? { Name: name } : { Name: name, Source: { __cdata: source } }
}

/** The tree of an enum. A value that it had already keeps what the record doesn't know of it. */
export function buildEnumDocument({ name, elements, raw }: MetadataRecord): XmlNode {
  const root: XmlNode = isNode(raw?.AxEnum) ? { ...raw.AxEnum } : { '@_xmlns:i': XMLNS_I }
  setText(root, 'Name', name)
  const [container, item] = enumContainer(root)
  if (elements) {
    root[container] = replaceNamed(root[container], item, elements, (node, { value, label }) => {
      setText(node, 'Value', value)
      setText(node, 'Label', label)
    })
  }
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
  setText(root, 'Name', name)
  setText(root.StringSize === undefined ? properties : root, 'StringSize', stringSize)
  setText(root.Label === undefined ? properties : root, 'Label', label)
  return { AxEdt: root }
}

/** A container with one element per entry. An element that was stored under the entry's name goes on from there. */
function replaceNamed<Entry extends { name: string }>(
  container: XmlValue | undefined,
  tag: string,
  entries: Entry[],
  fill: (element: XmlNode, entry: Entry) => void,
): XmlNode {
  const nodes = nodesOf(container, tag).reverse() // so that the first of a name wins
  const stored = new Map(nodes.map((element) => [textOf(element.Name), element]))
  const elements = entries.map((entry) => {
    const element = { ...stored.get(entry.name) }
    setText(element, 'Name', entry.name)
    fill(element, entry)
    return element
  })
  return { ...(isNode(container) && container), [tag]: elements }
}

/** Sets or removes a child's text. A child that says the same already stays in the form it was stored in. */
function setText(node: XmlNode, tag: string, text: string | undefined) {
  if (text === undefined) delete node[tag]
  else if (node[tag] === undefined || textOf(node[tag]) !== text) node[tag] = text
}
