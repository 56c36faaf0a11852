// The properties by which the XML of an element names other elements.

/** The types of elements whose records have fields. */
export const RECORD_TYPES = ['AxTable', 'AxView', 'AxMap', 'AxDataEntityView']

interface PropertyPlace {
  /** The name of the property. */
  name: string
  /** The XML element that has the property, then those that enclose it. The last one is the root. */
  path: {
    tag: string
    /** Returns the value of a property, or "" if the element doesn't have it. */
    valueOf(property: string): string
  }[]
}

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
export function namedElementTypes({ name, path }: PropertyPlace): string[] | null {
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

/** Whether a property with this name, in any letter case, can name an element of the type. */
export function canNameElement(property: string, type: string): boolean {
  const name = property.toLowerCase()
  if (name === 'name') return Object.values(REFERENCE_LISTS).includes(type)
  if (name === 'extends' || Object.keys(TYPED_PROPERTIES).some((key) => key.toLowerCase() === name))
    return true
  return ELEMENT_PROPERTIES.some(
    ([known, types]) => types.includes(type) && new RegExp(known, 'i').test(name),
  )
}
