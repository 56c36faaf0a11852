// The places where an element names its own parts. They decide what changes when a part is renamed or deleted.
import { sameName } from '@tarn-forge/common/model-rules'
import { ownText } from '../form-structure'
import { isChildTag, isNode, type XmlNode, type XmlValue } from '../object-tree'

/**
 * A kind of part. Parts of different kinds can have the same name. A "column" is a control as the grid around it names
 * it. Other controls can have the names of the fields by which some grids are grouped.
 */
export type PartKind = 'dataSource' | 'control' | 'column' | 'field' | 'index' | 'relation'

/** By their old names in lower case, the new names of parts of one kind. Deleted parts have none. */
export interface NameChange {
  kind: PartKind
  names: ReadonlyMap<string, string | undefined>
}

export interface NamePlace {
  kind: PartKind
  /**
   * What happens when the part is deleted: the property is cleared, the whole element that has the property is
   * removed, or nothing, because the element can't do without a name. What is kept is then reported.
   */
  onDelete: 'clear' | 'remove' | 'keep'
  /** The place counts only if this returns true for the elements that enclose the value, the outermost first. */
  isOwn?(path: readonly XmlNode[]): boolean
}

/** The related table is the table itself, so a relation or delete action names its own parts. */
const isOwnTable = (tableTag: string) => (path: readonly XmlNode[]) =>
  path.some((element) => {
    const table = ownText(element[tableTag])
    return table !== undefined && sameName(table, ownText(path[0]?.Name) ?? '')
  })

const clear = (kind: PartKind): NamePlace => ({ kind, onDelete: 'clear' })
const remove = (kind: PartKind): NamePlace => ({ kind, onDelete: 'remove' })
const keep = (kind: PartKind): NamePlace => ({ kind, onDelete: 'keep' })

const DESIGN: Record<string, NamePlace> = {
  DataSource: clear('dataSource'),
  TitleDataSource: clear('dataSource'),
  WorkflowDataSource: clear('dataSource'),
  DefaultAction: clear('control'),
  NewRecordAction: clear('control'),
}

/** By tag, the properties that name a part of the same element. */
const PLACES: Record<string, Record<string, NamePlace>> = {
  Design: DESIGN,
  AxFormDesign: DESIGN,
  AxFormControl: {
    DataSource: keep('dataSource'),
    FilterDataSource: clear('dataSource'),
    HyperLinkDataSource: clear('dataSource'),
    PresenceDataSource: clear('dataSource'),
    DefaultAction: clear('control'),
    GroupBy: clear('column'),
  },
  AxFormDataSource: { JoinSource: keep('dataSource') },
  AxFormReferencedDataSource: { JoinSource: keep('dataSource') },
  AxFormDataSourceRootLink: { Name: remove('dataSource') },
  AxFormPartReference: { DataSource: clear('dataSource') },
  // The methods of data sources and controls, in the form's source code.
  DataSource: { Name: remove('dataSource') },
  Control: { Name: remove('control') },

  AxTable: {
    TitleField1: clear('field'),
    TitleField2: clear('field'),
    CountryRegionContextField: clear('field'),
    InstanceRelationType: keep('field'),
    ClusteredIndex: clear('index'),
    PrimaryIndex: clear('index'),
    ReplacementKey: clear('index'),
  },
  AxTableField: {
    AliasFor: clear('field'),
    CorrectionFlagField: clear('field'),
    CountryRegionContextField: clear('field'),
    CurrencyCodeField: clear('field'),
    CurrencyDateField: clear('field'),
    RelationContext: clear('relation'),
  },
  AxTableFieldGroupField: { DataField: remove('field') },
  AxTableIndexField: { DataField: remove('field') },
  AxTableRelation: { Index: { ...clear('index'), isOwn: isOwnTable('RelatedTable') } },
  AxTableRelationConstraint: {
    Field: remove('field'),
    RelatedField: { ...remove('field'), isOwn: isOwnTable('RelatedTable') },
  },
  AxTableMappingConnection: { MapFieldTo: clear('field') },
  AxTableDeleteAction: { Relation: { ...remove('relation'), isOwn: isOwnTable('Table') } },
  AxStateMachine: { DataField: keep('field') },
}

/** The settings of extension controls that name a part of the form. */
const SETTINGS = new Map<string, PartKind>([
  ['parmDataSourceName', 'dataSource'],
  ['parmDataSource', 'dataSource'],
  ['parmTargetDataSourceName', 'dataSource'],
  ['dataSource', 'dataSource'],
  ['ExpressionDataSource', 'dataSource'],
  ['targetControlName', 'control'],
  ['defaultColumnName', 'control'],
  ['targetName', 'control'],
])

/** The parts that mean nothing without the entries of a list. They go with the last entry. */
const LIST_OWNERS: Record<string, { list: string; kind?: PartKind }> = {
  AxTableIndex: { list: 'Fields', kind: 'index' },
  AxTableFullTextIndex: { list: 'Fields' },
  AxTableRelation: { list: 'Constraints', kind: 'relation' },
}

/** The lists that the designers hold as nodes, each with its own XML. */
const NODE_LISTS: Record<string, readonly string[]> = {
  AxForm: ['Design', 'Designs', 'DataSources'],
  AxTable: ['Fields'],
}

/** Follows the name of a field with an array type in a reference to one of its elements. */
export const ARRAY_INDEX = /\[\d+\]$/

/** Returns the place at which an element of this tag has the property, if that names a part. */
export function namePlaceOf(tag: string, key: string): NamePlace | undefined {
  return PLACES[tag]?.[key]
}

