import { sameName } from '@tarn-forge/common/model-rules'
import type { AotService } from '../aot/aot-service'
import { type MissingChanges, packageOfPath } from '../build/missing-changes'

export interface UntestedChangesDeps extends Pick<AotService, 'aotIndexRequest'> {
  missingChanges: Pick<MissingChanges, 'describe'>
}

/**
 * Tests run on the last build. Returns what it lacks of the classes' packages and the packages that they reference, or
 * null if it is up to date.
 */
export async function findUntestedChanges(
  classes: string[],
  { aotIndexRequest, missingChanges }: UntestedChangesDeps,
): Promise<string | null> {
  const found = await Promise.all(classes.map((name) => aotIndexRequest('findElements', { name })))
  const files = found.flatMap((rows) => rows.filter(({ type }) => sameName(type, 'AxClass')))
  return missingChanges.describe([...new Set(files.map(({ file_path }) => packageOfPath(file_path)))])
}
