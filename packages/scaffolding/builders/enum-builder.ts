/*
 * Builds the metadata file of a new enum. Elements without a value receive free numbers, and the
 * two flags for extensibility and explicit values are settled together, because one limits the
 * other. An enum without elements is refused.
 */
import { contradictsExtensible } from '@tarn-forge/xml-metadata/designer/structured/enum-document'
import type { GeneratedFile } from '../generators'
import { elementFile, elementModel } from './builder'
import { assertKnownArrayEntryParams, assertKnownParams } from './param-checks'
import { fail, optionalFlag, type Params, recordsOf, requiredText, usableText } from './params'

const BUILDER = 'enumBuilder'
const ENUM_PARAM_KEYS = ['name', 'label', 'configurationKey', 'isExtensible', 'useEnumValue', 'elements']
const ENUM_ELEMENT_KEYS = ['name', 'label', 'value']

export function buildEnum(params: Params): GeneratedFile[] {
  assertKnownParams(BUILDER, 'params', params, ENUM_PARAM_KEYS)
  assertKnownArrayEntryParams(BUILDER, 'params.elements', params.elements, ENUM_ELEMENT_KEYS)
  const name = requiredText(BUILDER, params, 'name')
  const elements = recordsOf(params.elements)
  // Explicit values are reserved before any number is assigned, so a later element keeps its own.
  // For three elements of which only the last has a value, "1", the results are 0, 2 and 1.
  const taken = new Set(elements.flatMap(({ value }) => usableText(value) ?? []).map(Number))
  const values = elements.map((element, index) => {
    const value = usableText(element.value) ?? nextFree(index, taken)
    return {
      Name: usableText(element.name) ?? fail(BUILDER, `element #${index + 1} has an empty name`),
      Label: usableText(element.label),
      Value: Number(value) === 0 ? undefined : value,
    }
  })
  if (values.length === 0) fail(BUILDER, 'params.elements must contain at least one element')

  const isExtensible = optionalFlag(params.isExtensible) ?? true
  // Without useEnumValue the flag is the opposite of isExtensible, so the defaults never
  // contradict each other. A given value other than true counts as false.
  const useEnumValue = params.useEnumValue === undefined ? !isExtensible : params.useEnumValue === true
  if (contradictsExtensible({ IsExtensible: isExtensible, UseEnumValue: useEnumValue })) {
    fail(BUILDER, 'useEnumValue must be false when isExtensible is true (xppc PropertyValueRestriction)')
  }
  const model = elementModel('AxEnum', name, {
    ConfigurationKey: usableText(params.configurationKey),
    Label: usableText(params.label),
    UseEnumValue: useEnumValue ? undefined : 'No',
    EnumValues: { AxEnumValue: values },
    IsExtensible: isExtensible ? 'true' : undefined,
  })
  return [elementFile(model)]
}

/**
 * Starts at the element's own index and counts up past taken numbers. It adds the result to the
 * caller's set, so the next call can't return it again.
 */
function nextFree(first: number, taken: Set<number>): string {
  let value = first
  while (taken.has(value)) value++
  taken.add(value)
  return String(value)
}
