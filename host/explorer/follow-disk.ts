import { extname, sep } from 'node:path'
import { isToolFolder } from '@tarn-forge/common/model-rules'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { BuildState } from '../build/channels'
import { packagesBeingBuilt } from '../build/packages-being-built'
import { isInside, relativeInside } from '../disk/inside'
import { type DiskChange, watchTree } from '../disk/watch-tree'
import type { HostContext } from '../host-context'
import type { ReportFileChanges } from './report-file-changes'

interface Dependencies {
  /** "" while there is no metadata root. */
  getAotRoot(): string
  getCurrentWorkspace(): { root: string | null }
  /** Reindexes those of the files that differ from the index. The paths are relative to the root, with "/". */
  reindexChanged(relPaths: string[]): Promise<unknown>
  /** Rescans the metadata root for added, changed and removed files. */
  reindexAot(): Promise<unknown>
  /** Rescans only these packages. */
  reindexPackages(packages: string[]): Promise<unknown>
  /** Called once the metadata root can be read, and again when it returns, for example with its drive. */
  onMetadataReady(): void
  reportFileChanges: ReportFileChanges
  /** For deleted files that aren't reported one by one. `at` is a `Date.now()` value. */
  noteDeleted(paths: string[], at: number): void
  onBuildStateChanged(listener: (state: BuildState) => void): void
  onWorkspaceChanged(listener: () => void): void
}

/** Compiler output and npm packages: many files, and none that a view shows. */
const SKIPPED_FOLDERS = new Set(['bin', 'node_modules', 'xppmetadata'])
/** A watch that a build has flooded reports that after the build's last change. */
const BUILD_AFTERMATH_MS = 5000
/** With more changes, the views reload everything at once. */
const MAX_REPORTED = 50

/**
 * Makes changes by other programs visible: watches the metadata root and the workspace folder, indexes the elements
 * that have changed, and notifies every window.
 */
export function followDisk(
  { shell, rootSwitch }: Pick<HostContext, 'shell' | 'rootSwitch'>,
  deps: Dependencies,
): void {
  const watches = new Map<string, () => void>()
  const built = createBuildFollower()
  deps.onBuildStateChanged(built.follow)
  watchFolders()
  rootSwitch.addStep(watchFolders)
  deps.onWorkspaceChanged(watchFolders)
  shell.onWillQuit(() => {
    for (const unwatch of watches.values()) unwatch()
  })

  function watchFolders() {
    const { root: workspace } = deps.getCurrentWorkspace()
    const aotRoot = deps.getAotRoot()
    const folders = new Set<string>()
    if (aotRoot && !(workspace && isInside(workspace, aotRoot))) folders.add(aotRoot)
    if (workspace && !(aotRoot && isInside(aotRoot, workspace, true))) folders.add(workspace)
    for (const [folder, unwatch] of watches) {
      if (folders.has(folder)) continue
      unwatch()
      watches.delete(folder)
    }
    for (const folder of folders) {
      if (watches.has(folder)) continue
      const onChanged = (changes: DiskChange[] | undefined, isLost: boolean) => {
        const holdsOutput = aotRoot !== '' && isInside(folder, aotRoot, true)
        if (!isLost || !holdsOutput || !built.explainsFlood()) void accept(changes).catch(reportUnexpected)
      }
      // Listing the folders of a large root takes seconds, and the index may have passed those that changed meanwhile.
      const onReady = (isNew: boolean) => {
        if (isNew) deps.reportFileChanges()
        if (!aotRoot || !isInside(folder, aotRoot, true)) return
        void deps.reindexAot().catch(reportUnexpected)
        deps.onMetadataReady()
      }
      watches.set(folder, watchTree(folder, { includes, onChanged, onReady }))
    }
  }

  /** The compiler writes so many files that Windows drops changes. Only the packages that it built are rescanned. */
  function createBuildFollower() {
    const packages = new Set<string>()
    let isFlooded = false
    let end: NodeJS.Timeout | undefined

    function finish() {
      end = undefined
      if (isFlooded) {
        void deps.reindexPackages([...packages]).catch(reportUnexpected)
        deps.reportFileChanges()
      }
      packages.clear()
      isFlooded = false
    }

    return {
      follow(state: BuildState) {
        for (const name of packagesBeingBuilt(state)) packages.add(name)
        clearTimeout(end)
        if (!state.building && packages.size > 0) end = setTimeout(finish, BUILD_AFTERMATH_MS).unref()
      },
      /** Whether a build is the likely cause of a flood now. It is then dealt with after the build. */
      explainsFlood() {
        isFlooded ||= packages.size > 0
        return packages.size > 0
      },
    }
  }

  async function accept(changes: DiskChange[] | undefined) {
    const noticedAt = Date.now()
    const pathsOf = (isRemoved: boolean) =>
      (changes ?? []).filter(({ kind }) => (kind === 'removed') === isRemoved).map(({ path }) => path)
    const isLong = !changes || changes.length > MAX_REPORTED
    if (isLong) {
      // Indexing a branch switch can take a minute. The index then notifies the views again.
      deps.reportFileChanges()
      // Without a list of changes, the rescan finds the deleted files.
      deps.noteDeleted(pathsOf(true), noticedAt)
    }
    // The views follow their files even while there is no index.
    await updateIndex(changes).catch(reportUnexpected)
    if (!isLong)
      deps.reportFileChanges({ changed: pathsOf(false), removed: pathsOf(true), removedAt: noticedAt })
  }

  async function updateIndex(changes: DiskChange[] | undefined) {
    const aotRoot = deps.getAotRoot()
    if (!aotRoot) return
    if (!changes) return deps.reindexAot()
    const metadata = changes.filter(({ path }) => isInside(aotRoot, path))
    const relativePath = ({ path }: DiskChange) => relativeInside(aotRoot, path)!.replaceAll(sep, '/')
    // A removed folder can only be recognised by its name.
    const mayBeFolder = ({ path, kind }: DiskChange) =>
      kind === 'folder' || (kind === 'removed' && extname(path) === '')
    if (metadata.some(mayBeFolder)) {
      const packages = metadata.map((change) => relativePath(change).split('/')[0]!)
      return deps.reindexPackages([...new Set(packages)])
    }
    const elements = metadata.filter(({ path }) => /\.xml$/i.test(path)).map(relativePath)
    if (elements.length > 0) await deps.reindexChanged(elements)
  }
}

/** Names that begin with a dot are those of temporary files, repositories, and settings that no view lists. */
const includes = (name: string) => !isToolFolder(name) && !SKIPPED_FOLDERS.has(name.toLowerCase())
