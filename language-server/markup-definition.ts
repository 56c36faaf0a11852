import { canonicalFileUriKey } from '@tarn-forge/common/canonical-file-uri'
import { LineStarts } from '@tarn-forge/common/line-starts'
import { findElements } from '@tarn-forge/metadata-index'
import {
  dataSourceBeside,
  METHOD_PROPERTIES,
  tableOfDataSource,
} from '@tarn-forge/metadata-index/data-bindings'
import { type Element, type ElementPart, readElement } from '@tarn-forge/metadata-index/element-xml'
import { namedElementTypes, RECORD_TYPES } from '@tarn-forge/xml-metadata/named-elements'
import type { Location } from 'vscode-languageserver/node'
import { elementDeclarations } from './element-declarations'
import { formPartNamed, startOfPartMethods } from './form-part'
import { type MarkupProperty, propertyAt } from './markup-property'
import {
  indexedMembers,
  isSameName,
  type Member,
  membersOf,
  membersOfExtensions,
  ownersNamed,
  partMember,
} from './members'
import type { OpenDocument } from './parsed-documents'
import { isInGrid, namedPart, type PartReference } from './property-references'
import { locationOf, readIndexedFile, type WorkspaceIndex } from './workspace'

/** A property in the XML of an open element. */
interface Place {
  uri: string
  text: string
  property: MarkupProperty
  element: Element
  /** The name of the element or, in an extension, of the extended one. */
  elementName: string
  workspace: WorkspaceIndex
}

/**
 * Returns where the name at an offset in an element's markup is declared, according to the property that has it.
 * Returns null if the property doesn't refer to anything.
 */
export function findInMarkup(
  document: OpenDocument,
  offset: number,
  workspace: WorkspaceIndex,
): Location[] | null {
  const place = placeAt(document, offset, workspace)
  if (!place) return null
  const { name, value, start } = place.property
  // The parts of a label's id can have the names of elements.
  if (value.startsWith('@')) return []
  if (METHOD_PROPERTIES.has(name)) return firstLocation(boundMethods(place))
  const part = namedPart(place.property)
  if (part) return firstLocation(partsNamed(place, part))
  const types = namedElementTypes(place.property)
  if (types) {
    // The name of an extension is that of the extended element, a dot, and a suffix.
    const elements = types.map((type) =>
      elementDeclarations(workspace, value.replace(/\..*/, ''), (other) => other === type),
    )
    const found = elements.find(({ length }) => length > 0) ?? []
    return found.flatMap(({ locate }) => locate() ?? [])
  }
  if (name !== 'Name') return null
  // The part is declared here.
  return [locationAt(place.uri, place.text, start, value)]
}

/** Returns the field of a table or view to which the markup at an offset refers; null if there is none. */
export function fieldNamedInMarkup(
  document: OpenDocument,
  offset: number,
  workspace: WorkspaceIndex,
): Member | null {
  const place = placeAt(document, offset, workspace)
  const part = place && namedPart(place.property)
  if (part?.kind !== 'field' && part?.kind !== 'column') return null
  for (const member of partsNamed(place!, part)) return member.kind === 'field' ? member : null
  return null
}

function placeAt(document: OpenDocument, offset: number, workspace: WorkspaceIndex): Place | null {
  const text = document.getText()
  const property = modifiedProperty(propertyAt(text, offset))
  const element = property && readElement(text)
  // A text, such as the query of a report, can contain a name.
  if (!element || !/^@?[\w.:[\]]+$/.test(property.value)) return null
  return {
    uri: document.uri,
    text,
    property,
    element,
    elementName: element.name.replace(/\..*/, ''),
    workspace,
  }
}

/** Extensions list the properties that they change by name and value. */
function modifiedProperty(property: MarkupProperty | null): MarkupProperty | null {
  const [owner] = property?.path ?? []
  if (property?.name !== 'Value' || owner?.tag !== 'AxPropertyModification') return property
  return { ...property, name: owner.valueOf('Name') }
}

function firstLocation(members: Iterable<Pick<Member, 'locate'>>): Location[] {
  for (const { locate } of members) {
    const location = locate()
    if (location) return [location]
  }
  return []
}

/** Yields the parts that a reference can mean, the likeliest first. */
function* partsNamed(place: Place, { kind, name }: PartReference): Generator<Member, void, void> {
  const { workspace, element, elementName, property } = place
  if (kind === 'column') {
    for (const control of partsNamed(place, { kind: 'control', name })) {
      if (isColumn(place, control.locate())) yield control
    }
    yield* partsNamed(place, { kind: 'field', name })
    return
  }
  const isWanted =
    kind === 'field'
      ? (member: Member) => member.kind === 'field'
      : ({ partType = '' }: Member) => partType.toLowerCase().endsWith(kind.toLowerCase())
  const type = element.type.replace(/Extension$/, '')
  // The open text can have parts that aren't in the index yet.
  const own = element.parts.flatMap((part) =>
    isSameName(part.name, name)
      ? partMember(part.name, part.type, elementName, () => locateInText(place, part))
      : [],
  )
  if (kind === 'dataSource' || kind === 'control') {
    yield* own.filter(isWanted)
    const query = property.path.at(-1)!.valueOf('Query')
    const others = [
      ...ownersNamed(workspace, elementName, [type]),
      ...(query ? ownersNamed(workspace, query, ['AxQuery']) : []),
    ]
    for (const other of others) yield* [...indexedMembers(workspace, other, name)].filter(isWanted)
    return
  }
  for (const table of tablesAt(place)) {
    if (isSameName(table, elementName) && RECORD_TYPES.includes(type)) yield* own.filter(isWanted)
    yield* [...membersOf(workspace, [], table, name)].filter(isWanted)
  }
}

