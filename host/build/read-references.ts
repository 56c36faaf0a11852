/*
 * Converts the rows of the index into the graph that build ordering uses, and works out from name
 * and publisher which models are Microsoft's.
 */
import { messageOf } from '@tarn-forge/common/ipc-result'
import { isMicrosoftModel } from '@tarn-forge/metadata-index/models'
import type { AotService } from '../aot/aot-service'
import type { BuildModelGraph } from './build-order'

/** Reads the model graph from the index. Returns null if the index isn't ready or the request fails. */
export async function defaultReadReferences(
  aot: Pick<AotService, 'isReady' | 'aotIndexRequest'>,
  logLine: (line: string) => void,
): Promise<BuildModelGraph | null> {
  if (!aot.isReady()) return null
  try {
    const { ready, models, references } = await aot.aotIndexRequest('modelGraph')
    // The answer has its own flag, because an index that isn't ready must not pass for a graph
    // without models.
    if (!ready) return null
    return {
      models: models.map(({ name, module, descriptor_path, publisher }) => ({
        name,
        module,
        descriptorPath: descriptor_path,
        microsoft: isMicrosoftModel(name, publisher),
      })),
      references: references.map(({ model, referenced_module }) => ({
        model,
        referencedModule: referenced_module,
      })),
    }
  } catch (error) {
    // Only a failed request is logged. For the caller, it looks the same as an index that isn't
    // ready.
    logLine(`build ordering: index read failed (${messageOf(error)})`)
    return null
  }
}
