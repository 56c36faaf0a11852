import { bridge } from '../bridge'

/** Returns the packages on disk or, if there are none, the indexed models; sorted by character code. */
export async function listBuildModelNames(): Promise<string[]> {
  const folders = await bridge.aot.listModels()
  if (folders.length > 0) return folders.map(({ name }) => name).sort()
  const { modelTypes } = await bridge.aot.summary()
  return [...new Set(modelTypes.map(({ model }) => model))].sort()
}

/** Returns the package of the active model. */
export async function activePackage(): Promise<string | undefined> {
  const [{ activeModel }, folders] = await Promise.all([bridge.activeModel.get(), bridge.aot.listModels()])
  const isActive = (name: string) => name.toLowerCase() === activeModel?.toLowerCase()
  const folder =
    folders.find(({ name }) => isActive(name)) ?? folders.find(({ modules }) => modules.some(isActive))
  return folder?.name
}
