/*
 * Finds the models a project can belong to, and the publisher and layer of a single model. The
 * metadata index is preferred in both cases, and the descriptors under the AOT root fill in when
 * it has no usable answer.
 */
import { sameName } from '@tarn-forge/common/model-rules'
import { compareProjectNames } from '@tarn-forge/common/project-rules'
import { readModel, readModels } from '../models/descriptors'
import type { ProjectModelList } from './channels'
import type { ModelGraph } from './project-deps'
import type { ProjectData } from './rnrproj'

const NO_MODELS =
  'no D365 models found — the metadata index is not ready and no Descriptor XML was readable under the AOT root; ' +
  'open an AOT folder (File → Open AOT Folder…) first'

/** Returns the models that a new project can belong to: from the index, or else from the descriptors. */
export async function listProjectModels(graph: ModelGraph, aotRoot: string): Promise<ProjectModelList> {
  // An index that is ready but holds no models counts as unusable too.
  const source = graph.ready && graph.models.length > 0 ? 'index' : 'disk'
  const names = new Set<string>()
  // `for await` also accepts the plain array of the index. The set drops names that occur more
  // than once.
  for await (const { name } of source === 'index' ? graph.models : readModels(aotRoot)) names.add(name)
  if (names.size === 0) return { ok: false, models: [], source: 'none', reason: NO_MODELS }
  return { ok: true, models: [...names].sort(compareProjectNames), source }
}

export async function resolvePublisherLayer(
  ...[model, graph, aotRoot]: Parameters<typeof findProjectModel>
): Promise<Pick<ProjectData, 'publisher' | 'layer'>> {
  const found = await findProjectModel(model, graph, aotRoot)
  return { publisher: found?.publisher ?? null, layer: found?.layer ?? null }
}

/** Returns null if the metadata folder has no such model. */
export async function findProjectModel(model: string, graph: ModelGraph, aotRoot: string) {
  const row = graph.models.find(({ name }) => sameName(name, model))
  // A row with neither publisher nor layer sends the search to the descriptor. If there is none,
  // the bare row is still returned, so that the model counts as existing.
  return row?.publisher || row?.layer ? row : ((await readModel(aotRoot, model)) ?? row ?? null)
}