/** Returns what a setting of an extension control names, if that is a part of the form. */
export function settingPlace(extension: string, setting: string): NamePlace | undefined {
  // A form part names the menu item that it shows.
  const kind = extension === 'FormPartControl' ? undefined : SETTINGS.get(setting)
  return kind && clear(kind)
}

/** Returns the properties and settings that name a part of this kind wherever they occur. */
export function propertiesNaming(kind: PartKind): string[] {
  const properties = Object.values(PLACES).flatMap((places) =>
    Object.keys(places).filter((key) => key !== 'Name' && places[key]!.kind === kind && !places[key]!.isOwn),
  )
  // Most target names are those of menu items, which form parts show.
  const settings = [...SETTINGS.keys()].filter((key) => SETTINGS.get(key) === kind && key !== 'targetName')
  return [...new Set([...properties, ...settings])]
}

/** Returns the new name for a text, "" if the part that it names was deleted, or undefined if it names another one. */
export function renamed({ kind, names }: NameChange, text: string): string | undefined {
  const [index = ''] = (kind === 'field' && ARRAY_INDEX.exec(text)) || []
  const oldName = text.slice(0, text.length - index.length).toLowerCase()
  if (oldName === '' || !names.has(oldName)) return undefined
  const newName = names.get(oldName)
  return newName === undefined ? '' : newName + index
}

/**
 * Returns an element in which every reference has followed a change of names, or null if the element goes with the
 * part. What is unchanged is shared with the original. `emptied` receives the parts that went for lack of content.
 */
export function followNames(
  tag: string,
  element: XmlNode,
  change: NameChange,
  emptied: NameChange[] = [],
  ancestors: readonly XmlNode[] = [],
): XmlNode | null {
  const path = [...ancestors, element]
  const heldByNodes = ancestors.length === 0 ? NODE_LISTS[tag] : undefined
  const changed: XmlNode = {}
  for (const [key, value] of Object.entries(element)) {
    if (value === undefined || !isChildTag(key) || heldByNodes?.includes(key)) continue
    const place = placeAt(tag, key, path)
    if (!place) {
      const followed = followInside(key, value, change, emptied, path)
      if (followed !== value) changed[key] = followed
      continue
    }
    const name = place.kind === change.kind ? renamed(change, ownText(value) ?? '') : undefined
    if (name === undefined) continue
    if (name !== '') changed[key] = withText(value, name)
    else if (place.onDelete === 'remove') return null
    else if (place.onDelete === 'clear') changed[key] = undefined
  }
  const keys = Object.keys(changed)
  if (keys.length === 0) return element
  const owner = LIST_OWNERS[tag]
  if (owner && owner.list in changed && isEmpty(changed[owner.list])) {
    const name = ownText(element.Name)?.toLowerCase()
    if (owner.kind && name) emptied.push({ kind: owner.kind, names: new Map([[name, undefined]]) })
    return null
  }
  const result = { ...element, ...changed }
  for (const key of keys) if (result[key] === undefined) delete result[key]
  return result
}

/** Calls `visit` for every reference of one kind in an element, with the elements that enclose it. */
export function visitNames(
  tag: string,
  element: XmlNode,
  kind: PartKind,
  visit: (name: string, place: NamePlace, key: string, path: readonly XmlNode[]) => void,
  ancestors: readonly XmlNode[] = [],
) {
  const path = [...ancestors, element]
  const heldByNodes = ancestors.length === 0 ? NODE_LISTS[tag] : undefined
  for (const [key, value] of Object.entries(element)) {
    if (!isChildTag(key) || heldByNodes?.includes(key)) continue
    const place = placeAt(tag, key, path)
    const name = place?.kind === kind ? ownText(value) : undefined
    if (place && name) visit(name, place, key, path)
    else if (!place)
      for (const child of [value].flat()) if (isNode(child)) visitNames(key, child, kind, visit, path)
  }
}

function placeAt(tag: string, key: string, path: readonly XmlNode[]): NamePlace | undefined {
  if (tag === 'AxFormControlExtensionProperty' && key === 'Value') {
    const extension = path.findLast((element) => element.ExtensionProperties !== undefined)
    return settingPlace(ownText(extension?.Name) ?? '', ownText(path.at(-1)?.Name) ?? '')
  }
  const place = namePlaceOf(tag, key)
  return place?.isOwn?.(path) === false ? undefined : place
}

/** Follows a change in the elements of one tag. A list that loses all of its elements becomes an empty element. */
function followInside(
  tag: string,
  value: XmlValue,
  change: NameChange,
  emptied: NameChange[],
  path: readonly XmlNode[],
): XmlValue | undefined {
  const items = [value].flat()
  let isChanged = false
  const followed = items.flatMap((item): XmlValue[] => {
    const result = isNode(item) ? followNames(tag, item, change, emptied, path) : item
    if (result !== item) isChanged = true
    if (result === null) return []
    return [isNode(result) && result !== item && Object.keys(result).length === 0 ? '' : result]
  })
  if (!isChanged) return value
  if (followed.length === 0) return undefined
  return Array.isArray(value) ? followed : followed[0]
}

function isEmpty(value: XmlValue | undefined): boolean {
  return !isNode(value) || !Object.keys(value).some(isChildTag)
}

function withText(value: XmlValue, text: string): XmlValue {
  if (!isNode(value)) return text
  return value.__cdata === undefined ? { ...value, '#text': text } : { ...value, __cdata: text }
}
