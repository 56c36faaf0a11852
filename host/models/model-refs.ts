// Read-only questions about the references of scanned models. Each throws if the model is unknown.
import { findModel, includesName, moduleOf } from '@tarn-forge/common/model-rules'
import { createModelFinder } from '@tarn-forge/metadata-index/models'
import { orderBuildUnits } from '../build/build-order'
import type { BuildOrderResult } from '../build/channels'
import type { ExtensionReferenceSuggestion, ModelDepsView, ModelRecord } from './channels'
import { indexReferences } from './reference-graph'

/** Determines whether the project's model needs a new reference in order to extend an element. */
export function suggestExtensionReference(
  models: ModelRecord[],
  projectModel: string,
  elementFilePath: string,
): ExtensionReferenceSuggestion {
  const model = findModel(models, projectModel)
  if (!model) throw new Error(`project model "${projectModel}" was not found under the AOT root`)
  const elementModel = createModelFinder(models.map(({ descriptorPath }) => descriptorPath))(elementFilePath)
  if (!elementModel) throw new Error(`cannot resolve the owning model of "${elementFilePath}"`)

  const index = indexReferences(models)
  const owner = findModel(models, elementModel)
  const elementModule = owner ? moduleOf(owner) : elementModel
  // A reference covers every model of a module, and a module needs none to itself.
  const covered = [moduleOf(model), ...index.moduleClosure(moduleOf(model))]
  if (includesName(covered, elementModule)) return { elementModel, missing: [], addable: [] }
  const closesCycle = index.cycleRefusal(model, elementModule) !== undefined
  return { elementModel, missing: [elementModel], addable: closesCycle ? [] : [elementModel] }
}

export function modelDepsViewModel(models: ModelRecord[], name: string): ModelDepsView {
  const model = requireModel(models, name)
  const index = indexReferences(models)
  const closure = index.moduleClosure(moduleOf(model))
  return {
    found: true,
    model: model.name,
    references: index.edgesOf(model).map(({ referencedModule, referencedModel, dangling }) => ({
      module: referencedModule,
      targetModel: referencedModel,
      dangling,
    })),
    referencedBy: index.dependentsOf(model),
    closure,
    closureModels: closure.map(index.ownerOf),
  }
}

/** Returns the order in which the model's package and those of `buildable` that it references would be built. */
export function buildOrderForModel(
  models: ModelRecord[],
  name: string,
  buildable: string[],
): BuildOrderResult {
  const { packageFolder } = requireModel(models, name)
  return orderBuildUnits({
    requested: [packageFolder],
    models,
    references: models.flatMap((model) =>
      model.moduleReferences.map((referencedModule) => ({ model: model.name, referencedModule })),
    ),
    includeReferenced: true,
    availableFolders: [packageFolder, ...buildable],
  })
}

function requireModel(models: ModelRecord[], name: string): ModelRecord {
  const model = findModel(models, name)
  if (!model) throw new Error(`model "${name}" was not found in the descriptor scan`)
  return model
}
