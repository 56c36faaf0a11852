// A variable often has the name of its type, and a method that of what it returns:
// `SalesTable salesTable = salesLine.salesTable()`. The characters around a word show which of them it can be.

export type NameKind = 'method' | 'field' | 'type'

/** Longer than any list of names in parentheses before a word. */
const LOOK_BEHIND = 300
const LOOK_AHEAD = 40
/** The longest part of a query that is read to recognise its fields. */
const MAX_QUERY_LENGTH = 3000

const METHOD_ARGUMENT =
  /\b(?:\w*(?:method|delegate)str|identifierstr|literalstr|eventhandler)\s*\(\s*(?:\w+\s*(?:,|::|\.)\s*)*$/i
const FIELD_ARGUMENT = /\b\w*field(?:num|str|pname)\s*\(\s*(?:\w+\s*,\s*)+$/i
const TYPE_ARGUMENT = /\b\w+(?:str|num)\s*\(\s*$/i
const QUERY = /\b(?:select|join|update_recordset|insert_recordset)\b[^;{}]*$/i
/** What follows a variable in a query or an expression. Any other word makes the one before it a type. */
const VARIABLE_FOLLOWED_BY =
  /^\s+(?:where|join|exists|notexists|outer|order|group|index|setting|as|is|in|like|div|mod)\b/i

/** A word before a method's name is the type that it returns, or a modifier, unless it is one of these. */
const BEFORE_CALL = new Set(
  'and as await by case div do else in is like mod new next not or print return throw where'.split(' '),
)

/** Whether the name at the offset, which a bracket follows, is that of a method or local function declared there. */
export function isMethodDeclaration(text: string, offset: number): boolean {
  const [, before] =
    /\b([a-z_]\w*)[^\S\n]+$/i.exec(text.slice(Math.max(0, offset - LOOK_BEHIND), offset)) ?? []
  return before !== undefined && !BEFORE_CALL.has(before.toLowerCase())
}

const BEFORE_TABLE = 'select|from|join|delete_from|update_recordset|insert_recordset|firstonly\\d*|forupdate'

/** Returns a function that reports whether a query in the text names the table itself, and not a variable. */
export function tableInQueries(text: string, table: string): (offset: number) => boolean {
  const declaration = `\\b(?!(?:${BEFORE_TABLE}|return|else)\\b)\\w+\\s+${table}\\s*[;,=)]|,\\s*${table}\\s*[;,=)]`
  let isVariable: boolean | undefined
  return (offset) => {
    const before = text.slice(Math.max(0, offset - LOOK_AHEAD), offset)
    if (!new RegExp(`\\b(?:${BEFORE_TABLE})\\s+$`, 'i').test(before)) return false
    // A form declares a variable for each of its data sources.
    isVariable ??= new RegExp(`${declaration}|<AxForm[\\s>]`, 'i').test(text)
    return !isVariable
  }
}

/** Whether the word at the offset follows a dot or a double colon. */
export function isMember(text: string, offset: number): boolean {
  return /(?:\.|::)\s*$/.test(text.slice(Math.max(0, offset - LOOK_AHEAD), offset))
}

/** Whether the word is the map in `record.Map::method()`. */
function isMapCall(before: string, after: string): boolean {
  return /\.\s*$/.test(before) && /^\s*::/.test(after)
}

/** Whether the word at the offset, which is in code but not in a comment or a string, can name such a thing. */
export function canName(kind: NameKind, text: string, offset: number, length: number): boolean {
  const before = text.slice(Math.max(0, offset - LOOK_BEHIND), offset)
  const after = text.slice(offset + length, offset + length + LOOK_AHEAD)
  const isCalled = /^\s*\(/.test(after)
  switch (kind) {
    case 'method':
      return (
        (isCalled && !/\bnew\s+$/i.test(before)) ||
        /^\s*[+-]=\s*eventhandler\b/i.test(after) ||
        METHOD_ARGUMENT.test(before)
      )
    case 'field':
      if (isCalled) return false
      if (/\.\s*(?:\w+\s*::\s*)?$/.test(before) || FIELD_ARGUMENT.test(before)) return true
      return (
        /[\w,(]\s*$/.test(before) &&
        !/^\s*\./.test(after) &&
        QUERY.test(text.slice(Math.max(0, offset - MAX_QUERY_LENGTH), offset))
      )
    case 'type':
      if (isMember(text, offset)) return isMapCall(before, after)
      return (
        /^\s*::/.test(after) ||
        (/^\s+\w/.test(after) && !VARIABLE_FOLLOWED_BY.test(after)) ||
        /\b(?:new|extends|implements|as|is)\s+$/i.test(before) ||
        TYPE_ARGUMENT.test(before)
      )
  }
}
