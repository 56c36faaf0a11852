import {
  type ChatToolSpec,
  createDefaultTools,
  dispatchTool,
  SYSTEM_PROMPT,
  type ToolDispatchResult,
  toolDefinitions,
} from '@tarn-forge/ai-tools'
import type { ChatToolCall } from '@tarn-forge/kimi-client'
import { findFieldsIfIndexed } from '../designer/data-source-fields'
import type { MetadataAccess } from '../designer/related-elements'
import { argumentsPreview, refusedWritePreview, writePreview } from './approval-preview'
import type { ChatApprovalRequest } from './channels'
import { createMetadataFiles, type MetadataFilesDeps } from './metadata-files'
import { createDesktopToolContext, type ToolContextDeps } from './tool-context'

/** A call that changes the workspace. `run` makes exactly the change that the preview shows. */
interface Mutation extends Pick<ChatApprovalRequest, 'action' | 'hasUnsavedEdits' | 'isDiff'> {
  preview(): string
  /** Fails if the file has unsaved edits, unless the user has agreed to change it nevertheless. */
  run(mayConflictWithEdits: boolean): Promise<ToolDispatchResult>
}

export type ChatTools = ReturnType<typeof createChatTools>

/**
 * The tool set of one turn, bound to the workspace. Nothing is changed any more once `signal` is aborted. This module
 * and its libraries are loaded by the first turn.
 */
export function createChatTools(
  deps: ToolContextDeps &
    Pick<MetadataAccess, 'log'> &
    Omit<MetadataFilesDeps, 'getAotRoot' | 'findDataSourceFields' | 'signal'>,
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
    findDataSourceFields: (table) => findFieldsIfIndexed(access, table),
    signal,
  })
  const context = createDesktopToolContext(deps, files, signal)
  const dispatch = (call: ChatToolCall, metadata = context.metadata) =>
    dispatchTool({ ...context, metadata }, specs, call.name, call.arguments)

  return {
    systemPrompt: SYSTEM_PROMPT,
    definitions: toolDefinitions(specs),
    dispatch,
    /** Returns null for a call that changes nothing, such as one that `dispatch` refuses for its arguments. */
    async prepareMutation(call: ChatToolCall): Promise<Mutation | null> {
      const spec = specs.find(({ name }) => name === call.name)
      const args = spec?.mutating ? readArguments(spec, call.arguments) : null
      if (!args) return null
      const { path } = args
      if (typeof path !== 'string')
        return {
          action: `Compile ${args.model}`,
          hasUnsavedEdits: false,
          isDiff: false,
          preview: () => argumentsPreview(args),
          run: () => dispatch(call),
        }
      const prepared = await files.prepareWrite(path, args.model)
      const { current, proposed, refusal = '', hasUnsavedEdits, commit } = prepared
      // A path with spaces couldn't be told from the rest of the sentence.
      const name = /\s/.test(path) ? `“${path}”` : path
      return {
        action: `${current === null ? 'Create' : 'Change'} ${name}`,
        isDiff: proposed !== null,
        hasUnsavedEdits: hasUnsavedEdits(),
        preview: () =>
          proposed === null ? refusedWritePreview(refusal, args.model) : writePreview(current, proposed),
        run: async (mayConflictWithEdits) =>
          hasUnsavedEdits() && !mayConflictWithEdits
            ? { ok: false, error: `${path} has unsaved edits; ask the user to save or revert them first` }
            : dispatch(call, { ...files, writeFile: commit }),
      }
    },
  }
}

/** Returns null for arguments that the tool refuses. */
function readArguments(spec: ChatToolSpec, json: string) {
  try {
    return spec.readArguments(json)
  } catch {
    return null
  }
}
