// The subset of JSON Schema that the chat API accepts. One schema describes, checks and types a tool's arguments.
import { isRecord } from '@tarn-forge/common/type-guards'

export interface ObjectSchema {
  type: 'object'
  description?: string
  /** Without them, any object is accepted. */
  properties?: Readonly<Record<string, Schema>>
  required?: readonly string[]
}

type Schema = { description?: string } & (
  | { type: 'string'; enum?: readonly string[] }
  | { type: 'integer'; minimum: number }
  | { type: 'boolean' }
  | { type: 'array'; items: Schema }
  | ObjectSchema
)

type Scalars = { string: string; integer: number; boolean: boolean; object: Record<string, unknown> }
/**
 * Gives the literal names only if the schema is declared `as const`; otherwise Key widens to
 * string.
 */
type RequiredKey<S> = S extends { required: readonly (infer Key)[] } ? Key : never

/**
 * Properties are tested first, so an object schema becomes a plain record only without them. The
 * intersection makes required keys mandatory again: `{ name?: string } & { name: string }` needs a
 * name.
 */
export type ValueOf<S> = S extends { properties: infer P }
  ? { [K in keyof P]?: ValueOf<P[K]> } & { [K in keyof P & RequiredKey<S>]: ValueOf<P[K]> }
  : S extends { items: infer Item }
    ? ValueOf<Item>[]
    : S extends { type: infer Type extends keyof Scalars }
      ? Scalars[Type]
      : never

/** Returns the value without unknown and null properties. Throws if it doesn't match the schema. */
export function checkValue<S extends Schema>(schema: S, value: unknown, path: string): ValueOf<S> {
  return check(schema, value, path) as ValueOf<S>
}

function check(schema: Schema, value: unknown, path: string): unknown {
  const mismatch = (expected: string) => new Error(`${path} must be ${expected}`)
  switch (schema.type) {
    case 'string':
      if (typeof value !== 'string') throw mismatch('a string')
      if (schema.enum && !schema.enum.includes(value)) throw mismatch(`one of ${schema.enum.join(', ')}`)
      return value
    case 'integer':
      // Number.isSafeInteger rejects numeric strings, fractions and NaN but doesn't narrow the
      // type, hence the Number call.
      if (!Number.isSafeInteger(value) || Number(value) < schema.minimum)
        throw mismatch(`an integer of at least ${schema.minimum}`)
      return value
    case 'boolean':
      if (typeof value !== 'boolean') throw mismatch('true or false')
      return value
    case 'array':
      if (!Array.isArray(value)) throw mismatch('an array')
      // Null items are not dropped as null properties are; they fail the item's check.
      return value.map((item, index) => check(schema.items, item, `${path}[${index}]`))
    case 'object':
      if (!isRecord(value)) throw mismatch('an object')
      // A free-form object is returned as it is, nulls included. The raw tree relies on this,
      // since null there deletes a child.
      return schema.properties ? checkProperties(schema, value, path) : value
  }
}

function checkProperties(
  { properties = {}, required = [] }: ObjectSchema,
  value: Record<string, unknown>,
  path: string,
) {
  // Missing, null and empty text all count as absent, while 0 and false are accepted.
  const missing = required.find((key) => (value[key] ?? '') === '')
  if (missing) throw new Error(`${path}.${missing} is required`)
  // Walking the schema's keys instead of the value's is what drops unknown properties without an
  // error.
  return Object.fromEntries(
    Object.entries(properties)
      .filter(([key]) => value[key] != null)
      .map(([key, schema]) => [key, check(schema, value[key], `${path}.${key}`)]),
  )
}
