/*
 * Connects the AI tools to the metadata index, the scaffolding and the build, and passes
 * `metadata` on as it gets it. Index queries share one wrapper, so that a failed request reads as
 * an unavailable index. A compile looks up the model's package folder, runs a build that the abort
 * signal can cancel, and turns the outcome into diagnostics or an error.
 */
import type { ToolContext } from '@tarn-forge/ai-tools'
import { messageOf } from '@tarn-forge/common/ipc-result'
import type { AotService } from '../aot/aot-service'
import { hasCompiled } from '../build/build-records'
import type { BuildService } from '../build/build-service'
import type { HostContext } from '../host-context'
import { readModel } from '../models/descriptors'
import { cancelOnAbort } from '../operations/cancel-on-abort'
import { draftElement } from '../scaffold/scaffold-service'

export interface ToolContextDeps extends Pick<HostContext, 'runTextTask'> {
  aot: Pick<AotService, 'getAotRoot' | 'isReady' | 'failure' | 'aotIndexRequest'>
  buildRun: BuildService['buildRun']
  cancelBuild(): void
}

const NO_INDEX_YET = 'no index database yet — wait for AOT indexing to finish'

/** Binds the tools to the metadata root and its index. */
export function createDesktopToolContext(
  deps: ToolContextDeps,
  metadata: ToolContext['metadata'],
  signal: AbortSignal,
): ToolContext {
  const { aot } = deps
  // Readiness is checked at each call, so a context created while indexing still runs begins to
  // work once the index is ready.
  const query: AotService['aotIndexRequest'] = async (method, args) => {
    if (!aot.isReady()) throw new Error(`index unavailable: ${aot.failure() ?? NO_INDEX_YET}`)
    return aot.aotIndexRequest(method, args).catch((error: unknown) => {
      throw new Error(`index unavailable: ${messageOf(error)}`, { cause: error })
    })
  }
  return {
    index: {
      findElements: (name) => query('findElements', { name }),
      findMethods: (name, limit) => query('findMethods', { name, limit }),
      listElements: async (filter) => (await query('elements', filter)).elements,
      searchSources: (search, options) => query('searchSources', { search, ...options }),
    },
    metadata,
    scaffold: { generate: (request) => draftElement(request, { ...aot, runTextTask: deps.runTextTask }) },
    compile: { run: (model) => compileModel(deps, model, signal) },
  }
}

/** Runs a normal build, which holds the build lock, shows its output and can be cancelled like any other. */
async function compileModel(
  { aot, buildRun, cancelBuild }: ToolContextDeps,
  name: string,
  signal: AbortSignal,
) {
  const model = await readModel(aot.getAotRoot(), name)
  // An abort during the descriptor read ends here, before a build is requested.
  signal.throwIfAborted()
  if (!model) throw new Error(`there is no model "${name}" in the metadata folder`)
  const { unavailableReason, module, lastResult, diagnostics } = await cancelOnAbort(
    signal,
    cancelBuild,
    buildRun({ modules: [model.packageFolder] }),
  )
  if (unavailableReason) throw new Error(unavailableReason)
  if (!module || !lastResult) throw new Error('the build failed with an internal error; see the OUTPUT tab')
  const succeeded = hasCompiled(lastResult)
  // Compile errors are a normal result, which the caller gets with the diagnostics: 3 errors
  // return `succeeded: false`. With 0 errors nothing would explain the failure, so it throws.
  if (!succeeded && lastResult.errors === 0)
    throw new Error(`the build was cancelled or ended without a result (exit code ${lastResult.exitCode})`)
  return { succeeded, diagnostics }
}
