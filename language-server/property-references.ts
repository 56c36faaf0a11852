// What the properties in an element's XML refer to, by their names and places.
import {
  ARRAY_INDEX,
  namePlaceOf,
  type PartKind,
  settingPlace,
} from '@tarn-forge/xml-metadata/designer/name-places'
import type { PropertyPlace } from '@tarn-forge/xml-metadata/named-elements'
import type { MarkupProperty } from './markup-property'

/** A reference to a part of an element, such as a field, an index or a data source. */
export interface PartReference {
  /** The end of the part's tag, in any letter case, as in AxTableIndex. Only fields can have other tags. */
  kind: PartKind | 'group'
  name: string
}

/** Properties that name a part of another element, apart from those of `namePlaceOf`. */
const PART_PROPERTIES: [property: RegExp, kind: PartReference['kind']][] = [
  [/Field$/, 'field'],
  [/^GroupBy$/, 'column'],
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
export function namedPart({ name, value, path }: PropertyPlace & { value: string }): PartReference | null {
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
    const place = namePlaceOf(tag === 'FormControl' ? 'AxFormControl' : tag, name)
    return place?.kind ?? PART_PROPERTIES.find(([property]) => property.test(name))?.[1]
  }
}

/** Whether a control that is declared at the offset is in the grid that has the property, whose controls precede it. */
export function isInGrid({ path: [grid], start }: MarkupProperty, declaredAt: number): boolean {
  return grid!.start < declaredAt && declaredAt < start
}
