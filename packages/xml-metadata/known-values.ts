// known-values.json lists, for the properties that take one of a few values, those that occur in real files, the most
// frequent first. Its keys are the `i:type` of an element, or its tag if it has none.
import VALUES from './known-values.json'

const kinds: Readonly<Record<string, Readonly<Record<string, string>>>> = VALUES

/**
 * Returns the values that real files have for a property, or undefined for one that can have any value. The platform may
 * know further values.
 */
export function knownValues(kind: string, property: string): readonly string[] | undefined {
  return kinds[kind]?.[property]?.split(' ')
}
