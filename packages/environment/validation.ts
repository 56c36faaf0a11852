/*
 * Checks values of unknown shape and hands them back with a narrowed type. A caller makes one
 * `fail` function for its subject and passes it, with a path, to each check, so that all messages
 * share one form. A check either returns or ends in the `ValidationError` that `fail` throws, so
 * the first violation ends the validation and the order of the calls decides which one is
 * reported.
 */
import { isRecord } from '@tarn-forge/common/type-guards'
import { isWholePath, needsWholePath } from '@tarn-forge/common/typed-path'

type UncheckedRecord = Record<string, unknown>

export class ValidationError extends Error {
  constructor(
    message: string,
    /** The name of the invalid field, if the error is about one. */
    readonly field?: string,
  ) {
    super(message)
  }
}

/** Throws a `ValidationError` with "invalid <subject> at <path>: <detail>". */
export type ValidationFail = (path: string, detail: string, field?: string) => never

export function createValidationFail(subject: string): ValidationFail {
  // Because the result type is `never`, a check can write `return fail(...)` whatever type it
  // returns itself.
  return (path, detail, field) => {
    throw new ValidationError(`invalid ${subject} at ${path}: ${detail}`, field)
  }
}

export function requireRecord(fail: ValidationFail, path: string, value: unknown): UncheckedRecord {
  if (isRecord(value)) return value
  // `typeof null` is "object", so without the special case the message would read "expected an
  // object, got object".
  return fail(path, `expected an object, got ${value === null ? 'null' : typeof value}`)
}

/** Returns the string untrimmed. */
export function requireNonEmptyString(
  fail: ValidationFail,
  path: string,
  record: UncheckedRecord,
  field: string,
): string {
  const value = record[field]
  if (typeof value === 'string' && value.trim()) return value
  return fail(path, `missing or empty required string field "${field}"`, field)
}

export function requireFolder(
  fail: ValidationFail,
  path: string,
  record: UncheckedRecord,
  field: string,
): string {
  const folder = requireNonEmptyString(fail, path, record, field)
  return isWholePath(folder) ? folder : fail(path, `field "${field}": ${needsWholePath(folder)}`, field)
}

export function requireHttpsUrl(
  fail: ValidationFail,
  path: string,
  record: UncheckedRecord,
  field: string,
): string {
  const value = requireNonEmptyString(fail, path, record, field)
  // Tested before the protocol, since `isHttpsUrl` is also false for text that doesn't parse and
  // the error would then blame the protocol.
  if (!URL.canParse(value)) fail(path, `field "${field}" is not a valid URL: ${JSON.stringify(value)}`, field)
  if (isHttpsUrl(value)) return value
  return fail(path, `field "${field}" must be an https:// URL, got ${JSON.stringify(value)}`, field)
}

export function isHttpsUrl(text: string): boolean {
  // `new URL` throws on malformed text, so `canParse` has to come first.
  return URL.canParse(text) && new URL(text).protocol === 'https:'
}

export function rejectUnknownKeys(
  fail: ValidationFail,
  path: string,
  record: UncheckedRecord,
  allowed: readonly string[],
): void {
  // Names are compared exactly: if "name" is allowed, "Name" is refused. Only the first unknown
  // key is reported.
  const unknown = Object.keys(record).find((field) => !allowed.includes(field))
  if (unknown !== undefined)
    fail(path, `unknown field "${unknown}" (allowed: ${allowed.join(', ')})`, unknown)
}
