import { lstatSync, mkdirSync, readFileSync } from 'node:fs'
import { readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { createDebounce } from '@tarn-forge/common/debounce'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { parseJson } from '@tarn-forge/common/parse-json'
import { removePathSync } from '@tarn-forge/common/remove-path'
import { fieldsOf, isStringArray } from '@tarn-forge/common/type-guards'
import { replaceFileSync } from '../disk/replace-file'
import type { ChatMessage, ChatSession, ChatSessionMeta } from './channels'

/** The session files of one folder. No operation throws, and damaged files are skipped and left as they are. */
export interface SessionStore {
  /** Newest first. */
  list(): Promise<ChatSessionMeta[]>
  load(id: string): ChatSession | null
  /** Debounced. Every other operation writes the pending session first. */
  scheduleSave(session: ChatSession): void
  flush(): void
  rename(id: string, title: string): boolean
  /** Also returns true if there was no such file. */
  remove(id: string): boolean
  newId(): string
}

const MAX_SESSIONS = 50
const TITLE_CAP = 60
const DEFAULT_DEBOUNCE_MS = 500
/** An id becomes a file name, so it must not be able to leave the folder. */
const ID_PATTERN = /^[a-z0-9-]+$/
const ROLES: unknown[] = ['system', 'user', 'assistant', 'tool']

export function createSessionStore(dir: string, log: (line: string) => void): SessionStore {
  let counter = 0
  let pending: ChatSession | null = null
  const pathOf = (id: string) => join(dir, `${id}.json`)
  const save = createDebounce(() => {
    if (pending) write(pending.id, pending)
    pending = null
  }, DEFAULT_DEBOUNCE_MS)

  /** Saving is best effort: a failure must not disturb the conversation. */
  function attempt(action: string, change: () => void): boolean {
    try {
      change()
      return true
    } catch (error) {
      log(`could not ${action} a chat session: ${messageOf(error)}`)
      return false
    }
  }

  function write(id: string, session: ChatSession): boolean {
    return attempt('save', () => {
      mkdirSync(dir, { recursive: true })
      // A received project can have a link to any file of the user there.
      if (lstatSync(pathOf(id), { throwIfNoEntry: false })?.isSymbolicLink())
        throw new Error('the file is a link')
      replaceFileSync(pathOf(id), JSON.stringify(session, null, 2))
    })
  }

  function load(id: string): ChatSession | null {
    if (!ID_PATTERN.test(id)) return null
    save.flush()
    try {
      return parseSession(readFileSync(pathOf(id), 'utf8'))
    } catch {
      return null // The caller reports a missing or unreadable file as "not found".
    }
  }

  return {
    async list() {
      save.flush()
      const rows: ChatSessionMeta[] = []
      for (const name of await readdir(dir).catch(() => [])) {
        if (!name.endsWith('.json')) continue
        const session = await readFile(join(dir, name), 'utf8').then(parseSession, () => null)
        if (!session) continue
        const { id, title, createdAt, updatedAt } = session
        rows.push({ id, title, createdAt, updatedAt })
      }
      return rows.sort((a, b) => b.updatedAt.localeCompare(a.updatedAt)).slice(0, MAX_SESSIONS)
    },
    load,
    scheduleSave(session) {
      if (pending?.id !== session.id) save.flush()
      pending = session
      save.schedule()
    },
    flush: save.flush,
    rename(id, title) {
      const session = title.trim() ? load(id) : null
      return session !== null && write(id, { ...session, title: toTitle(title) })
    },
    remove(id) {
      if (!ID_PATTERN.test(id)) return false
      save.flush()
      return attempt('delete', () => removePathSync(pathOf(id)))
    },
    newId: () =>
      [Date.now().toString(36), (++counter).toString(36), Math.random().toString(36).slice(2, 8)].join('-'),
  }
}

export function toTitle(text: string): string {
  return text.trim().slice(0, TITLE_CAP)
}

export function isMessageList(value: unknown): value is ChatMessage[] {
  return (
    Array.isArray(value) &&
    value
      .map(fieldsOf)
      .every(
        ({ role, content, attachedUri }) =>
          ROLES.includes(role) &&
          (content === null || typeof content === 'string') &&
          (attachedUri === undefined || typeof attachedUri === 'string'),
      )
  )
}

function parseSession(text: string): ChatSession | null {
  const value = parseJson(text)
  return isSession(value) ? value : null
}

function isSession(value: unknown): value is ChatSession {
  const { id, title, createdAt, updatedAt, messages } = fieldsOf(value)
  const hasId = typeof id === 'string' && ID_PATTERN.test(id)
  return hasId && isStringArray([title, createdAt, updatedAt]) && isMessageList(messages)
}