/** Whether a control is in the grid of a property. An extension can change the property without having the grid. */
function isColumn({ uri, text, property }: Place, control: Location | null): boolean {
  if (property.path[0]!.tag === 'AxPropertyModification') return true
  if (!control || canonicalFileUriKey(control.uri) !== canonicalFileUriKey(uri)) return false
  const { line, character } = control.range.start
  return isInGrid(property, new LineStarts(text).offsetAt(line, character))
}

/** Returns the tables that can have the part that a property names, the likeliest first. */
function tablesAt({ workspace, text, elementName, property }: Place): string[] {
  const { name, path } = property
  const [owner] = path
  const nearest = (property: string) =>
    path.map((element) => element.valueOf(property)).find((value) => value !== '')
  const tablesOf = (dataSource: string | undefined) => {
    const readFile = (file: string) => readIndexedFile(workspace, file)
    return (dataSource && tableOfDataSource(workspace.index, text, readFile, dataSource)) || []
  }
  const dataSource = dataSourceOf(property)
  if (dataSource) return [tablesOf(dataSource)].flat()
  const joined = owner!.valueOf('JoinDataSource')
  if (joined) {
    const tables = [tablesOf(joined), nearest('Table') ?? []]
    return (name === 'RelatedField' ? tables.reverse() : tables).flat()
  }
  if (owner!.tag === 'AxTableMappingConnection') {
    // Both tables and maps declare which field of a map stands for which field of a table.
    const isOwn = path.at(-1)!.tag.startsWith('AxMap') === (name === 'MapField')
    return [isOwn ? elementName : (nearest('MappingTable') ?? [])].flat()
  }
  const isRelated = name === 'RelatedField' || (name === 'Index' && owner!.tag === 'AxTableRelation')
  const related = isRelated ? (nearest('RelatedTable') ?? nearest('RelatedDataEntity')) : undefined
  return [related ?? nearest('Table') ?? elementName]
}

/** Returns the data source to which a control or field is bound, or whose methods are around the property. */
function dataSourceOf({ name, path }: MarkupProperty): string {
  return (
    dataSourceBeside(name, path[0]!.valueOf) ||
    (path.find(({ tag }) => tag === 'DataSource')?.valueOf('Name') ?? '')
  )
}

/** Yields the methods that a property can mean: of a class that it names, of the form, or of the data source's table. */
function* boundMethods(place: Place): Generator<Pick<Member, 'locate'>, void, void> {
  const { workspace, element, elementName, property } = place
  const isMethod = ({ kind }: Member) => kind === 'method'
  const [name = '', owner] = property.value.split(/::|\./).reverse()
  if (!owner) yield* methodsOfForm(place)
  const serviceClass = element.type === 'AxService' ? property.path.at(-1)!.valueOf('Class') : ''
  const own = dataSourceOf(property) ? tablesAt(place) : [serviceClass || elementName]
  const types = owner ? [owner] : own
  for (const type of types) yield* [...membersOf(workspace, [], type, name)].filter(isMethod)
}

/** Yields the methods with that name of the form, or of its data source, to which the control is bound. */
function* methodsOfForm({
  uri,
  text: ownText,
  element: { type },
  elementName,
  property,
  workspace,
}: Place): Generator<Pick<Member, 'locate'>, void, void> {
  if (!type.startsWith('AxForm')) return
  const name = property.value
  const dataSource = dataSourceOf(property)
  const forms = type === 'AxForm' ? [] : findElements(workspace.index, elementName)
  const texts = forms.flatMap((form) => {
    const text = form.type === 'AxForm' ? readIndexedFile(workspace, form.file_path) : null
    return text === null
      ? []
      : { uri: locationOf(workspace, form.file_path, { line: 0, character: 0 }, 0).uri, text }
  })
  for (const { uri: file, text } of [...texts, { uri, text: ownText }]) {
    const start = dataSource ? startOfPartMethods(text, formPartNamed('DataSource', dataSource)) : 0
    const methods = start === -1 ? '' : text.slice(start, text.indexOf('</Methods>', start))
    for (const found of methods.matchAll(/<Method>\s*<Name>(\w+)<\/Name>/g)) {
      if (!isSameName(found[1]!, name)) continue
      yield {
        locate: () => locationAt(file, text, start + found.index + found[0].lastIndexOf(found[1]!), name),
      }
    }
  }
  const extended = dataSource ? `formDataSourceStr(${elementName}, ${dataSource})` : `formStr(${elementName})`
  yield* membersOfExtensions(workspace, extended, name)
}

function locateInText({ uri }: Place, { name, at }: ElementPart): Location {
  const start = { line: at.line - 1, character: at.column - 1 }
  return { uri, range: { start, end: { ...start, character: start.character + name.length } } }
}

function locationAt(uri: string, text: string, offset: number, name: string): Location {
  const lines = new LineStarts(text)
  return { uri, range: { start: lines.positionAt(offset), end: lines.positionAt(offset + name.length) } }
}
