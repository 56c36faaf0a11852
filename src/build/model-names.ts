import { bridge } from '../bridge'

/** Returns the model folders on disk or, if there are none, the indexed models; sorted by character code. */
export async function listBuildModelNames(): Promise<string[]> {
  const folders = await bridge.aot.listModels()
  if (folders.length > 0) return folders.map(({ name }) => name).sort()
  return listIndexedModelNames()
}

/** Sorted by character code; empty until the index is ready. */
export async function listIndexedModelNames(): Promise<string[]> {
  const { modelTypes } = await bridge.aot.summary()
  return [...new Set(modelTypes.map(({ model }) => model))].sort()
}
