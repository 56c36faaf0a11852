// Reads the bodies of the debug adapter's messages, which are unchecked.
import { isNonEmptyString, isRecord } from '@tarn-forge/common/type-guards'

export interface CallFrame {
  name: string
  line: number
  column: number
  path?: string
}

/** Used when the adapter names no thread. */
export const DEFAULT_THREAD_ID = 1

export function framesOf(stackTraceBody: unknown): CallFrame[] {
  return listIn(stackTraceBody, 'stackFrames').map((frame) => ({
    name: textIn(frame, 'name') ?? '<frame>',
    line: Math.max(1, numberIn(frame, 'line') ?? 1),
    column: Math.max(1, numberIn(frame, 'column') ?? 1),
    path: textIn(fieldOf(frame, 'source'), 'path'),
  }))
}

export function stoppedThreadOf(stoppedBody: unknown): number {
  return numberIn(stoppedBody, 'threadId') ?? DEFAULT_THREAD_ID
}

/** Returns what the adapter says about the exception that has stopped the program, if one has. */
export function exceptionOf(stoppedBody: unknown): string | undefined {
  if (textIn(stoppedBody, 'reason') !== 'exception') return undefined
  return textIn(stoppedBody, 'text') ?? textIn(stoppedBody, 'description') ?? 'no details'
}

export function firstThreadOf(threadsBody: unknown): number {
  return numberIn(listIn(threadsBody, 'threads')[0], 'id') ?? DEFAULT_THREAD_ID
}

/** Returns nothing for telemetry. The text can end anywhere in a line. */
export function outputOf(outputBody: unknown): { text: string; isError: boolean } | undefined {
  const text = textIn(outputBody, 'output')?.replaceAll('\r\n', '\n')
  const category = textIn(outputBody, 'category')
  if (text === undefined || category === 'telemetry') return undefined
  return { text, isError: category === 'stderr' || category === 'console' }
}

function fieldOf(record: unknown, key: string): unknown {
  return isRecord(record) ? record[key] : undefined
}

function textIn(record: unknown, key: string) {
  const value = fieldOf(record, key)
  return isNonEmptyString(value) ? value : undefined
}

function numberIn(record: unknown, key: string) {
  const value = fieldOf(record, key)
  return typeof value === 'number' ? value : undefined
}

function listIn(record: unknown, key: string): unknown[] {
  const value = fieldOf(record, key)
  return Array.isArray(value) ? value : []
}
