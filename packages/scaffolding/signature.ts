export interface SignatureParam {
  type: string
  name: string
  defaultValue?: string
}

export interface ParsedSignature {
  modifiers: string[]
  returnType: string
  name: string
  params: SignatureParam[]
  argNames: string[]
}

const MODIFIERS: ReadonlySet<string> = new Set(
  'public private protected internal static final abstract display edit server client'.split(' '),
)

// Both are far above anything real, and keep damaged text from blocking the caller's thread.
const MAX_SIGNATURE_LENGTH = 20_000
/** Includes the attributes and comments before the method's name. */
const MAX_HEADER_LENGTH = 50_000

/** Plain text, a verbatim string, a string, a comment, or any single character. What is not closed extends to the end. */
const TOKEN =
  /[^@"'/()[\]{}<>,=]+|@"[^"]*(?:"|$)|@'[^']*(?:'|$)|"(?:\\.|[^"\\])*(?:"|\\?$)|'(?:\\.|[^'\\])*(?:'|\\?$)|\/\/[^\n]*|\/\*.*?(?:\*\/|$)|./gs

/** Parses the header of an X++ method, ignoring its attributes and comments. Throws if the text isn't one. */
export function parseSignature(signature: string): ParsedSignature {
  if (signature.length > MAX_SIGNATURE_LENGTH)
    throw new Error(`a method signature can't have ${signature.length} characters`)
  const text = withoutAttributesAndComments(signature).replace(/\s+/g, ' ')
  const match = text.endsWith(')') && /^(.+?) (\w+) ?\((.*)\)$/.exec(text)
  if (!match) throw new Error(`not a method signature: ${signature}`)

  const [, head, name, list] = match
  const words = head!.split(' ')
  const returnType = words.filter((word) => !MODIFIERS.has(word)).join(' ')
  if (!returnType) throw new Error(`missing return type in signature: ${signature}`)

  const params = splitParameters(list!).map(parseParameter)
  return {
    modifiers: words.filter((word) => MODIFIERS.has(word)),
    returnType,
    name: name!,
    params,
    // An array parameter is declared as `int _values[10]` and passed as `_values`.
    argNames: params.map((param) => param.name.replace(/\[.*/, '')),
  }
}

/** Returns the return type without the modifiers that `parseSignature` leaves in it, such as "Public". */
export function valueTypeOf({ returnType }: Pick<ParsedSignature, 'returnType'>): string {
  return returnType
    .split(' ')
    .filter((word) => !MODIFIERS.has(word.toLowerCase()))
    .join(' ')
}

/** Returns the name in the header of a method's source, or "unnamed". */
export function methodNameOf(source: string): string {
  return findMethodName(source) ?? 'unnamed'
}

export function findMethodName(source: string): string | undefined {
  return /\b(\w+)\s*\(/.exec(withoutAttributesAndComments(source.slice(0, MAX_HEADER_LENGTH)))?.[1]
}

function withoutAttributesAndComments(source: string): string {
  const tokens = tokenize(source).map((token) => (/^\/[/*]/.test(token) ? ' ' : token))
  let depth = 0
  for (const [index, token] of tokens.entries()) {
    if (token === '[') depth++
    else if (depth === 0 && token.trim()) return tokens.slice(index).join('').trim()
    else if (token === ']') depth--
  }
  return ''
}

/** Splits at the commas between parameters, not at those in a default value or in `Dictionary<str, int>`. */
function splitParameters(list: string): string[] {
  const parts: string[] = []
  let part = ''
  let depth = 0
  // In a default value, "<" and ">" are operators.
  let isInDefault = false
  for (const token of tokenize(list)) {
    if ((isInDefault ? '([{' : '([{<').includes(token)) depth++
    if ((isInDefault ? ')]}' : ')]}>').includes(token)) depth--
    if (token === ',' && depth === 0) {
      parts.push(part)
      part = ''
      isInDefault = false
    } else {
      part += token
      isInDefault ||= token.includes('=')
    }
  }
  return [...parts, part].map((text) => text.trim()).filter((text) => text !== '')
}

function parseParameter(text: string): SignatureParam {
  const equals = text.indexOf('=')
  const declaration = equals < 0 ? text : text.slice(0, equals)
  const defaultValue = equals < 0 ? '' : text.slice(equals + 1).trim()
  const words = declaration
    .replace(/ ?\[[^\][]*\]/g, (dimension) => dimension.replaceAll(' ', ''))
    .split(' ')
    .filter((word) => word !== '')
  const name = words.pop() ?? ''
  return { type: words.join(' '), name, ...(defaultValue && { defaultValue }) }
}

function tokenize(text: string): string[] {
  return text.match(TOKEN) ?? []
}
