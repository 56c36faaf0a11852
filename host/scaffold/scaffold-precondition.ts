import { type Result, refuse } from '@tarn-forge/common/ipc-result'
import { findModel, includesName, modelFolder } from '@tarn-forge/common/model-rules'
import { createModelFinder } from '@tarn-forge/metadata-index/models'
import type { IndexElementRow } from '@tarn-forge/metadata-index/rows'
import type { ActiveModelService } from '../active-model/start'
import type { AotService } from '../aot/aot-service'
import type { ModelGraphReply } from '../aot/index-protocol'
import type { MissingReference } from './channels'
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
  const { activeModel } = await getActiveModelAnchor()
  if (activeModel === null) return decideExtensionPlacement({ ...request, activeModel, ...NO_INDEX })
  const indexed = await Promise.all([
    findExtensionTarget(aotIndexRequest, request.targetName, request.targetTypes, activeModel),
    aotIndexRequest('modelGraph'),
  ]).then(
    ([element, graph]) => ({ element, graph }),
    () => NO_INDEX,
  )
  return decideExtensionPlacement({ ...request, activeModel, ...indexed })
}

/** Decides whether the active model may extend the element, and into which folders the extension goes. */
function decideExtensionPlacement(input: ExtensionPlacementInput): ExtensionPlacementResult {
  const { activeModel, requestedModel, requestedModule, targetName, element, graph } = input
  if (activeModel === null) return { ok: true, model: requestedModel, module: requestedModule }
  if (!element) {
    return refuse(
      `cannot verify the extension precondition: "${targetName}" is not in the metadata index` +
        `${graph.ready ? '' : ' (index not ready)'} — wait for indexing to finish or unset the active development model`,
    )
  }

  const findModelOf = createModelFinder(graph.models.map(({ descriptor_path }) => descriptor_path))
  const elementModel = findModelOf(element.file_path)
  if (!includesName(extensibleModels(graph, activeModel), elementModel)) {
    const refusal = refuse(
      `extension rejected: the active development model "${activeModel}" does not reference model ` +
        `"${elementModel}" of element "${element.name}" — add a model reference to "${elementModel}" in ` +
        `${activeModel}'s descriptor (Update model parameters), or unset the active development model. ` +
        'No file was written.',
    )
    return { ...refusal, missingReference: { elementModel, elementName: element.name } }
  }

  const row = findModel(graph.models, activeModel)
  const model = row?.descriptor_path.split(/[\\/]/).find(Boolean) ?? activeModel
  const module = (row && modelFolder(row, model)) || (requestedModule.trim() ? requestedModule : activeModel)
  return { ok: true, model, module }
}
