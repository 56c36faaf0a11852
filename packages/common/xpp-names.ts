// The rules for names of new elements and fields, wherever they are created or renamed.
import { IDENTIFIER, sameName } from './model-rules'
import { RECORD_FIELDS } from './record-members'

/** No element of the platform has a longer name. */
export const MAX_ELEMENT_NAME_LENGTH = 81

/** X++ declares variables with the names of all these, so no two of them can be equal. */
const TYPES_OF_VARIABLES = ['AxClass', 'AxDataEntityView', 'AxEdt', 'AxEnum', 'AxMap', 'AxTable', 'AxView']

/**
 * The elements that X++ names, or that are otherwise created under the same rules. The type can come from a folder,
 * which may be spelled in lower case.
 */
const NAMED_IN_CODE =
  /^Ax(Class|DataEntityView|Edt|Enum|Form|Map|Menu(Item(Action|Display|Output))?|Query|Report|Security(Duty|Privilege|Role)|Table|View)$/i

export const XPP_RESERVED_WORDS: ReadonlySet<string> = new Set(
  `abstract anytype as asc at average boolean break breakpoint by case catch changecompany class client common
  container continue count date default delegate delete_from desc display div do edit else enum eventhandler exists
  extends false final firstfast firstonly firstonly1 firstonly10 firstonly100 firstonly1000 flush for forceliterals
  forcenestedloop forceplaceholders forceselectorder from group guid if implements in index inner insert_recordset int
  int64 interface join like max min mod new next nofetch notin null optimisticlock order outer pause pessimisticlock
  print private protected public real repeatableread retry return reverse select server set static str sum super
  switch this throw true try ttsabort ttsbegin ttscommit update_recordset utcdatetime validtimestate var void where
  while window`.split(/\s+/),
)

/** Returns why X++ can't use the name, as the end of a sentence that begins with its label, or undefined if it can. */
export function findNameProblem(
  name: string,
  maxLength = MAX_ELEMENT_NAME_LENGTH,
  reservedWords = XPP_RESERVED_WORDS,
): string | undefined {
  if (!name.trim()) return 'is required'
  if (!IDENTIFIER.test(name))
    return `must match ${IDENTIFIER.source} (letter first, then letters/digits/underscore)`
  if (name.length > maxLength) return `must be ${maxLength} characters or fewer`
  return reservedWords.has(name.toLowerCase()) ? 'is an X++ reserved word' : undefined
}

/** Whether elements of the two types can't have the same name. */
export function shareNames(type: string, other: string): boolean {
  const isListed = (candidate: string) => TYPES_OF_VARIABLES.some((listed) => sameName(listed, candidate))
  return sameName(type, other) || (isListed(type) && isListed(other))
}

/** Like `findNameProblem`, for the name of an element. That of an extension is `<extended element>.<suffix>`. */
export function findElementNameProblem(type: string, name: string): string | undefined {
  if (name.length > MAX_ELEMENT_NAME_LENGTH) return `must be ${MAX_ELEMENT_NAME_LENGTH} characters or fewer`
  return NAMED_IN_CODE.test(type) ? findNameProblem(name) : undefined
}

/** Returns the proposed name of an element that belongs to another one. The other's name is shortened if necessary. */
export function withNameEnd(name: string, end: string): string {
  return name.slice(0, MAX_ELEMENT_NAME_LENGTH - end.length) + end
}

/** Returns why a table, or an extension of one, can't declare a field of this name, or undefined if it can. */
export function findFieldNameProblem(name: string): string | undefined {
  const system = Object.keys(RECORD_FIELDS).find((field) => sameName(field, name))
  if (system && /^(Created|Modified)/.test(system))
    return `"${system}" is a system field, which a table has if its property ${system} is Yes`
  if (system) return `every table already has a field "${system}"`
  return name.length > MAX_ELEMENT_NAME_LENGTH
    ? `the field name "${name}" must be ${MAX_ELEMENT_NAME_LENGTH} characters or fewer`
    : undefined
}

/** Returns the names by which attributes in code can mean the class: `[Obsolete]` stands for `ObsoleteAttribute`. */
export function attributeNames(className: string): string[] {
  const [, short] = /^(\w+)Attribute$/i.exec(className) ?? []
  return short ? [className, short] : [className]
}
