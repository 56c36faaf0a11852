// The form in which the platform stores an element: its namespaces, its code in CDATA sections, and the children
// that it writes even when they are empty. An element in another namespace is skipped by the platform without an error.
import { sameName } from '@tarn-forge/common/model-rules'
import { listedChildren, requiredTypes } from './child-order'
import { ownText } from './form-structure'
import { nodesOf } from './metadata-record'
import { isChildTag, isNode, textOf, XMLNS_I, type XmlNode, type XmlValue } from './object-tree'

const NAMESPACE = 'Microsoft.Dynamics.AX.Metadata.'
const ROOT_NAMESPACES: [root: RegExp, version: string][] = [
  [/^Ax(Menu|Tile$)/, 'V1'],
  [/^Ax(Report|Workflow|AggregateDimension$|AggregateMeasurement$)/, 'V2'],
  [/^AxForm(Extension)?$/, 'V6'],
]

/** Returns the default namespace of the documents with this root, if they have one. */
function rootNamespace(tag: string): string | undefined {
  const [, version] = ROOT_NAMESPACES.find(([root]) => root.test(tag)) ?? []
  return version && NAMESPACE + version
}

/** The groups that every table and view has, before any others. */
export const STANDARD_FIELD_GROUPS = [
  'AutoReport',
  'AutoLookup',
  'AutoIdentification',
  'AutoSummary',
  'AutoBrowse',
] as const

const TABLE_LISTS = 'SourceCode FieldGroups Fields Mappings Relations StateMachines'
const QUERY_SOURCE_LISTS = 'DataSources DerivedDataSources Fields Ranges'

/** By tag or `i:type`. */
const ALWAYS_WRITTEN: Readonly<Record<string, string>> = {
  AxClass: 'SourceCode',
  AxDataEntityView: `${TABLE_LISTS} DeleteActions Keys Ranges ViewMetadata`,
  AxDataEntityViewExtension:
    'DataSources FieldGroupExtensions FieldGroups FieldModifications Fields Mappings PropertyModifications Relations',
  AxDataEntityViewKey: 'Fields',
  AxEdt: 'ArrayElements Relations TableReferences',
  AxEdtExtension: 'ArrayElements PropertyModifications',
  AxEnum: 'EnumValues',
  AxEnumExtension: 'EnumValues PropertyModifications ValueModifications',
  AxExtensionModification: 'PropertyModifications',
  AxForm: 'SourceCode DataSources Design Parts',
  AxFormControl: 'FormControlExtension',
  AxFormDataSource: 'Fields ReferencedDataSources DataSourceLinks DerivedDataSources',
  AxFormExtension: 'ControlModifications Controls DataSources Parts PropertyModifications',
  AxMenu: 'Elements',
  AxMenuElementSubMenu: 'Elements',
  AxMenuExtension: 'Customizations Elements MenuElementModifications PropertyModifications',
  AxMenuItemActionExtension: 'PropertyModifications',
  AxMenuItemDisplayExtension: 'PropertyModifications',
  AxMenuItemOutputExtension: 'PropertyModifications',
  AxQuery: 'SourceCode DataSources',
  AxQuerySimpleEmbeddedDataSource: `${QUERY_SOURCE_LISTS} Relations`,
  AxQuerySimpleRootDataSource: `${QUERY_SOURCE_LISTS} GroupBy Having OrderBy`,
  AxQuerySimpleExtension:
    'DataSources Fields OrderByFields PropertyModifications RangeModifications Ranges Relations RootDataSources',
  AxReport: 'DataMethods DataSets DefaultParameterGroup Designs EmbeddedImages',
  AxReportDataSet: 'FieldGroups Fields Parameters',
  AxReportParameter: 'DefaultValue Values',
  AxSecurityDuty: 'Privileges',
  AxSecurityDutyExtension: 'Privileges PropertyModifications',
  AxSecurityEntryPointReference: 'Forms',
  AxSecurityEntryPointReferenceForm: 'Controls DataSources',
  AxSecurityPrivilege: 'DataEntityPermissions DirectAccessPermissions EntryPoints FormControlOverrides',
  AxSecurityRole: 'DirectAccessPermissions Duties Privileges SubRoles',
  AxSecurityRoleExtension: 'DirectAccessPermissions Duties Privileges PropertyModifications',
  AxService: 'ServiceOperations',
  AxServiceGroup: 'Services',
  AxTable: `${TABLE_LISTS} DeleteActions FullTextIndexes Indexes`,
  AxTableExtension:
    'FieldGroupExtensions FieldGroups FieldModifications Fields Indexes Mappings PropertyModifications Relations',
  AxTableFieldGroup: 'Fields',
  AxTableFieldGroupExtension: 'Fields',
  AxTableIndex: 'Fields',
  AxTableRelation: 'Constraints',
  AxView: `${TABLE_LISTS} Indexes ViewMetadata`,
  AxViewExtension:
    'DataSources FieldGroupExtensions FieldGroups FieldModifications Fields Mappings PropertyModifications Ranges',
  FormControl: 'FormControlExtension',
  FormControlExtension: 'ExtensionComponents ExtensionProperties',
  SourceCode: 'Methods',
  ViewMetadata: 'SourceCode DataSources',
}

