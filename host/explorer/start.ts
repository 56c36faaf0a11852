import { realpathSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { toErrorResult } from '@tarn-forge/common/ipc-result'
import { requireString } from '../bridge/arguments'
import type { HostContext } from '../host-context'
import type { Renamed } from './channels'
import { createFsOps } from './fs-ops'
import { createFileChangeReporter, type FileChanges, type ReportFileChanges } from './report-file-changes'

interface Dependencies {
  getCurrentWorkspace(): { root: string | null }
  /** "" while there is no metadata root. */
  getAotRoot(): string
  /** Paths relative to the metadata root. */
  reindexFiles(relPaths: string[]): Promise<unknown>
  /** Rescans these packages for added, changed and removed files. */
  reindexPackages(packages: string[]): Promise<unknown>
  /** Called with every reported change. */
  onFilesChanged(changes?: FileChanges): void
}

/** Serves the explorer views: files of the workspace folder, or of the metadata root while none is open. */
export function startExplorerService(
  {
    shell,
    router,
    openContext,
    status,
    changeFiles,
  }: Pick<HostContext, 'shell' | 'router' | 'openContext' | 'status' | 'changeFiles'>,
  { getCurrentWorkspace, getAotRoot, reindexFiles, reindexPackages, onFilesChanged }: Dependencies,
): { reportFileChanges: ReportFileChanges } {
  const browseRoot = () => getCurrentWorkspace().root ?? getAotRoot()
  const notifyWindows = createFileChangeReporter(browseRoot, (change) =>
    router.broadcast('fsops:changed', change),
  )
  // The windows may show another folder by now than the work that has changed the files.
  const announce: ReportFileChanges = (changes) =>
    openContext.follow(() => {
      notifyWindows(changes)
      onFilesChanged(changes)
    })
  const reportFileChanges: ReportFileChanges = (changes) => {
    announce(changes)
    const renamed = changes?.renamed && realNames(changes.renamed)
    if (renamed) announce({ renamed })
  }
  const ops = createFsOps({
    browseRoot,
    aotRoot: getAotRoot,
    changeFiles,
    trash: shell.moveToRecycleBin,
    reindexFiles,
    reindexPackages,
    reportFileChanges,
    log: (line) => status.logLine('aot', line),
  })

  router.handle('fsops:list', (_from, folder) => toErrorResult(() => ops.list(pathOrName(folder))))
  router.handle('fsops:readFile', (_from, file) => toErrorResult(() => ops.readFile(pathOrName(file))))
  router.handle('fsops:createFile', (_from, folder, name) =>
    toErrorResult(() => ops.createFile(pathOrName(folder), pathOrName(name))),
  )
  router.handle('fsops:createFolder', (_from, folder, name) =>
    toErrorResult(() => ops.createFolder(pathOrName(folder), pathOrName(name))),
  )
  router.handle('fsops:rename', (_from, entry, newName) =>
    toErrorResult(() => ops.rename(pathOrName(entry), pathOrName(newName))),
  )
  router.handle('fsops:remove', (_from, entry, permanent) =>
    toErrorResult(() =>
      shell.finishBeforeQuit(`deleting ${entry}`, ops.remove(pathOrName(entry), permanent === true)),
    ),
  )
  router.handle('fsops:reveal', (_from, entry) =>
    toErrorResult<unknown>(async () => shell.reveal(await ops.locate(pathOrName(entry)))),
  )
  return { reportFileChanges }
}

/** Returns the names that a renamed file or folder has outside a linked package, under which it can be open, too. */
function realNames(renamed: Renamed) {
  const { from, to } = renamed
  try {
    const folder = realpathSync.native(dirname(to))
    const isLinked = folder !== dirname(to) && dirname(from) === dirname(to)
    return isLinked
      ? { ...renamed, from: join(folder, basename(from)), to: join(folder, basename(to)) }
      : null
  } catch {
    return null // The folder has been renamed again.
  }
}

const pathOrName = (value: unknown) => requireString(value, 'expected a path or name as text')
