import { includesName } from '@tarn-forge/common/model-rules'
import { uniqueName } from '@tarn-forge/xml-metadata/designer/names'
import { parseSignature, valueTypeOf } from './signature'

export interface CocWrapperOptions {
  position?: 'pre' | 'post' | 'wrap'
}

export interface EventHandlerStubOptions {
  targetClass: string
  delegate: string
  targetKind?: 'class' | 'table'
  methodName?: string
  /** Whether the table's method is static. */
  isStatic?: boolean
}

const TABLE_METHOD_OF_EVENT = new Map<string, { method: string; phase: 'pre' | 'post' }>([
  ['oninserting', { method: 'insert', phase: 'pre' }],
  ['oninserted', { method: 'insert', phase: 'post' }],
  ['onupdating', { method: 'update', phase: 'pre' }],
  ['onupdated', { method: 'update', phase: 'post' }],
  ['ondeleting', { method: 'delete', phase: 'pre' }],
  ['ondeleted', { method: 'delete', phase: 'post' }],
])

/** A chain-of-command wrapper for the method with this signature, for use in an extension class. */
export function cocWrapper(signature: string, { position = 'wrap' }: CocWrapperOptions = {}): string {
  const { modifiers, returnType, name, params, argNames } = parseSignature(signature)
  const valueType = valueTypeOf({ returnType })
  const returnsNothing = valueType.toLowerCase() === 'void'
  const result = uniqueName('ret', (taken) => includesName(argNames, taken))
  const call = `next ${name}(${argNames.join(', ')});`

  // The platform refuses a wrapper that repeats the default values, and an abstract method with a body.
  const words = [...modifiers, returnType].join(' ').replace(/\babstract /gi, '')
  const header = `${words} ${name}(${parameterList(params)})`
  const body = [returnsNothing ? call : `${valueType} ${result} = ${call}`]
  if (position !== 'post') body.unshift('// pre-processing: runs before the chain')
  if (position !== 'pre') body.push('// post-processing: runs after the chain')
  if (!returnsNothing) body.push(`return ${result};`)
  return methodText(header, body)
}

/** A handler for a delegate of a class, or for the table method behind a data event. */
export function eventHandlerStub(options: EventHandlerStubOptions): string {
  const { targetClass: target, delegate, targetKind = 'class', methodName, isStatic = false } = options

  if (targetKind === 'table') {
    const { method, phase } = tableMethodOfEvent(delegate) ?? { method: delegate, phase: 'post' }
    const nameFunction = isStatic ? 'tableStaticMethodStr' : 'tableMethodStr'
    const record = `${target} ${variableName(target)} = _args.getThis() as ${target};`
    return handlerText(
      `${handlerAttribute(phase)}(tableStr(${target}), ${nameFunction}(${target}, ${method}))`,
      methodName ?? `${target}_${phase}_${method}`,
      'XppPrePostArgs _args',
      [...(isStatic ? [] : [record]), `// ${phase}-handler for ${target}.${method}`],
    )
  }
  return handlerText(
    `SubscribesTo(classStr(${target}), delegateStr(${target}, ${delegate}))`,
    methodName ?? `${target}_${delegate}`,
    'Common _sender, DataEventArgs _args',
    [`// handle ${delegate}`],
  )
}

/** Returns the table method behind one of the six insert, update and delete events, and when the event occurs. */
export function tableMethodOfEvent(event: string) {
  return TABLE_METHOD_OF_EVENT.get(event.toLowerCase())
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

function handlerAttribute(phase: string): string {
  return phase === 'pre' ? 'PreHandlerFor' : 'PostHandlerFor'
}

function methodText(header: string, body: string[]): string {
  return [header, '    {', ...body.map((line) => `        ${line}`), '    }'].join('\n')
}
