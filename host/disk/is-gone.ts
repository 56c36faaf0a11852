import { stat } from 'node:fs/promises'
import { parse } from 'node:path'
import { isMissing } from '@tarn-forge/common/is-missing'

/** Whether the path doesn't exist. What is on a drive that isn't connected doesn't count as gone. */
export async function isGone(path: string): Promise<boolean> {
  return (await isNotFound(path)) && !(await isNotFound(parse(path).root))
}

const isNotFound = (path: string) => stat(path).then(() => false, isMissing)
