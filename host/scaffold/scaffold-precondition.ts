import { type Result, refuse } from '@tarn-forge/common/ipc-result'
import { findModel, includesName, modelFolder } from '@tarn-forge/common/model-rules'
import { createModelFinder } from '@tarn-forge/metadata-index/models'
import type { IndexElementRow } from '@tarn-forge/metadata-index/rows'
import type { ActiveModelService } from '../active-model/start'
import type { AotService } from '../aot/aot-service'
import type { ModelGraphReply } from '../aot/index-protocol'
import type { MissingReference } from './channels'
import { missingReferenceMessage } from './check-change'
import { extensibleModels, findExtensionTarget } from './extension-target'

export interface ExtensionPlacementRequest {
  requestedModel: string
  requestedModule: string
  targetName: string
  /** Preferred among elements that share the name. */
  targetTypes?: readonly string[]
}

export interface ExtensionPlacementInput extends ExtensionPlacementRequest {
  activeModel: string | null
  /** Whether the active model is that of a project. */
  isOfProject: boolean
  /** Null if the index doesn't contain the target. */
  element: Pick<IndexElementRow, 'name' | 'file_path'> | null
  graph: ModelGraphReply
}

/** `model` is the package folder to write into, and `module` the folder inside it. */
export type ExtensionPlacementResult = Result<
  { model: string; module: string },
  { missingReference?: MissingReference }
>

export type PlacementSources = ActiveModelService & Pick<AotService, 'aotIndexRequest'>

const NO_INDEX = { element: null, graph: { ready: false, models: [], references: [] } }

/** Checks a request against the active model and the index. A failing index results in a refusal. */
export async function resolveExtensionPlacement(
  request: ExtensionPlacementRequest,
  { getActiveModelAnchor, aotIndexRequest }: PlacementSources,
): Promise<ExtensionPlacementResult> {
  const { activeModel, source } = await getActiveModelAnchor()
  const anchored = { ...request, activeModel, isOfProject: source === 'project' }
  if (activeModel === null) return decideExtensionPlacement({ ...anchored, ...NO_INDEX })
  const indexed = await Promise.all([
    findExtensionTarget(aotIndexRequest, request.targetName, request.targetTypes, activeModel),
    aotIndexRequest('modelGraph'),
  ]).then(
    ([element, graph]) => ({ element, graph }),
    () => NO_INDEX,
  )
  return decideExtensionPlacement({ ...anchored, ...indexed })
}

/** Decides whether the active model may extend the element, and into which folders the extension goes. */
function decideExtensionPlacement(input: ExtensionPlacementInput): ExtensionPlacementResult {
  const { activeModel, isOfProject, requestedModel, requestedModule, targetName, element, graph } = input
  if (activeModel === null) return { ok: true, model: requestedModel, module: requestedModule }
  if (!element) {
    const [state, advice] = graph.ready
      ? ['', 'check its name']
      : [' (index not ready)', 'wait for indexing to finish']
    return refuse(
      `cannot verify the extension precondition: "${targetName}" is not in the metadata index${state} — ` +
        `${advice}${isOfProject ? '' : ' or unset the active development model'}`,
    )
  }

  const findModelOf = createModelFinder(graph.models.map(({ descriptor_path }) => descriptor_path))
  const elementModel = findModelOf(element.file_path)
  if (!includesName(extensibleModels(graph, activeModel), elementModel)) {
    const missingReference = { model: activeModel, elementModel, elementName: element.name }
    return { ...refuse(missingReferenceMessage(missingReference)), missingReference }
  }

  const row = findModel(graph.models, activeModel)
  const model = row?.descriptor_path.split(/[\\/]/).find(Boolean) ?? activeModel
  const module = (row && modelFolder(row, model)) || (requestedModule.trim() ? requestedModule : activeModel)
  return { ok: true, model, module }
}
