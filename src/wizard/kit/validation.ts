import { IDENTIFIER } from '@tarn-forge/common/model-rules'
import type { ValidationIssue } from './wizard-definition'

const WIZARD_NAME_MAX_LENGTH = 40

const XPP_RESERVED_WORDS = new Set(
  `abstract anytype as asc at average boolean break breakpoint by case catch changecompany class client common
  container continue count date default delegate delete_from desc display div do edit else enum eventhandler exists
  extends false final firstfast firstonly firstonly1 firstonly10 firstonly100 firstonly1000 flush for forceliterals
  forcenestedloop forceplaceholders forceselectorder from group guid if implements in index inner insert_recordset int
  int64 interface join like max min mod new next nofetch notin null optimisticlock order outer pause pessimisticlock
  print private protected public real repeatableread retry return reverse select server set static str sum super
  switch this throw true try ttsabort ttsbegin ttscommit update_recordset utcdatetime validtimestate var void where
  while window`.split(/\s+/),
)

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
export const validateXppIdentifier = identifierCheck(WIZARD_NAME_MAX_LENGTH, XPP_RESERVED_WORDS)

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
    const problem = findProblem(value, maxLength, reservedWords)
    return errorIf(problem !== undefined, fieldId, `${label} ${problem}.`)
  }
}

function findProblem(
  value: string,
  maxLength: number,
  reservedWords: ReadonlySet<string>,
): string | undefined {
  if (!value.trim()) return 'is required'
  if (!IDENTIFIER.test(value))
    return `must match ${IDENTIFIER.source} (letter first, then letters/digits/underscore)`
  if (value.length > maxLength) return `must be ${maxLength} characters or fewer`
  return reservedWords.has(value.toLowerCase()) ? 'is an X++ reserved word' : undefined
}