/** What the platform writes into the class header of an element, by its root. */
const CLASS_HEADERS: Record<string, (name: string) => string> = {
  AxClass: (name) => `public class ${name}`,
  AxDataEntityView: (name) => `public class ${name} extends common`,
  AxForm: (name) => `[Form]\npublic class ${name} extends FormRun`,
  AxMap: (name) => `public class ${name} extends common`,
  AxQuery: (name) => `[Query]\npublic class ${name} extends QueryRun`,
  AxTable: (name) => `public class ${name} extends common`,
  AxView: (name) => `public class ${name} extends common`,
}

/** Whether the element declares an X++ class. */
export function hasClassHeader(root: string): boolean {
  return Object.hasOwn(CLASS_HEADERS, root)
}

/** Forms and queries store their class header as a method of this name. */
export const CLASS_DECLARATION = 'classDeclaration'

export function hasClassDeclarationMethod(root: string): boolean {
  return root === 'AxForm' || root === 'AxQuery'
}

const TYPE_FOLDERS = new Map([
  ['RuleSet', 'AxRuleSet'],
  ['IgnoreDiagnostics', 'AxIgnoreDiagnosticList'],
  ['AxModelInfo', 'Descriptor'],
])

/** Returns the name of the folder that holds the elements with this root. */
export function typeFolderOf(root: string): string {
  return TYPE_FOLDERS.get(root) ?? root
}

/** The location of an element in its document. */
export interface Place {
  tag: string
  parent?: Place
  /** Whether the root has a default namespace. The elements below the root's children leave it again. */
  isNamespaced: boolean
}

export function rootPlace(tag: string, root?: XmlValue): Place {
  const stored = isNode(root) ? root['@_xmlns'] : undefined
  return { tag, isNamespaced: Boolean(rootNamespace(tag) ?? stored) }
}

export function placeIn(parent: Place, tag: string): Place {
  return { tag, parent, isNamespaced: parent.isNamespaced }
}

/** Returns the root element of a new document in the platform's form. Throws for a part that lacks its `i:type`. */
export function newRootElement(tag: string, name: string, value: XmlNode): XmlNode {
  const { '@_xmlns:i': _prefix, '@_xmlns': sentNamespace, '@_i:type': sentType, ...others } = value
  const type = sentType ?? (tag === 'AxQuery' ? 'AxQuerySimple' : undefined)
  const namespace = rootNamespace(tag) ?? sentNamespace ?? (type && '')
  const root: XmlNode = {
    '@_xmlns:i': XMLNS_I,
    '@_xmlns': namespace,
    '@_i:type': type,
    Name: name,
    ...others,
  }
  const place = rootPlace(tag, root)
  const element = completeChildren(place, root)
  const header = CLASS_HEADERS[tag]?.(textOf(element.Name))
  const code = element.SourceCode
  if (!header || !isNode(code)) return element
  const text = { __cdata: `\n${header}\n{\n}\n` }
  if (!hasClassDeclarationMethod(tag)) return { ...element, SourceCode: { Declaration: text, ...code } }
  const methods = nodesOf(code.Methods, 'Method')
  if (methods.some((method) => sameName(textOf(method.Name), CLASS_DECLARATION))) return element
  const Method = [{ Name: CLASS_DECLARATION, Source: text }, ...methods]
  const Methods = { ...(isNode(code.Methods) && code.Methods), Method }
  return { ...element, SourceCode: { ...code, Methods } }
}

