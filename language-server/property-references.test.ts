/*
 * Compares what `namedPart` recognizes with two other sources, `namePlaceOf` and
 * `FIELD_PROPERTIES`, for the element kinds and children listed in `child-order.json`. A property
 * that `namedPart` links to a part but the other source lacks ends up in a list, which must equal
 * the expected exceptions or be empty.
 */
import { FIELD_PROPERTIES } from '@tarn-forge/metadata-index/data-bindings'
import CHILDREN from '@tarn-forge/xml-metadata/child-order.json'
import { namePlaceOf } from '@tarn-forge/xml-metadata/designer/name-places'
import { expect, test } from 'vitest'
import { namedPart } from './property-references'

/** The parts that the designers rename. The fields, indexes and relations that a form names are those of tables. */
const ownParts = (tag: string): string[] => {
  if (tag.startsWith('AxTable')) return ['field', 'index', 'relation']
  return tag.startsWith('AxForm') ? ['dataSource', 'control'] : []
}

test('a rename in a designer follows every property that names a part of the same table or form', () => {
  const missing = Object.entries(CHILDREN).flatMap(([kind, children]) => {
    const tag = kind.replace(/:.*/, '')
    return children.split(' ').flatMap((name) => {
      // The path has just the owner, with empty values, so references that depend on an enclosing
      // element, such as a `Name` in `FieldModifications`, aren't found here.
      const path = [{ tag, valueOf: () => '' }]
      const part = namedPart({ name, value: 'Part', path })
      return part && ownParts(tag).includes(part.kind) && !namePlaceOf(tag, name) ? `${tag}.${name}` : []
    })
  })
  // Kinds that differ only after the colon share a tag, so the set removes repeated entries.
  expect([...new Set(missing)]).toEqual([
    // The designers edit no extensions, and the fields of a map belong to the map.
    'AxFormExtensionControl.Parent',
    'AxFormExtensionControl.PreviousSibling',
    'AxTableMappingConnection.MapField',
  ])
})

test('the references of a field include every property of forms that leads to it', () => {
  const missing = Object.entries(CHILDREN).flatMap(([kind, children]) => {
    const tag = kind.replace(/:.*/, '')
    const path = [{ tag, valueOf: () => '' }]
    const isField = (name: string) => namedPart({ name, value: 'Part', path })?.kind === 'field'
    // Kinds outside forms add nothing to the list, whatever fields they name.
    return tag.startsWith('AxForm')
      ? children.split(' ').filter((name) => isField(name) && !FIELD_PROPERTIES.has(name))
      : []
  })
  expect(missing).toEqual([])
})
