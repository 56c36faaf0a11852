import type { XppNode } from '@tarn-forge/xpp-parser'

// A variable often has the name of its type, and a method that of what it returns:
// `SalesTable salesTable = salesLine.salesTable()`. The tokens around a word show which of them it can be.

export type NameKind = 'method' | 'field' | 'type'

/** Functions whose last argument is a method, a field, or whose first one is a type. */
const METHOD_FUNCTION = /(?:method|delegate)str$/i
/** Functions whose only argument can be a method. */
const NAME_FUNCTION = /^(?:identifierstr|literalstr|eventhandler)$/i
const FIELD_FUNCTION = /field(?:num|str|pname)$/i
/** Leaves out those that take a value, such as `num2Str(rate)` and `subStr(phone, 1, 3)`. */
const TYPE_FUNCTION = /(?<!2|^sub)(?:str|num|pname|cnt)$/i

/** Whether the word, which is in code but not in a comment or a string, can name such a thing. */
export function canName(kind: NameKind, token: XppNode): boolean {
  const before = token.previousToken
  const after = token.nextToken
  if (isAttributeName(token)) return kind === 'type'
  switch (kind) {
    case 'method': {
      if (after?.text === '(') return !before?.is('new')
      if (isBeforeHandler(token)) return true
      const around = functionAround(token)
      if (!around || after?.text === '::') return false
      return (around.hasArgumentsBefore ? METHOD_FUNCTION : NAME_FUNCTION).test(around.name)
    }
    case 'field': {
      if (after?.text === '(' || isBeforeHandler(token)) return false
      if (before?.text === '.') return after?.text !== '::'
      if (before?.text === '::') return isMapCall(before.previousToken)
      const around = functionAround(token)
      if (around && FIELD_FUNCTION.test(around.name)) return around.hasArgumentsBefore
      return isQueriedField(token)
    }
    case 'type': {
      if (isMember(token)) return isMapCall(token)
      if (after?.text === '::' || token.is('type_identifier') || token.parent?.is('type')) return true
      const { parent } = token
      if (parent?.is('class_declaration') || parent?.is('interface_declaration')) return true
      if (before && ['new', 'extends', 'implements', 'as', 'is'].includes(before.text.toLowerCase()))
        return true
      const around = functionAround(token)
      return around !== null && !around.hasArgumentsBefore && TYPE_FUNCTION.test(around.name)
    }
  }
}

/** Whether the word is the name of an attribute, such as `[Obsolete]`. It means a class, with or without "Attribute". */
export function isAttributeName({ parent, startOffset }: XppNode): boolean {
  return parent?.is('attribute') === true && parent.startOffset === startOffset
}

/** Whether the word is a delegate to which an event handler is added: `pricing.priced += eventhandler(…)`. */
function isBeforeHandler({ nextToken }: XppNode): boolean {
  const isAssigned = nextToken?.text === '+=' || nextToken?.text === '-='
  return isAssigned && /^eventhandler$/i.test(nextToken.nextToken?.text ?? '')
}

/** Whether the word follows a dot or a double colon. */
export function isMember(token: XppNode): boolean {
  const before = token.previousToken?.text
  return before === '.' || before === '::'
}

/** Whether the word is the map in `record.Map::method()`. */
function isMapCall(token: XppNode | null): boolean {
  return token?.previousToken?.text === '.' && token.nextToken?.text === '::'
}

/** Deeper than the arguments of any function that names something: `formDataFieldStr(Form, DataSource, Field)`. */
const MAX_ARGUMENT_TOKENS = 8

/** Returns the function of which the word is an argument, or a part of one such as `Type::method`. */
export function functionAround(
  token: XppNode,
): { name: string; arguments: string[]; hasArgumentsBefore: boolean } | null {
  const names: string[] = []
  let at = token.previousToken
  for (let steps = 0; at && steps < MAX_ARGUMENT_TOKENS; steps++, at = at.previousToken) {
    if (at.text === '(') {
      const name = at.previousToken
      if (!name || !/^\w+$/.test(name.text) || isMember(name)) return null
      return { name: name.text, arguments: names, hasArgumentsBefore: token.previousToken!.text === ',' }
    }
    if (/^\w+$/.test(at.text)) names.unshift(at.text)
    else if (at.text !== ',' && at.text !== '::' && at.text !== '.') return null
  }
  return null
}

/** Whether the word is a field that a query names without a variable. */
export function isQueriedField(token: XppNode): boolean {
  if (token.nextToken?.text === '.') return false
  const item = token.closest('set_item')
  if (item) return item.startOffset === token.startOffset
  const target = token.closest('field_item')
  if (target?.parent?.is('insert_recordset_statement')) return target.startOffset !== token.startOffset
  return (
    token.closest('field_list') !== null ||
    token.closest('order_clause') !== null ||
    token.closest('group_clause') !== null
  )
}

const BEFORE_TABLE = new Set(
  'select from join delete_from update_recordset insert_recordset forupdate'.split(' '),
)

/** Whether the word follows a keyword of a query that can precede its table. */
export function isQueriedTable(token: XppNode): boolean {
  const before = token.previousToken?.text.toLowerCase() ?? ''
  return BEFORE_TABLE.has(before) || /^firstonly\d*$/.test(before)
}
