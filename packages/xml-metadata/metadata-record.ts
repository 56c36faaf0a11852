import { isNode, parseXml, textOf, type XmlNode, type XmlValue } from './object-tree'
import { XmlError } from './scan-xml'

/** The typed form of one element document. */
export interface MetadataRecord {
  /** "AxClass", "AxClassExtension", another root's tag, or "Unknown". */
  type: string
  name: string
  /** Always set for classes; set for other elements only if they have methods. */
  methods?: MethodEntry[]
  declaration?: string
  /** The values of an enum. */
  elements?: EnumElement[]
  /** The base type of an extended data type, "unknown" when it names none. */
  baseType?: string
  stringSize?: string
  label?: string
  /** The whole document's tree; classes have none. */
  raw?: XmlNode
  /** The text that the record was read from; the writers change only what differs from it. */
  sourceText?: string
}

export interface MethodEntry {
  name: string
  source: string
  /** The lower-cased modifiers that the source begins with; derived on reading, never written. */
  modifiers?: string[]
}

export interface EnumElement {
  name: string
  value?: string
  label?: string
}

export const EDT_TYPES: Record<string, string> = {
  AxEdtString: 'string',
  AxEdtInt: 'int',
  AxEdtInt64: 'int64',
  AxEdtReal: 'real',
  AxEdtDate: 'date',
  AxEdtUtcDateTime: 'utcdatetime',
  AxEdtTime: 'time',
  AxEdtEnum: 'enum',
  AxEdtGuid: 'guid',
  AxEdtContainer: 'container',
}
export const EDT_BASE_TYPES: readonly string[] = Object.values(EDT_TYPES)

/** Returns the tags of an enum's value list and of its items. Older files use different tags. */
export function enumContainer(root: XmlNode): readonly [container: string, item: string] {
  const held = ENUM_CONTAINERS.filter(([container]) => isNode(root[container]))
  return (
    held.find(([container, item]) => nodesOf(root[container], item).length > 0) ??
    held[0] ??
    ENUM_CONTAINERS[0]
  )
}

const ENUM_CONTAINERS = [
  ['EnumValues', 'AxEnumValue'],
  ['EnumElements', 'AxEnumElement'],
] as const

/** Reads an element document. Text that can't be read gives a record of type "Unknown" with an empty tree. */
export function readMetadata(text: string): MetadataRecord {
  try {
    return { ...readTree(parseXml(text)), sourceText: text }
  } catch (error) {
    if (error instanceof XmlError) return { type: 'Unknown', name: '', raw: {}, sourceText: text }
    throw error
  }
}

/** The record of a document's tree. */
export function readTree(raw: XmlNode): MetadataRecord {
  const [type = '', ...others] = Object.keys(raw)
  const root = raw[type]
  if (others.length > 0 || !ROOTS.has(type) || !isNode(root)) return { type: 'Unknown', name: '', raw }
  const name = textOf(root.Name)
  if (type === 'AxEnum') return { type, name, elements: readEnumElements(root), raw }
  if (type === 'AxEdt') return { type, name, ...readEdt(root), raw }

  const code = isNode(root.SourceCode) ? root.SourceCode : {}
  const methods = readMethods(code)
  const declaration = code.Declaration === undefined ? {} : { declaration: textOf(code.Declaration) }
  if (type === 'AxClass') {
    const isExtension =
      /_extension$/i.test(name) || methods.some(({ source }) => source.includes('ExtensionOf('))
    return { type: isExtension ? 'AxClassExtension' : 'AxClass', name, methods, ...declaration }
  }
  return { type, name, ...(methods.length > 0 && { methods }), ...declaration, raw }
}

const ROOTS = new Set(
  (
    'AxClass AxEnum AxEdt AxTable AxTableExtension AxEnumExtension AxEdtExtension AxMenu AxMenuItemDisplay ' +
    'AxMenuItemAction AxMenuItemOutput AxQuery AxView AxMap AxDataEntityView AxReport AxSecurityRole ' +
    'AxSecurityPrivilege AxSecurityDuty AxService AxForm AxFormExtension'
  ).split(' '),
)

const MODIFIERS = new Set(
  'public private protected internal static final abstract display edit server client'.split(' '),
)

function readMethods(code: XmlNode): MethodEntry[] {
  return nodesOf(code.Methods, 'Method').map((method) => {
    const source = textOf(method.Source)
    const modifiers = readModifiers(source)
    return { name: textOf(method.Name), source, ...(modifiers.length > 0 && { modifiers }) }
  })
}

function readModifiers(source: string): string[] {
  const modifiers: string[] = []
  for (const [word] of source.matchAll(/\S+/g)) {
    if (!MODIFIERS.has(word.toLowerCase())) break
    modifiers.push(word.toLowerCase())
  }
  return modifiers
}

function readEnumElements(root: XmlNode): EnumElement[] {
  const [container, item] = enumContainer(root)
  return nodesOf(root[container], item).map((element) => ({
    name: textOf(element.Name),
    ...(element.Value !== undefined && { value: textOf(element.Value) }),
    ...(element.Label !== undefined && { label: textOf(element.Label) }),
  }))
}

function readEdt(root: XmlNode): Pick<MetadataRecord, 'baseType' | 'stringSize' | 'label'> {
  const type = root['@_i:type']
  const named = typeof type === 'string' && Object.hasOwn(EDT_TYPES, type) ? type : undefined
  // An older form has the type as a child, and the properties in it.
  const children = Object.keys(root).filter((key) => Object.hasOwn(EDT_TYPES, key))
  const child = children.map((key) => root[key]).find(isNode)
  const baseType = EDT_TYPES[named ?? children[0] ?? ''] ?? 'unknown'
  const stringSize = root.StringSize ?? child?.StringSize
  const label = root.Label ?? child?.Label
  return {
    baseType,
    ...(stringSize !== undefined && { stringSize: textOf(stringSize) }),
    ...(label !== undefined && { label: textOf(label) }),
  }
}

/** The elements of one tag in a container. Empty ones are strings in the tree and are left out. */
export function nodesOf(container: XmlValue | undefined, tag: string): XmlNode[] {
  return isNode(container) ? [container[tag] ?? []].flat().filter(isNode) : []
}
