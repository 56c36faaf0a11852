// Lets a form's references to a data source follow when it is renamed.
import { sameName } from '@tarn-forge/common/model-rules'
import { ownText } from '../../form-structure'
import { nodesOf } from '../../metadata-record'
import { isNode, type XmlNode, type XmlValue } from '../../object-tree'
import type { SetPropertyCommand } from '../commands'
import type { CanvasDocument, CanvasNode, PropertyValue } from '../document'
import type { RenamedNode } from '../names'
import { readDataSources } from './form-control-tree'
import type { FormDesignerSession } from './form-designer-session'
import { collectSubtrees, FORM_DESIGN_NODE_ID, findNode, nodeName } from './form-nodes'
import { descriptorsByKey } from './form-widgets'

/** By their stored name in lower case, the current names of the renamed data sources. */
type NewNames = ReadonlyMap<string, string>

/** The properties by which controls, parts, the design and other data sources name a data source. */
const REFERENCES = new Set([
  'DataSource',
  'FilterDataSource',
  'HyperLinkDataSource',
  'JoinSource',
  'PresenceDataSource',
  'TitleDataSource',
  'WorkflowDataSource',
])

/** Returns the commands that put the new name into the properties that the inspector shows. */
export function referenceCommands(
  { document, registry }: FormDesignerSession,
  dataSource: CanvasNode,
  newName: PropertyValue,
): SetPropertyCommand[] {
  const oldName = nodeName(dataSource)
  const nodes = collectSubtrees(document, [FORM_DESIGN_NODE_ID, ...document.rootIds])
  return nodes.flatMap((node) => {
    const widget = node.origin === 'extension' ? undefined : registry.get(node.type)
    const descriptors = widget ? [...descriptorsByKey(widget).values()] : []
    return descriptors.flatMap(({ key, kind }): SetPropertyCommand[] => {
      const previousValue = node.properties[key]
      const name = previousValue ?? ownText(node.opaque?.raw[key])
      const isReference = kind === 'datasource-reference' && name && sameName(`${name}`, oldName)
      return isReference
        ? [{ type: 'set-property', nodeId: node.id, key, value: newName, previousValue }]
        : []
    })
  })
}

/** Returns the data sources whose names differ from those in the file. */
export function renamedDataSources({
  document,
  fileRaw,
}: Pick<FormDesignerSession, 'document' | 'fileRaw'>): RenamedNode[] {
  const stored = isNode(fileRaw.AxForm) ? readDataSources(fileRaw.AxForm) : []
  return stored.flatMap(({ name: oldName = '' }, index) => {
    const node = findNode(document, `ds${index}`)
    const newName = node && nodeName(node)
    return newName && oldName && newName !== oldName ? { nodeId: node.id, oldName, newName } : []
  })
}

export function newNamesOf(renamed: readonly RenamedNode[]): NewNames {
  return new Map(renamed.map(({ oldName, newName }) => [oldName.toLowerCase(), newName]))
}

/** Returns the document with the new names in the raw XML of its nodes. */
export function withNewNames(document: CanvasDocument, names: NewNames): CanvasDocument {
  if (names.size === 0) return document
  const nodes = Object.entries(document.nodes).map(([id, node]) => {
    const { opaque } = node
    return [id, opaque ? { ...node, opaque: { ...opaque, raw: renameIn(opaque.raw, names) } } : node] as const
  })
  return { ...document, nodes: Object.fromEntries(nodes) }
}

/** Returns the file's tree with the new names in the parts that the designer doesn't model: its code and its parts. */
export function withNewNamesInCode(fileRaw: XmlNode, names: NewNames): XmlNode {
  const form = fileRaw.AxForm
  if (names.size === 0 || !isNode(form)) return fileRaw
  const renamed = { ...form }
  if (form.Parts !== undefined) renamed.Parts = renameValue(form.Parts, names)
  const code = form.SourceCode
  if (isNode(code) && isNode(code.DataSources)) {
    const DataSource = nodesOf(code.DataSources, 'DataSource').map((methods) => {
      const name = names.get((ownText(methods.Name) ?? '').toLowerCase())
      return name === undefined ? methods : { ...methods, Name: name }
    })
    if (DataSource.length > 0) {
      renamed.SourceCode = { ...code, DataSources: { ...code.DataSources, DataSource } }
    }
  }
  return { ...fileRaw, AxForm: renamed }
}

function renameValue(value: XmlValue, names: NewNames): XmlValue {
  if (Array.isArray(value)) return value.map((item) => renameValue(item, names))
  return isNode(value) ? renameIn(value, names) : value
}

function renameIn(element: XmlNode, names: NewNames): XmlNode {
  const renamed: XmlNode = {}
  // A control of another kind has its data source among its settings.
  const isSetting = /DataSource$/i.test(ownText(element.Name) ?? '') && element.Value !== undefined
  for (const [key, value] of Object.entries(element)) {
    const isReference = REFERENCES.has(key) || (isSetting && key === 'Value')
    const name = isReference ? names.get((ownText(value) ?? '').toLowerCase()) : undefined
    if (name === undefined) renamed[key] = value === undefined ? value : renameValue(value, names)
    else renamed[key] = isNode(value) ? { ...value, '#text': name } : name
  }
  return renamed
}
