import type { ErrorResult } from '@tarn-forge/common/ipc-result'
import type { ChatMessage, ChatSession, ChatSessionScope } from './channels'
import { type SessionStore, toTitle } from './session-store'

interface SessionRouterDeps {
  globalSessionDir: string
  /** Returns null while no project is active. */
  getProjectScope(): ChatSessionScope | null
  createStore(dir: string): SessionStore
  seedScopeDir(dir: string): void
  /** Called before the folder changes, to stop a running request. */
  onScopeChange(): void
}

export type SessionRouter = ReturnType<typeof createSessionRouter>

/** Chooses the session folder (the active project's or the global one) and keeps the live session. */
export function createSessionRouter(deps: SessionRouterDeps) {
  const globalScope: ChatSessionScope = { dir: deps.globalSessionDir, label: 'Global', project: false }
  let scope = globalScope
  let store = deps.createStore(scope.dir)
  /** The session that the next exchange may continue, as last recorded or loaded. */
  let live: ChatSession | null = null
  /** Counts how often the live session was detached or adopted. */
  let generation = 0
  let lastSaveMs = 0

  function replaceLive(session: ChatSession | null) {
    live = session
    generation++
  }

  function syncSessionStore(): ChatSessionScope {
    const previousDir = scope.dir
    scope = deps.getProjectScope() ?? globalScope
    if (scope.dir === previousDir) return scope
    store.flush()
    deps.onScopeChange()
    store = deps.createStore(scope.dir)
    replaceLive(null)
    if (scope.project) deps.seedScopeDir(scope.dir)
    return scope
  }

  function currentStore(): SessionStore {
    syncSessionStore()
    return store
  }

  function record(target: SessionStore, ownsLive: boolean, messages: ChatMessage[]) {
    if (messages.length === 0) return
    // Sessions are ordered by this time, so it must increase even within one millisecond.
    lastSaveMs = Math.max(Date.now(), lastSaveMs + 1)
    const updatedAt = new Date(lastSaveMs).toISOString()
    const continued = ownsLive && live && startsWith(messages, transcriptOf(live.messages)) ? live : null
    const prompt = messages.find(({ role }) => role === 'user')?.content ?? ''
    const session: ChatSession = {
      id: continued?.id ?? target.newId(),
      title: (continued?.title ?? toTitle(prompt)) || 'Chat',
      createdAt: continued?.createdAt ?? updatedAt,
      updatedAt,
      messages,
    }
    if (ownsLive) live = session
    target.scheduleSave(session)
    // A dropped store is not flushed at quit.
    if (target !== store) target.flush()
  }

  return {
    syncSessionStore,
    flush: () => store.flush(),

    /**
     * Call this when a turn starts. The returned function records its conversation in the folder of that moment,
     * and as a new session if the live one has been replaced since.
     */
    beginExchange(): (conversation: ChatMessage[]) => void {
      const target = currentStore()
      const startGeneration = generation
      return (conversation) => record(target, generation === startGeneration, transcriptOf(conversation))
    },

    listSessions: () => currentStore().list(),
    loadSession(id: string): ErrorResult<{ session: ChatSession }> {
      const session = currentStore().load(id)
      if (!session) return { ok: false, error: 'session not found' }
      replaceLive(session)
      return { ok: true, session }
    },
    newSession() {
      currentStore().flush()
      replaceLive(null)
    },
    renameSession(id: string, title: string): ErrorResult {
      if (!currentStore().rename(id, title)) return { ok: false, error: 'session not found or title empty' }
      if (live?.id === id) live = { ...live, title: toTitle(title) }
      return { ok: true }
    },
    deleteSession(id: string): ErrorResult {
      if (!currentStore().remove(id)) return { ok: false, error: 'invalid session id' }
      if (live?.id === id) replaceLive(null)
      return { ok: true }
    },
  }
}

function transcriptOf(messages: ChatMessage[]): ChatMessage[] {
  return messages.filter(({ role, content }) => content && (role === 'user' || role === 'assistant'))
}

export function startsWith(messages: ChatMessage[], prefix: ChatMessage[]): boolean {
  return prefix.every(
    ({ role, content }, index) => messages[index]?.role === role && messages[index].content === content,
  )
}
