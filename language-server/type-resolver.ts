import type { XppNode } from '@tarn-forge/xpp-parser'
import type { NameDeclaration } from './name-resolution'
import type { OwnTypes } from './own-type'

export interface TypeResolver {
  /** Returns the type of the value that ends with the token. */
  typeOf(end: XppNode | null): string | null
  /** Returns the map whose method a record calls after the "::". */
  mapBefore(separator: XppNode): string | null
  /** Returns the table whose fields a query can name, without a variable, at or after the token. */
  queriedTable(token: XppNode): string | null
}

/** Variables that every method can use without declaring them. */
const GLOBAL_VARIABLES: Partial<Record<string, string>> = {
  appl: 'Application',
  classfactory: 'ClassFactory',
  infolog: 'Info',
}

/** Variables whose types are declared by each other, or by themselves, end here. */
const MAX_TYPE_STEPS = 40

/** Resolves the types of expressions. */
export function createTypeResolver(
  { current, form }: OwnTypes,
  declarationsOf: (token: XppNode) => NameDeclaration[],
): TypeResolver {
  let steps = 0

  function typeOf(end: XppNode | null): string | null {
    if (!end || steps === MAX_TYPE_STEPS) return null
    const isOutermost = steps === 0
    steps++
    const type = typeOfValue(end)
    if (isOutermost) steps = 0
    return type
  }

  function typeOfValue(end: XppNode): string | null {
    const before = end.previousToken
    if (end.text === ']') return typeOf(openingOf(end)?.previousToken ?? null)
    if (end.text === ')') return typeOfBrackets(end)
    const text = end.text.toLowerCase()
    if (text === 'this') return current?.name ?? null
    if (text === 'super') return current?.base ?? null
    if (text === 'element' && form) return form.name
    if (before?.is('as')) return end.text
    if (!/^\w/.test(text)) return null
    const [declared] = declarationsOf(end)
    return declared ? declared.type : (GLOBAL_VARIABLES[text] ?? null)
  }

  /** Returns the type of a call, a new object, a query or an expression in brackets. */
  function typeOfBrackets(closing: XppNode): string | null {
    const opening = openingOf(closing)
    const called = opening?.previousToken
    if (!opening || !called) return null
    if (!/^\w/.test(called.text) || called.is('if') || called.is('while') || called.is('return')) {
      const first = opening.nextToken
      return typeOf(first?.is('select') ? recordOf(first.parent!) : closing.previousToken)
    }
    if (called.previousToken?.is('new')) return called.text
    return declarationsOf(called)[0]?.type ?? null
  }

  function mapBefore(separator: XppNode): string | null {
    const type = separator.previousToken
    return type?.previousToken?.text === '.' ? (declarationsOf(type)[0]?.type ?? null) : null
  }

  function queriedTable(token: XppNode): string | null {
    const target = token.closest('insert_recordset_statement')?.child('field_item')
    if (target && target.startOffset <= token.startOffset && token.endOffset <= target.endOffset) {
      return target.startOffset === token.startOffset ? null : typeOf(target.child('identifier'))
    }
    const isBeforeItem = token.is('setting') || token.text === ','
    if (isBeforeItem && token.parent?.is('update_recordset_statement')) return typeOf(recordOf(token.parent))
    for (const type of ['field_list', 'order_clause', 'group_clause', 'set_item', 'index_clause'] as const) {
      const clause = token.closest(type)
      if (!clause?.parent) continue
      if (type === 'set_item' && clause.startOffset !== token.startOffset) continue
      return typeOf(recordOf(clause.parent, clause))
    }
    return null
  }

  return { typeOf, mapBefore, queriedTable }
}

/** Returns the table variable of a query: the name after "from", or else the first name. */
function recordOf(query: XppNode, after?: XppNode): XppNode | null {
  const children = query.children.filter((child) => !after?.is('field_list') || child.index > after.index)
  const from = children.findIndex((child) => child.is('from'))
  return children.find((child, at) => at > from && child.is('identifier')) ?? null
}

/** Returns the bracket that the closing one belongs to. */
export function openingOf(closing: XppNode): XppNode | null {
  let depth = 0
  for (let token: XppNode | null = closing; token; token = token.previousToken) {
    if (token.text === ')' || token.text === ']') depth++
    else if ((token.text === '(' || token.text === '[') && --depth === 0) return token
    else if (token.text === '{' || token.text === '}') return null
  }
  return null
}
