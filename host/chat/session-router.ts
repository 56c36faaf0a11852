import { splitAttachedPrompt } from '@tarn-forge/common/chat-attachment'
import type { ErrorResult } from '@tarn-forge/common/ipc-result'
import type { ShellWindow } from '../shell/desktop-shell'
import { whenPageIsGone } from '../shell/when-page-is-gone'
import type { ChatMessage, ChatSession, ChatSessionScope } from './channels'
import { CANCELLED } from './chat-turn'
import { type SessionStore, toTitle } from './session-store'
import { createToolMemory, startsWith } from './tool-memory'

interface SessionRouterDeps {
  globalSessionDir: string
  /** Returns null while no project is active. */
  getProjectScope(): ChatSessionScope | null
  createStore(dir: string): SessionStore
  /** Called for the folder of a project when something is saved there. */
  seedScopeDir(dir: string): void
  /** The conversation that this window shows was deleted, in any window. */
  onDeleted(window: ShellWindow): void
}

/** What the chat of one window shows, from New Chat or the opening of a saved session until the next of these. */
export interface Conversation {
  readonly toolMemory: ReturnType<typeof createToolMemory>
  /** Aborted when the window leaves the conversation, which ends its reply. Its reason is an error for the user. */
  readonly left: AbortSignal
  /** Saves all its messages. Listeners of `left` can still call this. */
  record(messages: ChatMessage[]): void
}

interface OpenConversation extends Conversation {
  /** The session that holds it. Null until its first exchange is recorded. */
  sessionId: string | null
  isDeleted: boolean
  leave(reason?: string): void
}

const MAX_TOOL_MEMORIES = 20

export type SessionRouter = ReturnType<typeof createSessionRouter>

/** Chooses the session folder (the active project's or the global one), and keeps the conversation of each window. */
export function createSessionRouter(deps: SessionRouterDeps) {
  const globalScope: ChatSessionScope = { dir: deps.globalSessionDir, label: 'Global', project: false }
  let scope = globalScope
  let store = deps.createStore(scope.dir)
  const conversations = new Map<ShellWindow, OpenConversation>()
  /** What the tools have read for the latest sessions, for when one of them is opened again. */
  const toolMemories = new Map<string, Conversation['toolMemory']>()
  let lastSaveMs = 0

  function toolMemoryOf(sessionId: string | null) {
    const memory = sessionId === null ? undefined : toolMemories.get(sessionId)
    // Another window's conversation goes on to read other versions of the files.
    const isInUse = [...conversations.values()].some(({ toolMemory }) => toolMemory === memory)
    return memory && !isInUse ? memory : createToolMemory()
  }

  function keepToolMemory({ sessionId, toolMemory }: OpenConversation) {
    if (sessionId === null) return
    toolMemories.delete(sessionId)
    toolMemories.set(sessionId, toolMemory)
    const [oldest = ''] = toolMemories.keys()
    if (toolMemories.size > MAX_TOOL_MEMORIES) toolMemories.delete(oldest)
  }

  function createConversation(sessionId: string | null): OpenConversation {
    const controller = new AbortController()
    const target = store
    const { dir, project } = scope
    const conversation: OpenConversation = {
      sessionId,
      isDeleted: false,
      toolMemory: toolMemoryOf(sessionId),
      left: controller.signal,
      leave: (reason = CANCELLED) => controller.abort(new Error(reason)),
      record(messages) {
        if (conversation.isDeleted) return
        conversation.sessionId = save(target, conversation.sessionId, transcriptOf(messages))
        keepToolMemory(conversation)
        if (project && conversation.sessionId !== null) deps.seedScopeDir(dir)
      },
    }
    return conversation
  }

  /** Replaces the window's conversation, by an empty one or by a saved session. */
  function startConversation(window: ShellWindow, sessionId: string | null = null) {
    const previous = conversations.get(window)
    conversations.delete(window)
    const conversation = createConversation(sessionId)
    conversations.set(window, conversation)
    if (previous) previous.leave()
    else
      whenPageIsGone(window, () => {
        conversations.get(window)?.leave()
        conversations.delete(window)
      })
    return conversation
  }

  /** Replaces the conversations of all windows. The pages go on showing theirs, and the next exchange saves a copy. */
  function restartConversations() {
    for (const window of [...conversations.keys()]) startConversation(window)
  }

  function syncSessionStore(): ChatSessionScope {
    const previousDir = scope.dir
    scope = deps.getProjectScope() ?? globalScope
    if (scope.dir === previousDir) return scope
    const previousStore = store
    store = deps.createStore(scope.dir)
    restartConversations()
    previousStore.flush()
    return scope
  }

  function currentStore(): SessionStore {
    syncSessionStore()
    return store
  }

  /**
   * Returns the id of the session that now holds the messages. It's a new one if the given session has been continued
   * in another window.
   */
  function save(target: SessionStore, sessionId: string | null, messages: ChatMessage[]): string | null {
    if (messages.length === 0) return sessionId
    // Sessions are ordered by this time, so it must increase even within one millisecond.
    lastSaveMs = Math.max(Date.now(), lastSaveMs + 1)
    const updatedAt = new Date(lastSaveMs).toISOString()
    const saved = sessionId === null ? null : target.load(sessionId)
    const continued = saved && startsWith(messages, transcriptOf(saved.messages)) ? saved : null
    const prompt = messages.find(({ role }) => role === 'user')?.content ?? ''
    const session: ChatSession = {
      id: continued?.id ?? target.newId(),
      title: (continued?.title ?? toTitle(splitAttachedPrompt(prompt).prompt)) || 'Chat',
      createdAt: continued?.createdAt ?? updatedAt,
      updatedAt,
      messages,
    }
    target.scheduleSave(session)
    return session.id
  }

  return {
    syncSessionStore,
    flush: () => store.flush(),

    /** Ends all replies and clears what the tools remember, because it belongs to another environment. */
    forgetEnvironment(reason: string) {
      for (const conversation of conversations.values()) conversation.leave(reason)
      toolMemories.clear()
      for (const [window, { sessionId }] of [...conversations]) startConversation(window, sessionId)
    },

    conversationOf(window: ShellWindow): Conversation {
      syncSessionStore()
      return conversations.get(window) ?? startConversation(window)
    },

    listSessions: () => currentStore().list(),
    loadSession(window: ShellWindow, id: string): ErrorResult<{ session: ChatSession }> {
      const sessions = currentStore()
      if (sessions.load(id)) startConversation(window, id)
      // The reply that has just ended may belong to the same session.
      const session = sessions.load(id)
      return session ? { ok: true, session } : { ok: false, error: 'session not found' }
    },
    newSession(window: ShellWindow) {
      const sessions = currentStore()
      startConversation(window)
      sessions.flush()
    },
    renameSession(id: string, title: string): ErrorResult {
      if (currentStore().rename(id, title)) return { ok: true }
      return { ok: false, error: 'session not found or title empty' }
    },
    deleteSession(id: string): ErrorResult {
      if (!currentStore().remove(id)) return { ok: false, error: 'invalid session id' }
      for (const [window, conversation] of [...conversations]) {
        if (conversation.sessionId !== id) continue
        conversation.isDeleted = true
        startConversation(window)
        deps.onDeleted(window)
      }
      return { ok: true }
    },
  }
}

function transcriptOf(messages: ChatMessage[]): ChatMessage[] {
  return messages.filter(({ role, content }) => content && (role === 'user' || role === 'assistant'))
}
