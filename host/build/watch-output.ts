import { stat } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { isMissing } from '@tarn-forge/common/is-missing'
import { walkTree } from '../package/folder-tree'
import { OPTIONAL_PAYLOAD_FOLDERS } from '../package/package-layout'
import type { BuildRecords, PackagePart } from './build-records'

/** Output that another program has written in this time may not be complete. */
const QUIET_MS = 3000

interface OutputState {
  /** The size and the time of each file. */
  files: string
  newest: number
}

/**
 * Other programs, such as Visual Studio, don't wait for this one. Call this before the compiled output of packages is
 * read, and the returned function afterwards. Both reject if another program is writing it. An abort only ends the wait.
 */
export async function watchOutput(
  records: Pick<BuildRecords, 'hasBuilt'>,
  folders: PackagePart['folders'],
  modules: readonly string[],
  signal?: AbortSignal,
): Promise<() => Promise<void>> {
  const before = await Promise.all(modules.map(readQuietState))
  return async () => {
    const after = await Promise.all(modules.map(readState))
    for (const [index, module] of modules.entries())
      if (after[index]!.files !== before[index]!.files) throw beingWritten(module)
  }

  async function readQuietState(module: string) {
    const state = await readState(module)
    const waitMs = state.newest + QUIET_MS - Date.now()
    if (waitMs <= 0 || (await records.hasBuilt({ folders, module }))) return state
    await delay(Math.min(waitMs, QUIET_MS), undefined, { signal }).catch(() => {})
    if (!signal?.aborted && (await readState(module)).files !== state.files) throw beingWritten(module)
    return state
  }

  async function readState(module: string): Promise<OutputState> {
    const states: OutputState[] = []
    for (const name of ['bin', ...OPTIONAL_PAYLOAD_FOLDERS])
      states.push(await readFolderState(join(folders.compiled, module, name)))
    return {
      files: states.map(({ files }) => files).join('\n\n'),
      newest: Math.max(...states.map(({ newest }) => newest)),
    }
  }
}

const beingWritten = (module: string) =>
  new Error(
    `another program is writing the compiled output of ${module}, probably a build in Visual Studio — wait until it has ended, then try again`,
  )

async function readFolderState(folder: string): Promise<OutputState> {
  const lines: string[] = []
  let newest = 0
  try {
    for await (const { name, isEmptyFolder } of walkTree(folder)) {
      if (isEmptyFolder) continue
      const { size, mtimeMs } = await stat(join(folder, name))
      lines.push(`${name} ${size} ${mtimeMs}`)
      newest = Math.max(newest, mtimeMs)
    }
  } catch (error) {
    if (!isMissing(error)) throw error
    // The folder doesn't exist, or a file was deleted while it was read.
    lines.push('incomplete')
  }
  return { files: lines.join('\n'), newest }
}
