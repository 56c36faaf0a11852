// What the properties in an element's XML refer to, by their names and places.
import {
  ARRAY_INDEX,
  type PartKind,
  placeOf,
  settingPlace,
} from '@tarn-forge/xml-metadata/designer/name-places'
import type { MarkupProperty } from './markup-property'
import { RECORD_TYPES } from './members'

/** Properties that name an element, with its possible types, the usual one first. */
const ELEMENT_PROPERTIES: [property: RegExp, types: string[]][] = [
  [/^(?:ExtendedDataType|SourceEDT)$/, ['AxEdt']],
  [/^EnumType(?:Parameter)?$/, ['AxEnum']],
  [/Table$/, RECORD_TYPES],
  [/DataEntity$/, ['AxDataEntityView']],
  [/Class(?:Name)?$/, ['AxClass']],
  [/^(?:ParentKey|\w*ConfigurationKey)$/, ['AxConfigurationKey']],
  [/^(?:FormRef|ListPageRef|PreviewPartRef)$/, ['AxMenuItemDisplay', 'AxForm']],
  [/^ReportRef$/, ['AxMenuItemOutput', 'AxReport']],
  [/^FormHelp$/, ['AxForm']],
  [/^(?:Document|HyperLink)MenuItem$/, ['AxMenuItemDisplay']],
  [/MenuItem$/, ['AxMenuItemAction', 'AxMenuItemDisplay', 'AxMenuItemOutput']],
  [/^MenuName$/, ['AxMenu']],
  [/^Query$/, ['AxQuery']],
  [/^Service$/, ['AxService']],
  [/^Tile$/, ['AxTile']],
  [/^WorkflowType$/, ['AxWorkflowTemplate']],
]

/** Properties that name an element whose type is in another property, with the type that is left out there. */
const TYPED_PROPERTIES: Partial<Record<string, [typeProperty: string, usual: string]>> = {
  LinkedPermissionObject: ['LinkedPermissionType', 'Form'],
  MenuItemName: ['MenuItemType', 'Display'],
  Object: ['ObjectType', 'Form'],
  ObjectName: ['ObjectType', 'MenuItemDisplay'],
}

/** The values of such a property that differ from the element type. */
const OBJECT_TYPES: Partial<Record<string, string>> = {
  Action: 'AxMenuItemAction',
  CodePermission: 'AxSecurityCodePermission',
  Display: 'AxMenuItemDisplay',
  Output: 'AxMenuItemOutput',
  ServiceOperation: 'AxService',
  SSRSReport: 'AxReport',
}

/** The lists whose entries have the name of an element. */
const REFERENCE_LISTS: Partial<Record<string, string>> = {
  AxSecurityDataEntityPermission: 'AxDataEntityView',
  AxSecurityDataEntityReference: 'AxDataEntityView',
  AxSecurityDutyReference: 'AxSecurityDuty',
  AxSecurityEntryPointReferenceForm: 'AxForm',
  AxSecurityPrivilegeReference: 'AxSecurityPrivilege',
  AxSecurityRoleReference: 'AxSecurityRole',
}

/** Returns the possible types of the element that the property names, the likeliest first; null if it names none. */
export function namedElementTypes({ name, path }: MarkupProperty): string[] | null {
  const [owner, ...others] = path
  if (name === 'Name') {
    const listed = REFERENCE_LISTS[owner!.tag]
    if (listed) return [listed]
    return others.length === 0 ? [owner!.tag.replace(/Extension$/, '')] : null
  }
  if (name === 'Extends') return [owner!.tag]
  const typed = TYPED_PROPERTIES[name]
  if (typed) {
    const [typeProperty, usual] = typed
    const type = owner!.valueOf(typeProperty) || usual
    return [OBJECT_TYPES[type] ?? `Ax${type}`]
  }
  return ELEMENT_PROPERTIES.find(([property]) => property.test(name))?.[1] ?? null
}

/** A reference to a part of an element, such as a field, an index or a data source. */
export interface PartReference {
  kind: PartKind | 'group'
  name: string
}

/** Properties that name a part of another element, apart from those of `placeOf`. */
const PART_PROPERTIES: [property: RegExp, kind: PartReference['kind']][] = [
  [/Field$/, 'field'],
  [/DataSource$/, 'dataSource'],
  [/^Index$/, 'index'],
  [/^(?:DataGroup|ReplacementFieldGroup)$/, 'group'],
  [/^(?:Relation|JoinRelation|JoinRelationName)$/, 'relation'],
]

/** The lists of an extension whose entries have the name of a part of the extended element. */
const EXTENDED_PARTS: Partial<Record<string, PartReference['kind']>> = {
  ControlModifications: 'control',
  DataSourceModifications: 'dataSource',
  FieldGroupExtensions: 'group',
  FieldModifications: 'field',
}

/** Returns the part that the property names; null if it names none. */
export function namedPart({ name, value, path }: MarkupProperty): PartReference | null {
  const [owner] = path
  const kind = kindOfPart()
  return kind ? { kind, name: kind === 'field' ? value.replace(ARRAY_INDEX, '') : value } : null

  function kindOfPart(): PartReference['kind'] | undefined {
    const { tag } = owner!
    if (name === 'Name' && EXTENDED_PARTS[path[1]?.tag ?? '']) return EXTENDED_PARTS[path[1]!.tag]
    if (tag === 'AxFormControlExtensionProperty') {
      const extension = path.find((element) => element.tag === 'FormControlExtension')?.valueOf('Name') ?? ''
      return name === 'Value' ? settingPlace(extension, owner!.valueOf('Name'))?.kind : undefined
    }
    if (tag === 'AxFormExtensionControl' && /^(?:Parent|PreviousSibling)$/.test(name)) return 'control'
    // An extension has its new controls under another tag.
    const place = placeOf(tag === 'FormControl' ? 'AxFormControl' : tag, name)
    return place?.kind ?? PART_PROPERTIES.find(([property]) => property.test(name))?.[1]
  }
}
