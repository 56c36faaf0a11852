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

export interface CocWrapperOptions {
  position?: 'pre' | 'post' | 'wrap'
}

export interface EventHandlerStubOptions {
  targetClass: string
  delegate: string
  targetKind?: 'class' | 'table'
  methodName?: string
}

export interface PrePostHandlerStubOptions {
  targetClass: string
  method: string
  phase: 'pre' | 'post'
  targetKind?: 'class' | 'table'
}

const MODIFIERS = new Set(
  'public private protected internal static final abstract display edit server client'.split(' '),
)

const TABLE_METHOD_OF_EVENT: Record<string, string> = {
  oninserting: 'insert',
  oninserted: 'insert',
  onupdating: 'update',
  onupdated: 'update',
  ondeleting: 'delete',
  ondeleted: 'delete',
}

/** Parses the header of an X++ method. Throws if the text isn't one. */
export function parseSignature(signature: string): ParsedSignature {
  const text = signature.trim().replace(/\s+/g, ' ')
  const match = /^(.+?) (\w+) ?\((.*)\)$/.exec(text)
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
    argNames: params.map((param) => param.name),
  }
}

/** A chain-of-command wrapper for the method with this signature, for use in an extension class. */
export function cocWrapper(signature: string, { position = 'wrap' }: CocWrapperOptions = {}): string {
  const { modifiers, returnType, name, params, argNames } = parseSignature(signature)
  const returnsNothing = returnType.toLowerCase() === 'void'
  const call = `next ${name}(${argNames.join(', ')});`

  // The platform refuses a wrapper that repeats the default values.
  const header = `${[...modifiers, returnType].join(' ')} ${name}(${parameterList(params)})`
  const body = [returnsNothing ? call : `${returnType} ret = ${call}`]
  if (position !== 'post') body.unshift('// pre-processing: runs before the chain')
  if (position !== 'pre') body.push('// post-processing: runs after the chain')
  if (!returnsNothing) body.push('return ret;')
  return methodText(header, body)
}

/** A handler for a delegate of a class, or for the table method behind a data event. */
export function eventHandlerStub(options: EventHandlerStubOptions): string {
  const { targetClass: target, delegate, targetKind = 'class', methodName } = options

  if (targetKind === 'table') {
    const method = TABLE_METHOD_OF_EVENT[delegate.toLowerCase()] ?? delegate
    return handlerText(
      `PostHandlerFor(tableStr(${target}), tableMethodStr(${target}, ${method}))`,
      methodName ?? `${target}_post_${method}`,
      'XppPrePostArgs _args',
      [
        `${target} ${variableName(target)} = _args.getRecord() as ${target};`,
        `// post-handler for ${target}.${method}`,
      ],
    )
  }
  return handlerText(
    `SubscribesTo(classStr(${target}), delegateStr(${target}, ${delegate}))`,
    methodName ?? `${target}_${delegate}`,
    'Common _sender, DataEventArgs _args',
    [`${target} ${variableName(target)} = _sender;`, `// handle ${delegate}`],
  )
}

/** A handler that runs before or after a method of a class or table. */
export function prePostHandlerStub(options: PrePostHandlerStubOptions): string {
  const { targetClass: target, method, phase, targetKind = 'class' } = options
  const attribute = phase === 'pre' ? 'PreHandlerFor' : 'PostHandlerFor'
  const isTable = targetKind === 'table'
  const names = isTable
    ? `tableStr(${target}), tableMethodStr(${target}, ${method})`
    : `classStr(${target}), methodStr(${target}, ${method})`

  return handlerText(`${attribute}(${names})`, `${target}_${phase}_${method}`, 'XppPrePostArgs _args', [
    `// ${phase}-handler for ${isTable ? 'table ' : ''}${target}.${method}`,
  ])
}

/** A static handler method below its attribute. */
export function handlerText(attribute: string, name: string, parameters: string, body: string[]): string {
  return `[${attribute}]\n    ${methodText(`public static void ${name}(${parameters})`, body)}`
}

export function parameterList(params: readonly { type: string; name: string }[]): string {
  return params.map(({ type, name }) => `${type} ${name}`).join(', ')
}

/** The usual name of a variable that holds a record or object of this type. */
export function variableName(type: string): string {
  return type.charAt(0).toLowerCase() + type.slice(1)
}

function methodText(header: string, body: string[]): string {
  return [header, '    {', ...body.map((line) => `        ${line}`), '    }'].join('\n')
}

/** Splits at the commas between parameters, not at those inside a default value such as `[1, 2]`. */
function splitParameters(list: string): string[] {
  const tokens = list.match(/"(?:\\.|[^"\\])*"|'(?:\\.|[^'\\])*'|./gs) ?? []
  const parts = ['']
  let depth = 0
  for (const token of tokens) {
    if ('([{'.includes(token)) depth++
    if (')]}'.includes(token)) depth--
    if (token === ',' && depth === 0) parts.push('')
    else parts[parts.length - 1] += token
  }
  return parts.map((part) => part.trim()).filter((part) => part !== '')
}

function parseParameter(text: string): SignatureParam {
  const equals = text.indexOf('=')
  const declaration = equals < 0 ? text : text.slice(0, equals)
  const defaultValue = equals < 0 ? '' : text.slice(equals + 1).trim()
  const words = declaration.split(' ').filter((word) => word !== '')
  const name = words.pop() ?? ''
  return { type: words.join(' '), name, ...(defaultValue && { defaultValue }) }
}
