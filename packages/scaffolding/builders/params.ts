// Reads the values of builder parameters, which come from outside and may have any shape.
import { isRecord } from '@tarn-forge/common/type-guards'

export type Params = Record<string, unknown>

/** Returns a string that isn't blank, untrimmed. */
export function usableText(value: unknown): string | undefined {
  return typeof value === 'string' && value.trim() ? value : undefined
}

export function requiredText(builder: string, params: Params, key: string): string {
  return usableText(params[key]) ?? fail(builder, `params.${key} is required`)
}

export function numberOrText(value: unknown): string | undefined {
  return Number.isFinite(value) ? String(value) : usableText(value)
}

export function optionalFlag(value: unknown): boolean | undefined {
  return typeof value === 'boolean' ? value : undefined
}

export function oneOf<T extends string>(choices: readonly T[], value: unknown): T | undefined {
  return choices.find((choice) => choice === value)
}

export function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : []
}

export function usableTexts(value: unknown): string[] {
  return listOf(value).flatMap((entry) => usableText(entry) ?? [])
}

export function recordsOf(value: unknown): Params[] {
  return listOf(value).filter(isRecord)
}

/** Like `recordsOf`, but a nested list counts as an empty record, so that it is reported rather than dropped. */
export function entriesOf(value: unknown): Params[] {
  return recordsOf(listOf(value).map((entry) => (Array.isArray(entry) ? {} : entry)))
}

export class BuilderError extends Error {
  constructor(
    builder: string,
    /** The message for the user, who doesn't know the builder. */
    readonly reason: string,
  ) {
    super(`${builder}: ${reason}`)
  }
}

export function fail(builder: string, reason: string): never {
  throw new BuilderError(builder, reason)
}

/** Returns a value of any shape as text for a message. */
export function describeValue(value: unknown): string {
  return typeof value === 'object' ? JSON.stringify(value) : String(value)
}

/** Returns the first name that repeats an earlier one, ignoring case. */
export function firstRepeat(names: readonly string[]): string | undefined {
  const seen = new Set<string>()
  for (const name of names) {
    if (seen.has(name.toLowerCase())) return name
    seen.add(name.toLowerCase())
  }
  return undefined
}
