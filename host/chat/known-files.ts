import type { ViewOptions } from '@tarn-forge/ai-tools'
import { parseJson } from '@tarn-forge/common/parse-json'
import { textHash } from '@tarn-forge/common/text-hash'
import { fieldsOf } from '@tarn-forge/common/type-guards'
import type { ChatToolCall } from '@tarn-forge/kimi-client'

interface KnownVersion {
  hash: string
  /** In lower case. Absent if all are known. */
  methods?: Set<string>
  /** Whether the parts that are no methods are known. */
  hasOtherParts: boolean
  /** Whether the model may know the remaining parts from an older version. */
  hasOlderParts: boolean
}

export type KnownFiles = ReturnType<typeof createKnownFiles>

/**
 * The versions of the element files that a conversation has last read or written, by path. The model sends whole methods
 * from what it has read, so a write to another version would undo what the user has changed meanwhile.
 */
export function createKnownFiles() {
  const versions = new Map<string, KnownVersion>()
  /** The number of the first result after each file turned out to have been changed by others. */
  const changes = new Map<string, number>()
  /** Calls in the order of their results. */
  const results = new WeakMap<ChatToolCall, number>()
  let resultCount = 0

  /** Returns what is known of the file if it is still this version. */
  function findSame(path: string, text: string) {
    const known = versions.get(path)
    if (known?.hash === textHash(text)) return known
    if (known) changes.set(path, resultCount)
    return undefined
  }

  /** Adds the parts to what is known, or replaces it if that was another version than `before`. */
  function addParts(path: string, before: string, after: string, methods: string[], hasOtherParts: boolean) {
    const known = versions.get(path)
    const same = findSame(path, before)
    versions.set(path, {
      hash: textHash(after),
      ...((!same || same.methods) && { methods: new Set([...(same?.methods ?? []), ...methods]) }),
      hasOtherParts: hasOtherParts || same?.hasOtherParts === true,
      hasOlderParts: known !== undefined && (!same || same.hasOlderParts),
    })
  }

  function addWhole(path: string, text: string) {
    versions.set(path, { hash: textHash(text), hasOtherParts: true, hasOlderParts: false })
  }

  return {
    /** Call this with every call that has run, after what it has read or written. */
    noteResult: (call: ChatToolCall) => void results.set(call, resultCount++),
    /** Whether others have changed the file between this call and a later one. */
    wasChangedAfter: (path: string, call: ChatToolCall) =>
      (results.get(call) ?? 0) < (changes.get(path) ?? 0),
    /** `view` is what the model gets of the text. Methods can be missing in it. */
    noteRead(path: string, text: string, view: string, { methods = [], rawOffset }: ViewOptions) {
      const isPart = methods.length > 0 || rawOffset !== undefined
      const shown = fieldsOf(parseJson(view))
      if (isPart || shown.cut) addParts(path, text, text, methodNames(shown), !isPart)
      else {
        findSame(path, text)
        addWhole(path, text)
      }
    },
    /** `before` is the text in which the fields were changed, or null for a new file. */
    noteWritten(path: string, before: string | null, text: string, fields: unknown) {
      if (before === null) addWhole(path, text)
      else addParts(path, before, text, methodNames(fields), false)
    },
    /** For a file that turned out to be missing. */
    forget(path: string) {
      if (versions.delete(path)) changes.set(path, resultCount)
    },
    /**
     * Returns "changed" if the model may know the file from another version than this one, and "unread" if it can't know
     * it. With the fields of a write, this is about the parts that they replace. `text` is null if there is no such file.
     */
    findGap(path: string, text: string | null, fields?: unknown): 'changed' | 'unread' | null {
      const known = versions.get(path)
      if (!known) return text === null ? null : 'unread'
      if (text === null || textHash(text) !== known.hash) return 'changed'
      if (!fields || replacesOnlyKnown(text, fields, known)) return null
      return known.hasOlderParts ? 'changed' : 'unread'
    },
  }
}

function replacesOnlyKnown(text: string, fields: unknown, { methods, hasOtherParts }: KnownVersion): boolean {
  const { methods: _methods, type: _type, name: _name, ...others } = fieldsOf(fields)
  if (!hasOtherParts && Object.keys(others).length > 0) return false
  const stored = text.toLowerCase()
  return methodNames(fields).every(
    (name) => !methods || methods.has(name) || !stored.includes(`<name>${name}</name>`),
  )
}

function methodNames(fields: unknown): string[] {
  const { methods } = fieldsOf(fields)
  return Array.isArray(methods) ? methods.map((method) => String(fieldsOf(method).name).toLowerCase()) : []
}
