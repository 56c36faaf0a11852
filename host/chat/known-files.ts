import type { ViewOptions } from '@tarn-forge/ai-tools'
import { textHash } from '@tarn-forge/common/text-hash'
import { fieldsOf } from '@tarn-forge/common/type-guards'

interface KnownVersion {
  hash: string
  /** The methods of this version that were read, in lower case, if the model may know the others from an older one. */
  methods?: Set<string>
}

export type KnownFiles = ReturnType<typeof createKnownFiles>

/**
 * The versions of the element files that a conversation has last read or written, by path. The model sends whole methods
 * from what it has read, so a write to another version would undo what the user has changed meanwhile.
 */
export function createKnownFiles() {
  const versions = new Map<string, KnownVersion>()

  return {
    noteRead(path: string, text: string, { methods = [], rawOffset }: ViewOptions) {
      const hash = textHash(text)
      const known = versions.get(path)
      const isPart = methods.length > 0 || rawOffset !== undefined
      if (!isPart || !known) versions.set(path, { hash })
      else if (known.hash !== hash) versions.set(path, { hash, methods: new Set(lowerCase(methods)) })
      else for (const name of lowerCase(methods)) known.methods?.add(name)
    },
    noteWritten(path: string, text: string) {
      versions.set(path, { ...versions.get(path), hash: textHash(text) })
    },
    /** For a file that turned out to be missing. */
    forget: (path: string) => void versions.delete(path),
    /**
     * Whether this is the version that was last read or written; null means that there is no such file. With the fields
     * of a write, only the parts that it changes must be known. A file that was never read counts as known.
     */
    isKnown(path: string, text: string | null, fields?: unknown) {
      const known = versions.get(path)
      if (!known) return true
      if (text === null || textHash(text) !== known.hash) return false
      return !fields || !known.methods || changesOnly(fields, known.methods)
    },
  }
}

function changesOnly(fields: unknown, methods: Set<string>): boolean {
  const { methods: sent, type: _type, name: _name, ...others } = fieldsOf(fields)
  const names = Array.isArray(sent) ? sent.map((method) => String(fieldsOf(method).name)) : []
  return Object.keys(others).length === 0 && lowerCase(names).every((name) => methods.has(name))
}

function lowerCase(names: string[]): string[] {
  return names.map((name) => name.toLowerCase())
}