/** Returns a new element in the platform's form. Attributes and children that it already has stay as they are. */
export function newElement(place: Place, value: XmlValue): XmlValue {
  if (Array.isArray(value)) return value.map((item) => newElement(place, item))
  const { tag, parent } = place
  if (value !== '' && typeof value === 'string' && isCode(place))
    return { __cdata: withOuterLineBreaks(value, tag === 'Source' ? '\n\n' : '\n') }

  const given: XmlNode = isNode(value) ? value : value === '' ? {} : { '#text': value }
  const type = given['@_i:type'] ?? controlTypeOf(tag, given)
  const types = type === undefined && value !== '' ? requiredTypes(tag) : undefined
  if (types) throw new Error(`a new ${tag} needs "@_i:type": ${types.join(', ')}`)

  const leavesNamespace = place.isNamespaced && parent?.parent !== undefined && !parent.parent.parent
  const attributes: XmlNode = {
    ...((leavesNamespace || type !== undefined) && { '@_xmlns': '' }),
    ...(type !== undefined && { '@_i:type': type }),
  }
  if (value !== '' && !isNode(value) && Object.keys(attributes).length === 0) return value
  const element = completeChildren(place, { ...attributes, ...given })
  return isNode(value) || Object.keys(element).length > 0 ? element : value
}

/** Extension controls have no type; their `FormControlExtension` names their kind. */
function controlTypeOf(tag: string, { Type }: XmlNode): string | undefined {
  const isTypedControl = /^(Ax)?FormControl$/.test(tag) && ownText(Type)
  return isTypedControl ? `AxForm${ownText(Type)}Control` : undefined
}

/** Whether the element holds X++ code, which is stored in a CDATA section. */
export function isCode({ tag, parent }: Place): boolean {
  return (
    (tag === 'Source' && parent?.tag === 'Method') || (tag === 'Declaration' && parent?.tag === 'SourceCode')
  )
}

/** The platform writes line breaks around X++, which models tend to leave out. Takes missing ones from `example`. */
export function withOuterLineBreaks(source: string, example: string): string {
  const [before = ''] = /^\r?\n/.exec(example) ?? []
  const [after = ''] = /(?<!\n)(?:\r?\n)+$/.exec(example) ?? []
  return (
    (/^\s*\n/.test(source) ? '' : before) +
    source +
    (source.includes('\n', source.trimEnd().length) ? '' : after)
  )
}

/** Adds the children that the platform always writes, and gives all children the platform's form. */
function completeChildren(place: Place, element: XmlNode): XmlNode {
  const complete: XmlNode = {}
  for (const [key, child] of Object.entries(element)) {
    if (child === undefined) continue
    complete[key] = isChildTag(key) ? newElement(placeIn(place, key), child) : child
  }
  const hasOwnText = element['#text'] !== undefined || element.__cdata !== undefined
  if (hasOwnText || element['@_i:nil'] !== undefined) return complete
  if (place.tag === 'ViewMetadata') complete.Name ??= 'Metadata'
  for (const child of alwaysWrittenIn(place, element)) {
    complete[child] ??=
      child === 'FormControlExtension' ? { '@_i:nil': 'true' } : newElement(placeIn(place, child), '')
  }
  if (place.tag === 'FieldGroups' && /^Ax(Table|View|DataEntityView)$/.test(place.parent?.tag ?? '')) {
    complete.AxTableFieldGroup = withStandardGroups(nodesOf(complete, 'AxTableFieldGroup'))
  }
  return complete
}

function alwaysWrittenIn({ tag, parent }: Place, element: XmlNode): readonly string[] {
  if (parent?.tag === 'AxForm') {
    if (tag === 'SourceCode') return ['Methods', 'DataSources', 'DataControls', 'Members']
    if (tag === 'Design') return ['Controls']
  }
  // Elsewhere, a property has the same name.
  if (tag === 'DataSource' && parent?.parent?.tag === 'SourceCode') return ['Methods', 'Fields']
  return alwaysWrittenChildren(tag, ownText(element['@_i:type']))
}

/** Returns the children that the platform writes even when they are empty. */
export function alwaysWrittenChildren(tag: string, type?: string): readonly string[] {
  const controlLists = listedChildren('AxFormControl', type)?.filter((child) =>
    /^(Controls|Items)$/.test(child),
  )
  return [tag, type ?? '']
    .flatMap((kind) => ALWAYS_WRITTEN[kind]?.split(' ') ?? [])
    .concat(controlLists ?? [])
}

function withStandardGroups(groups: XmlNode[]): XmlNode[] {
  const isNamed = (name: string) => (group: XmlNode) => sameName(textOf(group.Name), name)
  const standard = STANDARD_FIELD_GROUPS.map((name) => {
    const AutoPopulate = name === 'AutoIdentification' ? 'Yes' : undefined
    return groups.find(isNamed(name)) ?? { Name: name, AutoPopulate, Fields: '' }
  })
  return [...standard, ...groups.filter((group) => !standard.includes(group))]
}
