import { findModel, includesName, ownModels, sameName } from '@tarn-forge/common/model-rules'
import { bridge } from '../bridge'

const compareNames = new Intl.Collator().compare

/** Returns the packages on disk or, if there are none, the indexed models; sorted as a person would. */
export async function listBuildModelNames(): Promise<string[]> {
  const folders = await bridge.aot.listModels()
  if (folders.length > 0) return folders.map(({ name }) => name).sort(compareNames)
  const { modelTypes } = await bridge.aot.summary()
  return [...new Set(modelTypes.map(({ model }) => model))].sort(compareNames)
}

/**
 * Returns the package of the active model, which may also be a folder that no descriptor names. Without an active
 * model, returns the developer's only own package.
 */
export async function activePackage(): Promise<string | undefined> {
  const { activeModel } = await bridge.activeModel.get()
  if (!activeModel) return onlyOwnPackage()
  const [{ models }, folders] = await Promise.all([bridge.models.list(), bridge.aot.listModels()])
  return (
    findModel(models, activeModel)?.packageFolder ??
    folders.find(({ name }) => sameName(name, activeModel))?.name ??
    folders.find(({ modules }) => includesName(modules, activeModel))?.name
  )
}

async function onlyOwnPackage(): Promise<string | undefined> {
  const { models } = await bridge.models.list()
  const own = new Set(ownModels(models).map(({ packageFolder }) => packageFolder))
  return own.size === 1 ? [...own][0] : undefined
}
