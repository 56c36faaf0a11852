import { basename } from 'node:path'
import {
  createDefaultTools,
  dispatchTool,
  SYSTEM_PROMPT,
  type ToolDispatchResult,
  toolDefinitions,
} from '@tarn-forge/ai-tools'
import { canonicalUriToFsPath } from '@tarn-forge/common/canonical-file-uri'
import { failedWith } from '@tarn-forge/common/ipc-result'
import { parseJson } from '@tarn-forge/common/parse-json'
import { listNames } from '@tarn-forge/common/truncate'
import { fieldsOf, optionalString } from '@tarn-forge/common/type-guards'
import type { ChatToolCall, CompletionMessage } from '@tarn-forge/kimi-client'
import { findFieldsIfIndexed } from '../designer/data-source-fields'
import type { MetadataAccess } from '../designer/related-elements'
import { relativeToMetadataRoot } from '../disk/inside'
import { checkChange } from '../scaffold/check-change'
import type { ChatApprovalRequest, ChatToolEvent } from './channels'
import {
  createMetadataFiles,
  type MetadataFilesDeps,
  type PreparedWrite,
  unsavedEditsText,
} from './metadata-files'
import { createDesktopToolContext, type ToolContextDeps } from './tool-context'

/** The outcome of a call, with what became of the change that it would have made to a file. */
export type ToolOutcome = ToolDispatchResult & { change?: ChatToolEvent['change'] }

/** A change of the workspace that needs approval. */
export interface Mutation extends Pick<ChatApprovalRequest, 'action' | 'isDiff' | 'warning'> {
  preview(): Promise<string>
  /** Whether `action`, `preview` and `warning` still describe the change. */
  isCurrent(): Promise<boolean>
  /** Whether the change is still no other than the user has approved. */
  mayRun(): Promise<boolean>
  /** Why Auto mode can't approve it. */
  needsUser?: string
  /** Makes exactly the change that the preview shows. */
  run(): Promise<ToolOutcome>
}

const UNSAVED_EDITS =
  'This file has unsaved edits. Save or revert them first: after an approval, only one of the two versions can be kept.'

export type ChatTools = ReturnType<typeof createChatTools>

/**
 * The tool set of one turn, bound to the workspace. Nothing is changed any more once `signal` is aborted. This module
 * and its libraries are loaded by the first turn.
 */
