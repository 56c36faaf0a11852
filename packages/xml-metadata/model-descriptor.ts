import { truncate } from '@tarn-forge/common/truncate'
import {
  isChildTag,
  isNode,
  parseXml,
  textOf,
  XML_DECLARATION,
  XMLNS_I,
  type XmlNode,
  type XmlValue,
} from './object-tree'
import { XmlError } from './scan-xml'
import { escapeText, writeElement } from './write-xml'
import { emitDocument } from './writers'

export interface ModelDescriptor {
  /** The descriptor file's name without its extension; the `Name` element is ignored. */
  name: string
  displayName?: string
  description?: string
  /** Whether other models may customize this one: `Allow` or `DoNotAllow`. */
  customization?: string
  /** The package that the model belongs to. */
  module?: string
  publisher?: string
  layer?: string
  id?: string
  /** Major, minor, build and revision where present, joined by dots. */
  version?: string
  moduleReferences: string[]
}

export interface ModelDescriptorPatch {
  customization?: string
  description?: string
  displayName?: string
  id?: string
  layer?: string
  module?: string
  publisher?: string
  versionMajor?: string
  versionMinor?: string
  versionBuild?: string
  versionRevision?: string
  moduleReferences?: string[]
}

/** Far above any real descriptor. Every scan of the models reads all descriptors, so a damaged one must not take long. */
const MAX_LENGTH = 100_000
const MAX_SHOWN_TEXT = 40

/** Reads the text of the descriptor file at the path. Returns null if it isn't a descriptor. */
export function parseModelDescriptor(text: string, path: string): ModelDescriptor | null {
  if (text.length > MAX_LENGTH) return null
  const root = parseDescriptor(text, () => {})?.AxModelInfo
  if (!root) return null
  const field = (key: string, tag: string) => (textOf(root[tag]) === '' ? {} : { [key]: textOf(root[tag]) })
  const version = ['VersionMajor', 'VersionMinor', 'VersionBuild', 'VersionRevision']
    .map((tag) => textOf(root[tag]))
    .filter(Boolean)
    .join('.')
  return {
    name: path.replace(/^.*[\\/]/, '').replace(/\.[^.]*$/, ''),
    ...field('displayName', 'DisplayName'),
    ...field('description', 'Description'),
    ...field('customization', 'Customization'),
    ...field('module', 'ModelModule'),
    ...field('publisher', 'Publisher'),
    ...field('layer', 'Layer'),
    ...field('id', 'Id'),
    ...(version && { version }),
    moduleReferences: readReferences(root.ModuleReferences),
  }
}

/** Returns the content of a descriptor, or throws the reason why the text isn't a valid one. */
export function requireDescriptor(text: string): { AxModelInfo: XmlNode } {
  const tree = parseDescriptor(text, (error) => {
    throw new Error(`${error.message} at ${error.place}`, { cause: error })
  })
  if (!tree) throw new Error('the root element is not AxModelInfo')
  const stray = findTextBesideElements(tree.AxModelInfo)
  if (stray) throw new Error(`there is text between its elements: ${truncate(stray.trim(), MAX_SHOWN_TEXT)}`)
  return tree
}

/** The stored descriptor with the patched elements changed. Throws if the text isn't a valid descriptor. */
export function updateModelDescriptor(storedText: string, patch: ModelDescriptorPatch): string {
  const tree = requireDescriptor(storedText)
  const references = patch.moduleReferences && { ModuleReferences: referencesNode(patch.moduleReferences) }
  const root = { ...tree.AxModelInfo, ...Object.fromEntries(textElements(patch)), ...references }
  return emitDocument({ AxModelInfo: root }, storedText)
}

/** The text of a new descriptor, as the platform writes it. Without `moduleReferences` it has no such element. */
export function serializeModelDescriptor(input: ModelDescriptorPatch & { name: string }): string {
  const name = input.name.trim()
  if (!name) throw new Error('serializeModelDescriptor: model name is required')
  const texts = [...textElements(input), ...FIXED_TEXTS, ['Name', name]] as const
  const lists = [
    ['AppliedUpdates', ARRAYS],
    ['InternalsVisibleTo', ARRAYS],
    ['ModelReferences', referencesNode([])],
    ...(input.moduleReferences
      ? [['ModuleReferences', referencesNode(input.moduleReferences)] as const]
      : []),
  ] as const
  const layout = { newline: '\n', indent: '\t', unit: '\t', hasAttributeLines: () => true }
  const elements = [
    ...texts.map(([tag, text]) => `<${tag}>${escapeText(text)}</${tag}>`),
    ...lists.map(([tag, list]) => writeElement(tag, list, layout)),
  ]
  // Each string starts with its tag, so this sorts them by tag.
  const lines = elements.sort().map((element) => `\t${element}\n`)
  return `${XML_DECLARATION}\n<AxModelInfo xmlns:i="${XMLNS_I}">\n${lines.join('')}</AxModelInfo>`
}

const ARRAYS: XmlNode = { '@_xmlns:d2p1': 'http://schemas.microsoft.com/2003/10/Serialization/Arrays' }
const FIXED_TEXTS = [
  ['Locked', 'false'],
  ['SolutionId', '00000000-0000-0000-0000-000000000000'],
] as const
const TEXT_ELEMENTS = {
  customization: 'Customization',
  description: 'Description',
  displayName: 'DisplayName',
  id: 'Id',
  layer: 'Layer',
  module: 'ModelModule',
  publisher: 'Publisher',
  versionBuild: 'VersionBuild',
  versionMajor: 'VersionMajor',
  versionMinor: 'VersionMinor',
  versionRevision: 'VersionRevision',
} as const

function textElements(patch: ModelDescriptorPatch): [tag: string, text: string][] {
  return Object.entries(TEXT_ELEMENTS).flatMap(([field, tag]) => {
    const text = patch[field as keyof typeof TEXT_ELEMENTS]
    // The platform ends the lines of a text with CR LF; a form returns them with LF.
    return typeof text === 'string' ? [[tag, text.replace(/\r?\n/g, '\r\n')]] : []
  })
}

function readReferences(value: XmlValue | undefined): string[] {
  if (!isNode(value)) return []
  const keys = Object.keys(value).filter((key) => /^([^@]*:)?string$/.test(key))
  return keys.flatMap((key) => [value[key] ?? []].flat().map(textOf)).filter(Boolean)
}

function referencesNode(names: string[]): XmlNode {
  return names.length > 0 ? { ...ARRAYS, 'd2p1:string': names } : { ...ARRAYS, '@_i:nil': 'true' }
}

/** Some of a merge's conflict markers, such as "=======", are valid XML. */
function findTextBesideElements(value: XmlValue): string | undefined {
  if (Array.isArray(value)) return value.map(findTextBesideElements).find(Boolean)
  if (!isNode(value)) return undefined
  const tags = Object.keys(value).filter(isChildTag)
  if (tags.length === 0) return undefined
  const [text] = [value['#text'] ?? []].flat()
  return textOf(text) || findTextBesideElements(tags.map((tag) => value[tag]!))
}

function parseDescriptor(
  text: string,
  onError: (error: XmlError) => void,
): { AxModelInfo: XmlNode } | undefined {
  try {
    const { AxModelInfo } = parseXml(text)
    return isNode(AxModelInfo) ? { AxModelInfo } : undefined
  } catch (error) {
    if (!(error instanceof XmlError)) throw error
    onError(error)
    return undefined
  }
}
