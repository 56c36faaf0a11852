// Compares the properties that the designers describe with those of real files.
import { expect, test } from 'vitest'
import { canHaveChild, requiredTypes } from '../child-order'
import { knownValues } from '../known-values'
import { typesNamedBy } from '../named-elements'
import { bagToRawValue } from './designer-values'
import { createRawRecord } from './form/control-types'
import { AX_FORM_WIDGETS, FORM_DESIGN_WIDGET } from './form/form-widgets'
import type { PropertyDescriptor } from './inspector'
import {
  AX_EDT_PROPERTIES,
  AX_ENUM_ELEMENT_PROPERTIES,
  AX_ENUM_PROPERTIES,
  AX_TABLE_FIELD_PROPERTIES,
} from './structured/properties'

/**
 * `tag` is the element under which a property is looked up, and `kinds` are the concrete types
 * whose known values count for it.
 */
type Described = [tag: string, kinds: string[], properties: readonly PropertyDescriptor[]]

const DESCRIBED = [
  ...Object.entries({
    AxTableField: AX_TABLE_FIELD_PROPERTIES,
    AxEnumValue: AX_ENUM_ELEMENT_PROPERTIES,
    AxEnum: AX_ENUM_PROPERTIES,
    AxEdt: AX_EDT_PROPERTIES,
    Design: FORM_DESIGN_WIDGET.properties,
  }).map(([tag, properties]): Described => [tag, requiredTypes(tag) ?? [tag], properties]),
  ...AX_FORM_WIDGETS.map(({ typeKey, properties }): Described => {
    // Data sources are looked up under their own element. The other widgets share the tag
    // AxFormControl, and only `kinds` tells them apart.
    const { originalType = '' } = createRawRecord(typeKey)
    return [originalType === 'AxFormDataSource' ? originalType : 'AxFormControl', [originalType], properties]
  }),
]

/** Returns each property for which `check` returns a problem, once. */
function listProblems(check: (property: PropertyDescriptor, tag: string, kinds: string[]) => unknown) {
  const problems = DESCRIBED.flatMap(([tag, kinds, properties]) =>
    properties.filter((property) => check(property, tag, kinds)).map(({ key }) => `${tag}.${key}`),
  )
  // Widgets that share a tag also share keys, so one problem could appear many times. The set
  // keeps the order of first appearance, on which the expected list below depends.
  return [...new Set(problems)]
}

// The list is exact: the test fails for a new unknown property and also when one of these
// exceptions no longer applies.
test('the platform has every property', () =>
  expect(listProblems(({ key }, tag) => !canHaveChild(tag, key))).toEqual([
    'AxEdt.BaseType', // an attribute
    // The settings of the quick filter.
    'AxFormControl.PlaceholderText',
    'AxFormControl.TargetControl',
    'AxFormControl.DefaultColumn',
  ]))

test('the values of real files can be chosen, and are written like there', () => {
  const valuesOf = (property: PropertyDescriptor) =>
    property.kind === 'boolean'
      ? [true, false].map((value) => bagToRawValue(value, property))
      : property.options
  // Only values that are known but not offered count; offering more is fine. A property that is
  // neither boolean nor has options yields undefined here and passes.
  const hasOther = (property: PropertyDescriptor, _tag: string, kinds: string[]) => {
    const known = kinds.flatMap((kind) => knownValues(kind, property.key) ?? [])
    const offered = valuesOf(property)
    return offered && known.some((value) => !offered.includes(value))
  }
  expect(listProblems(hasOther)).toEqual([])
})

test('what names an element of a referenced model suggests such elements', () => {
  const suggestsOthers = ({ key, elementTypes }: PropertyDescriptor, tag: string) => {
    const types = typesNamedBy(tag, key)
    // Where types are known, the descriptor must have `elementTypes` and stay within them, since a
    // missing list becomes true through the negation. Where none are known, having a list is the
    // problem.
    return types ? !elementTypes?.every((type) => types.includes(type)) : elementTypes !== undefined
  }
  expect(listProblems(suggestsOthers)).toEqual([])
})