export function createChatTools(
  deps: ToolContextDeps &
    Pick<MetadataAccess, 'log'> &
    Omit<MetadataFilesDeps, 'getAotRoot' | 'findDataSourceFields' | 'checkChange' | 'signal'> & {
      /** The URIs of the documents that have unsaved edits in any window. */
      unsavedDocuments(): string[]
    },
  signal: AbortSignal,
) {
  const specs = createDefaultTools()
  const { aot, runTextTask } = deps
  const access: MetadataAccess = {
    getAotRoot: aot.getAotRoot,
    runTextTask,
    findElements: async (filter) => (await aot.aotIndexRequest('elements', filter)).elements,
    log: deps.log,
  }
  const files = createMetadataFiles({
    ...deps,
    getAotRoot: aot.getAotRoot,
    checkChange: (change) => checkChange({ ...aot, runTextTask }, change),
    findDataSourceFields: (table) => findFieldsIfIndexed(access, table),
    signal,
  })
  const context = createDesktopToolContext(deps, files, signal)
  const writes = new WeakMap<Mutation, PreparedWrite>()
  async function dispatch(call: ChatToolCall, metadata = context.metadata) {
    const outcome = await dispatchTool({ ...context, metadata }, specs, call.name, call.arguments)
    deps.knownFiles.noteResult(call)
    return outcome
  }

  /** Runs a tool that changes nothing. The result says which of the user's unsaved edits it lacks. */
  async function runReader(call: ChatToolCall): Promise<ToolOutcome> {
    const outcome = await dispatch(call)
    const note = await (pathOf(call) ? findOutdated(call) : describeUnsaved())
    if (!note) return outcome
    return outcome.ok
      ? { ...outcome, result: `${note}\n${outcome.result}` }
      : { ...outcome, error: `${outcome.error}; ${note}` }
  }

  /** Returns why the result of a call that has read or written a file is outdated, or null if it isn't. */
  async function findOutdated(call: ChatToolCall) {
    const path = pathOf(call)
    return path ? files.findOutdated(path, call).catch(() => null) : null
  }

  /** The results of a search can lack any unsaved file. */
  async function describeUnsaved() {
    const paths = deps.unsavedDocuments().flatMap((uri) => canonicalUriToFsPath(uri) ?? [])
    const relPaths = await Promise.all(paths.map((path) => relativeToMetadataRoot(aot.getAotRoot(), path)))
    const names = relPaths.flatMap((relPath) => (relPath ? basename(relPath) : []))
    return names.length > 0 ? unsavedEditsText(listNames(names)) : null
  }

  async function prepareWrite(call: ChatToolCall, path: string, fields: unknown, shown?: PreparedWrite) {
    const write = await files.prepareWrite(path, fields, shown)
    const { current, proposed, isUnread, hasUnsavedEdits, isCurrent, commit } = write
    let isWritten = false
    const run = async (): Promise<ToolOutcome> => {
      const writeFile = async () => {
        isWritten = await commit()
        return isWritten
      }
      const outcome = await dispatch(call, { ...files, writeFile })
      return isWritten ? { ...outcome, change: 'made' } : outcome
    }
    // There is nothing to approve.
    if (proposed === current) return run()
    // A path with spaces couldn't be told from the rest of the sentence.
    const name = /\s/.test(path) ? `“${path}”` : path
    const mutation: Mutation = {
      action: `${current === null ? 'Create' : 'Change'} ${name}`,
      isDiff: true,
      preview: () => runTextTask('previewWrite', current, proposed),
      isCurrent,
      mayRun: isCurrent,
      // Nobody would see that it undoes what the user has written.
      ...(isUnread && { needsUser: `read ${path} before you change it` }),
      ...(hasUnsavedEdits && {
        warning: UNSAVED_EDITS,
        needsUser: `${path} has unsaved edits; ask the user to save or revert them first`,
      }),
      run,
    }
    writes.set(mutation, write)
    return mutation
  }

  /** A build first saves all open documents. */
  function prepareCompile(call: ChatToolCall, args: Record<string, unknown>): Mutation {
    const saved = deps.unsavedDocuments()
    const names = saved.map((uri) => decodeURIComponent(uri.replace(/^.*[:/]/, '')))
    return {
      action: `Compile ${args.model}${names.length > 0 ? `, and first save ${listNames(names)}` : ''}`,
      isDiff: false,
      preview: async () => JSON.stringify({ ...args, ...(names.length > 0 && { saves: names }) }, null, 2),
      isCurrent: async () => deps.unsavedDocuments().join() === saved.join(),
      mayRun: async () => deps.unsavedDocuments().every((uri) => saved.includes(uri)),
      run: () => dispatch(call),
    }
  }

  const otherFiles = deps.otherAttachments.map((path) => basename(path)).join(', ')
  return {
    systemPrompt: otherFiles
      ? `${SYSTEM_PROMPT} These attached files don't belong to the open metadata folder: ${otherFiles}. Their text is all there is of them: the tools find only other elements of the same names.`
      : SYSTEM_PROMPT,
    definitions: toolDefinitions(specs),
    /**
     * Runs the call, or returns the change that it would make. `shown` is that change as it was before its file or the
     * open documents have changed.
     */
    async start(call: ChatToolCall, shown?: Mutation): Promise<ToolOutcome | Mutation> {
      const spec = specs.find(({ name }) => name === call.name)
      if (!spec?.mutating) return runReader(call)
      try {
        const args = spec.readArguments(call.arguments)
        if (typeof args.path !== 'string') return prepareCompile(call, args)
        return await prepareWrite(call, args.path, args.model, shown && writes.get(shown))
      } catch (error) {
        return failedWith(error)
      }
    },
    /** Replaces the results of calls whose files have changed since, so that the model doesn't build on them. */
    async markOutdated(messages: CompletionMessage[]) {
      const calls = new Map<string, ChatToolCall>()
      for (const [index, message] of messages.entries()) {
        for (const call of message.toolCalls ?? []) calls.set(call.id, call)
        const call = message.role === 'tool' ? calls.get(message.toolCallId ?? '') : undefined
        const reason = call && (await findOutdated(call))
        if (reason) messages[index] = { ...message, content: `outdated: ${reason}` }
      }
    },
  }
}

/** Returns the path of the file that the call reads or writes, if it names one. */
const pathOf = (call: ChatToolCall) => optionalString(fieldsOf(parseJson(call.arguments)).path)
