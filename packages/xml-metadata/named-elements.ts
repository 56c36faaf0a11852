// The properties by which the XML of an element names other elements.

/** The types of elements whose records have fields. */
export const RECORD_TYPES = ['AxTable', 'AxView', 'AxMap', 'AxDataEntityView']

export interface PropertyPlace {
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
  [/(?:Class(?:Name)?|EventHandler)$|^Document$/, ['AxClass']],
  [/^Category$/, ['AxWorkflowCategory']],
  [/^(?:ParentKey|\w*ConfigurationKey)$/, ['AxConfigurationKey']],
  [/^(?:FormRef|ListPageRef|PreviewPartRef)$/, ['AxMenuItemDisplay', 'AxForm']],
  [/^ReportRef$/, ['AxMenuItemOutput', 'AxReport']],
  [/^Form(?:Help)?$/, ['AxForm']],
  [/^(?:Document|HyperLink)MenuItem$/, ['AxMenuItemDisplay']],
  [/MenuItem$/, ['AxMenuItemAction', 'AxMenuItemDisplay', 'AxMenuItemOutput']],
  [/^MenuName$/, ['AxMenu']],
  [/^(?:AOT|DataSource)?Query$/, ['AxQuery']],
  [/^RoleName$/, ['AxSecurityRole']],
  [/^Service$/, ['AxService']],
  [/^Tile$/, ['AxTile']],
  [/^WorkflowType$/, ['AxWorkflowTemplate']],
]

/** Properties whose elements are only looked up at run time, so that a model needs no reference to name them. */
const RUN_TIME_PROPERTIES = /(?:Ref|ConfigurationKey)$|^(?:FormHelp|ParentKey|PresenceClass)$/

/** Properties that name an element whose type is in another property, whose first value is left out. */
const TYPED_PROPERTIES = mapOf<[typeProperty: string, types: Record<string, string>]>({
  ElementName: [
    'Type',
    { Approval: 'AxWorkflowApproval', Task: 'AxWorkflowTask', AutomatedTask: 'AxWorkflowAutomatedTask' },
  ],
  LinkedPermissionObject: [
    'LinkedPermissionType',
    { Form: 'AxForm', CodePermission: 'AxSecurityCodePermission', SSRSReport: 'AxReport' },
  ],
  MenuItemName: [
    'MenuItemType',
    { Display: 'AxMenuItemDisplay', Action: 'AxMenuItemAction', Output: 'AxMenuItemOutput' },
  ],
  Object: ['ObjectType', { Form: 'AxForm', Class: 'AxClass', SSRSReport: 'AxReport', Query: 'AxQuery' }],
  ObjectName: [
    'ObjectType',
    {
      MenuItemDisplay: 'AxMenuItemDisplay',
      MenuItemAction: 'AxMenuItemAction',
      MenuItemOutput: 'AxMenuItemOutput',
      ServiceOperation: 'AxService',
    },
  ],
})

/** The lists whose entries have the name of an element, which is searched for only in security elements. */
const REFERENCE_LISTS = mapOf<string[]>({
  AxSecurityDataEntityPermission: ['AxDataEntityView'],
  AxSecurityDataEntityReference: RECORD_TYPES,
  AxSecurityDutyReference: ['AxSecurityDuty'],
  AxSecurityEntryPointReferenceForm: ['AxForm'],
  AxSecurityPolicyConstrainedEntity: RECORD_TYPES,
  AxSecurityPrivilegeReference: ['AxSecurityPrivilege'],
  AxSecurityRoleReference: ['AxSecurityRole'],
} satisfies Record<`AxSecurity${string}`, string[]>)

/** Returns the possible types of the element that the property names, the likeliest first; null if it names none. */
export function namedElementTypes({ name, path }: PropertyPlace): string[] | null {
  const [owner, ...others] = path
  if (name === 'Name') {
    const listed = REFERENCE_LISTS.get(owner!.tag)
    if (listed) return listed
    return others.length === 0 ? [owner!.tag.replace(/Extension$/, '')] : null
  }
  if (name === 'Extends') return [owner!.tag]
  const typed = TYPED_PROPERTIES.get(name)
  if (typed) {
    const [typeProperty, types] = typed
    const type = owner!.valueOf(typeProperty) || Object.keys(types)[0]!
    return [Object.hasOwn(types, type) ? types[type]! : `Ax${type}`]
  }
  return ELEMENT_PROPERTIES.find(([property]) => property.test(name))?.[1] ?? null
}

/** Like `namedElementTypes`, but returns null for what a model can name without a reference to its model. */
export function referencedTypes(place: PropertyPlace): string[] | null {
  return RUN_TIME_PROPERTIES.test(place.name) ? null : namedElementTypes(place)
}

/**
 * Returns the types of the elements that a property of an element, or of one of its parts, can reference whatever its
 * other properties are. Returns null if it references none.
 */
export function typesNamedBy(elementType: string, name: string): string[] | null {
  // A part has a name of its own.
  if (name === 'Name') return null
  const typed = TYPED_PROPERTIES.get(name)
  return typed
    ? Object.values(typed[1])
    : referencedTypes({ name, path: [{ tag: elementType, valueOf: () => '' }] })
}

/** Whether an entry of a list in a security element can name an element of the type. */
export function canBeListed(type: string): boolean {
  return [...REFERENCE_LISTS.values()].some((types) => types.includes(type))
}

/** Whether a property with this name, in any letter case, can name an element of the type. The names in lists don't count. */
export function canNameElement(property: string, type: string): boolean {
  const name = property.toLowerCase()
  if (name === 'extends' || [...TYPED_PROPERTIES.keys()].some((key) => key.toLowerCase() === name))
    return true
  return ELEMENT_PROPERTIES.some(
    ([known, types]) => types.includes(type) && new RegExp(known, 'i').test(name),
  )
}

/** The tags of a damaged file can have any name, also "constructor". */
function mapOf<T>(entries: Record<string, T>): ReadonlyMap<string, T> {
  return new Map(Object.entries(entries))
}
