import { findNameProblem, MAX_ELEMENT_NAME_LENGTH, XPP_RESERVED_WORDS } from '@tarn-forge/common/xpp-names'
import type { ValidationIssue } from './wizard-definition'

const XPP_PRIMITIVE_TYPES = new Set(
  'anytype boolean container date guid int int64 real str utcdatetime var void'.split(' '),
)

type Check = (value: string, fieldId: string, label: string) => ValidationIssue[]

/** Returns one error if the condition holds. All checks return lists, so that they can be spread into one. */
export function errorIf(condition: boolean, fieldId: string | undefined, message: string): ValidationIssue[] {
  return condition ? [{ fieldId, severity: 'error', message }] : []
}

export function warningIf(
  condition: boolean,
  fieldId: string | undefined,
  message: string,
): ValidationIssue[] {
  return condition ? [{ fieldId, severity: 'warning', message }] : []
}

export function hasError(issues: readonly ValidationIssue[]): boolean {
  return issues.some(({ severity }) => severity === 'error')
}

/** Checks the name of something that the wizard creates. */
export const validateXppIdentifier = identifierCheck(MAX_ELEMENT_NAME_LENGTH, XPP_RESERVED_WORDS)

/** Checks the name of an existing element, which may have any length. Some are named like a keyword. */
export const validateExistingName = identifierCheck(Number.POSITIVE_INFINITY, XPP_PRIMITIVE_TYPES)

/** Checks the name of an existing field. Fields can also be named like a type, such as "Date". */
export const validateExistingField = identifierCheck(Number.POSITIVE_INFINITY, new Set())

/** Like `validateXppIdentifier`, but accepts a blank value. */
export const validateOptionalIdentifier: Check = (value, fieldId, label) =>
  value.trim() ? validateXppIdentifier(value, fieldId, label) : []

/** Names a field in a message, by its position until it has a name. */
export function fieldLabel(name: string, index: number): string {
  return name.trim() ? `Field "${name}"` : `Field #${index + 1}`
}

/** Returns a function that reports whether it has seen a name before, ignoring case. Blank names never repeat. */
export function createDuplicateCheck(...namesInUse: string[]): (name: string) => boolean {
  const seen = new Set(namesInUse.map((name) => name.toLowerCase()))
  return (name) => {
    const isDuplicate = name.trim() !== '' && seen.has(name.toLowerCase())
    seen.add(name.toLowerCase())
    return isDuplicate
  }
}

function identifierCheck(maxLength: number, reservedWords: ReadonlySet<string>): Check {
  return (value, fieldId, label) => {
    const problem = findNameProblem(value, maxLength, reservedWords)
    return errorIf(problem !== undefined, fieldId, `${label} ${problem}.`)
  }
}
