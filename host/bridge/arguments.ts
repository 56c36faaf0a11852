// Checks for the arguments of requests, which arrive from the page as `unknown`.
import { isRecord } from '@tarn-forge/common/is-record'

/** Returns the value if it is a string; otherwise throws an error with this message, which fails the request. */
export function requireString(value: unknown, message: string): string {
  if (typeof value !== 'string') throw new Error(message)
  return value
}

export function optionalString(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined
}

/** Returns a non-negative number rounded down, and undefined for anything else. */
export function optionalCount(value: unknown): number | undefined {
  return typeof value === 'number' && value >= 0 ? Math.floor(value) : undefined
}

/** Returns the unchecked fields of an object argument; any other value has none. */
export function fieldsOf(value: unknown): Record<string, unknown> {
  return isRecord(value) ? value : {}
}

export function isNonEmptyString(value: unknown): value is string {
  return typeof value === 'string' && value !== ''
}

export function isStringArray(value: unknown): value is string[] {
  return Array.isArray(value) && value.every((item) => typeof item === 'string')
}
