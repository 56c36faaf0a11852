import { IDENTIFIER } from './model-rules'

/** No element of the platform has a longer name. */
export const MAX_ELEMENT_NAME_LENGTH = 81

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
