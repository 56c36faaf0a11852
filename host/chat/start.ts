// One turn runs at a time, whichever window has sent it (`chat-service.ts`). Each window has its own conversation
// (`session-router.ts`), and its turn ends when the window leaves it, for example by New Chat. Another environment or
// metadata root ends the turn, too, and clears what the tools remember.
//
// A write is prepared once (`metadata-files.ts`), so the approval previews exactly the text that is written. The
// model's fields are laid over the file, with methods and other named items matched by name
// (`packages/ai-tools/propose-text.ts`). The write is refused if the file differs from what the conversation has last
// read or written (`known-files.ts`), and in auto mode also if the conversation has never read what it replaces. When a
// file changes while its approval waits, a new approval with an id of its own replaces that one.
//
// A prompt keeps the URI of its attachment: no element is changed in place of an attached file that is outside the open
// metadata folder (`other-attachments.ts`).
import { dirname, join, resolve } from 'node:path'
import { fsPathToCanonicalUri } from '@tarn-forge/common/canonical-file-uri'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { optionalString } from '@tarn-forge/common/type-guards'
import { listModels, streamChatCompletion } from '@tarn-forge/kimi-client'
import type { AotService } from '../aot/aot-service'
import type { OmitPrebuilt } from '../build/prebuilt-packages'
import { describeChange } from '../environment/open-context'
import type { Renamed } from '../explorer/channels'
import type { ReportFileChanges } from '../explorer/report-file-changes'
import type { UnsavedTexts } from '../files/unsaved-texts'
import type { HostContext } from '../host-context'
import { ensureProjectAiFolder, isLinked, sessionsDirOf } from '../projects/project-ai'
import type { ProjectService } from '../projects/start'
import type { ShellWindow } from '../shell/desktop-shell'
import { createApprovalGate } from './approval-gate'
import { createChatService } from './chat-service'
import { createChatSettings } from './chat-settings'
import { mergeTokens } from './merge-tokens'
import { findOtherAttachments } from './other-attachments'
import { createSessionRouter } from './session-router'
import { createSessionStore } from './session-store'
import type { ToolContextDeps } from './tool-context'

interface Dependencies extends Omit<ToolContextDeps, 'runTextTask'> {
  aot: ToolContextDeps['aot'] & Pick<AotService, 'reindexFiles'>
  projects: Pick<ProjectService, 'getActiveProjectFile' | 'onChanged'>
  omitPrebuilt: OmitPrebuilt
  reportFileChanges: ReportFileChanges
  unsavedTexts: Pick<UnsavedTexts<ShellWindow>, 'has' | 'documents'>
}

/** Serves the AI chat: its settings, turns, approvals and saved sessions. */
export function startChatService(
  host: HostContext,
  { aot, projects, buildRun, cancelBuild, omitPrebuilt, reportFileChanges, unsavedTexts }: Dependencies,
): { followRename(renamed: Renamed): void } {
  const { shell, router, openContext, log, operations } = host
  const logChat = (level: string, msg: string) => log.record({ level, channel: 'chat', msg })
  const warn = (msg: string) => logChat('warn', msg)
  const baseUrl = process.env.XPP_KIMI_BASE_URL || undefined
  const settings = createChatSettings(host.settings, shell.secrets, process.env)
  const gate = createApprovalGate((request) => router.broadcast('chat:approval', request))

  const sessions = createSessionRouter({
    globalSessionDir: join(shell.dataFolder, 'chat-sessions'),
    getProjectScope() {
      const project = projects.getActiveProjectFile()
      if (!project) return null
      const folder = dirname(project.absPath)
      const dir = sessionsDirOf(folder)
      return isLinked(folder, dir) ? null : { dir, label: project.name, project: true }
    },
    createStore: (dir) => createSessionStore(dir, warn),
    seedScopeDir: (dir) => void ensureProjectAiFolder(resolve(dir, '../../..')),
    onDeleted: (window) => router.push(window, 'chat:stream', { type: 'deleted' }),
  })
  projects.onChanged(sessions.syncSessionStore)
  openContext.onReplaced((now, before) => {
    const change = describeChange(before, now, 'environment')
    if (change) sessions.forgetEnvironment(`the reply was stopped, because ${change}`)
  })
  shell.onWillQuit(() => {
    service.saveReply()
    sessions.flush()
  })

  const service = createChatService({
    log,
    operations,
    settings,
    gate,
    stream: (request, onEvent) => streamChatCompletion({ ...request, baseUrl }, onEvent),
    listModels: (connection) => listModels({ ...connection, baseUrl }),
    loadTools: async (knownFiles, attachedUris, signal) =>
      (await import('./chat-tools')).createChatTools(
        {
          aot,
          runTextTask: host.runTextTask,
          changeFiles: host.changeFiles,
          log: warn,
          buildRun,
          cancelBuild,
          omitPrebuilt,
          onWritten,
          hasUnsavedEdits: (path) => unsavedTexts.has(fsPathToCanonicalUri(path)),
          unsavedDocuments: unsavedTexts.documents,
          renamedTo,
          knownFiles,
          otherAttachments: await findOtherAttachments(aot.getAotRoot(), attachedUris),
        },
        signal,
      ),
    conversationOf: sessions.conversationOf,
    openStream: (window) =>
      mergeTokens((event) => {
        router.push(window, 'chat:stream', event)
        router.pushToOthers(window, 'chat:stream', { ...event, isOtherWindow: true })
      }),
  })

  /** Updates the index, the open documents and the file tree. */
  function onWritten(relPath: string) {
    logChat('info', `wrote ${relPath}`)
    aot.reindexFiles([relPath]).catch((error) => warn(`re-index of ${relPath} failed: ${messageOf(error)}`))
    reportFileChanges({ changed: [join(aot.getAotRoot(), relPath)] })
  }

  const newPaths = new Map<string, string>()
  function renamedTo(path: string): string | undefined {
    const newPath = newPaths.get(path)
    return newPath && (renamedTo(newPath) ?? newPath)
  }

  const text = (value: unknown) => optionalString(value) ?? ''
  router.handle('chat:state', service.getState)
  router.handle('chat:setApiKey', (_from, key) => {
    settings.setApiKey(text(key))
    return service.getState()
  })
  router.handle('chat:setModel', (_from, model) => {
    settings.setModel(text(model))
    return service.getState()
  })
  router.handle('chat:setAutoApprove', (_from, enabled) => {
    settings.setAutoApprove(enabled === true)
    return service.getState()
  })
  router.handle('chat:listModels', service.listModels)
  router.handle('chat:send', (from, messages) => openContext.keep(() => service.send(from, messages)))
  router.handle('chat:cancel', service.cancel)
  router.handle('chat:pendingApproval', gate.pending)
  router.handle('chat:approve', (_from, approvalId, approved) => {
    const answer = [text(approvalId), approved === true] as const
    const wasPending = gate.resolve(...answer)
    if (wasPending) router.broadcast('chat:approvalAnswered', ...answer)
    return wasPending
  })
  router.handle('chat:sessionScope', sessions.syncSessionStore)
  router.handle('chat:listSessions', sessions.listSessions)
  router.handle('chat:loadSession', (from, id) => sessions.loadSession(from, text(id)))
  router.handle('chat:newSession', sessions.newSession)
  router.handle('chat:renameSession', (_from, id, title) => sessions.renameSession(text(id), text(title)))
  router.handle('chat:deleteSession', (_from, id) => sessions.deleteSession(text(id)))

  return {
    /** Lets the tools name the new file to the model. */
    followRename({ from, to }) {
      newPaths.set(from, to)
      newPaths.delete(to)
    },
  }
}
