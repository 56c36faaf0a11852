// A build has every window save, orders the packages by the index's references, and runs each through its stages
// (`build-package.ts`).
//
// The tools count lines in an element's assembled X++ source. After each tool, these are converted to lines of the XML
// (`source-locations.ts`), with the texts that the tool has read (`source-texts.ts`). `latest-findings.ts` keeps the
// findings of every package's last build, for each metadata folder; an incremental build replaces only those of what it
// has compiled again. They follow their files: whoever changes, renames or deletes one, `reportFileChanges` leads to a
// "build:findings" push.
import { pathToFileURL } from 'node:url'
import { createEmitter } from '@tarn-forge/common/emitter'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { runCompiler, runStageTool } from '@tarn-forge/compile-bridge'
import type { ToolchainInfo } from '@tarn-forge/compile-bridge/types'
import type { AotService } from '../aot/aot-service'
import { hasD365Tools, isElevated } from '../db-sync/probes'
import { createSyncService } from '../db-sync/sync-service'
import { findForeignFolder } from '../environment/folder-owners'
import type { FindToolchain } from '../environment/toolchain'
import type { HostContext } from '../host-context'
import type { ShellWindow } from '../shell/desktop-shell'
import { orderBuildUnits } from './build-order'
import type { BuildRecords } from './build-records'
import { createBuildService } from './build-service'
import type { BuildState } from './channels'
import { createMissingChanges, type MissingChangesDeps } from './missing-changes'
import type { OmitPrebuilt } from './prebuilt-packages'
import { defaultReadReferences } from './read-references'
import { startSaveBeforeBuild } from './save-before-build'
import { createShownBuild } from './shown-build'
import { locateInFiles } from './source-locations'
import { keepSourceTexts } from './source-texts'
import { normalizeBuildStartPayload } from './start-payload'

interface Dependencies extends Pick<MissingChangesDeps, 'unsavedDocuments'> {
  aot: Pick<AotService, 'isReady' | 'aotIndexRequest'>
  getAotRoot(): string
  findToolchain: FindToolchain
  findOnAllDrives(): Promise<ToolchainInfo>
  records: BuildRecords
  omitPrebuilt: OmitPrebuilt
  workbenchWindows(): ShellWindow[]
  updateRunMenuState(state: BuildState): void
}

export function startBuildService(
  {
    router,
    settings,
    openContext,
    status,
    log,
    operations,
    rootSwitch,
    runTextTask,
    useCompiledOutput,
  }: HostContext,
  {
    aot,
    getAotRoot,
    findToolchain,
    findOnAllDrives,
    records,
    omitPrebuilt,
    unsavedDocuments,
    workbenchWindows,
    updateRunMenuState,
  }: Dependencies,
) {
  const logLine = (line: string) => status.logLine('compile', line)
  const profileKind = () => openContext.current().environment.kind
  const isUdeProfile = () => profileKind() === 'ude'

  function reportToolchain({ xppcPath, packagesPath }: ToolchainInfo) {
    status.compileToolchain(xppcPath, packagesPath || null)
  }
  findOnAllDrives().then(reportToolchain).catch(reportUnexpected)
  rootSwitch.addStep(() => reportToolchain(findToolchain()))
  /** The tools can be in a metadata folder that wasn't there at the start. */
  function refreshToolchain() {
    const toolchain = findToolchain()
    if (toolchain.xppcPath !== status.snapshot().compile.xppcPath) reportToolchain(toolchain)
  }

  const missingChanges = createMissingChanges({
    getAotRoot,
    findToolchain,
    records,
    withReferenced,
    unsavedDocuments,
  })

  // The build has a sync service of its own, so that it and a standalone sync don't refuse each other.
  const sync = createSyncService({
    log,
    operations,
    useCompiledOutput,
    packageFolders: () => findToolchain().folders,
    profileKind,
    foreignFolder: () => findForeignFolder(settings.load(), openContext.current()),
    records,
    missingChanges,
    isElevated,
    hasD365Tools,
    onOutput: (text) => toolOutput(text),
  })

  const stateChanged = createEmitter<[state: BuildState]>()
  const shown = createShownBuild({
    router,
    openContext,
    status,
    runTextTask,
    getAotRoot,
    getState: () => service.getState(),
  })
  const saveDocuments = startSaveBeforeBuild(router, workbenchWindows, logLine)
  const { toolOutput, ...service } = createBuildService({
    log,
    operations,
    openContext,
    useCompiledOutput,
    logLine,
    isUdeProfile,
    detectToolchain: findToolchain,
    saveDirtyDocuments: saveDocuments,
    followSources() {
      const sources = keepSourceTexts()
      const texts = new Map<string, string>()
      async function read(path: string) {
        const text = await sources.read(path)
        if (text !== null) texts.set(pathToFileURL(path).href, text)
        return text
      }
      return {
        texts,
        locate: (findings) =>
          locateInFiles(findings, getAotRoot(), aot, runTextTask, { read }).catch((error: unknown) => {
            reportUnexpected(error)
            return findings
          }),
        release: sources.release,
      }
    },
    omitPrebuilt,
    readReferences: () => defaultReadReferences(aot, logLine),
    runCompiler,
    runStage: runStageTool,
    runSync(request, signal) {
      signal.addEventListener('abort', sync.cancel)
      return sync.run(request).finally(() => signal.removeEventListener('abort', sync.cancel))
    },
    records,
    latestFindings: shown.latestFindings,
    onState(state) {
      shown.showState(state)
      updateRunMenuState(state)
      stateChanged.emit(state)
    },
    onOutput: (chunk) => router.broadcast('build:output', chunk),
    onFinished: shown.showResult,
    onDone: (result) => router.broadcast('build:done', result),
  })
  router.handle('build:state', () => shown.withFindings(service.getState()))
  router.handle('build:start', async (_from, payload) =>
    shown.withFindings(await service.buildRun(normalizeBuildStartPayload(payload))),
  )

  /** Adds the packages that a build of the given ones and their referenced packages would compile. */
  async function withReferenced(packages: string[]): Promise<string[]> {
    const graph = await defaultReadReferences(aot, logLine)
    if (!graph) return packages
    const { models } = findToolchain()
    const availableFolders = [...packages, ...(await omitPrebuilt(models))]
    return orderBuildUnits({ ...graph, requested: packages, includeReferenced: true, availableFolders })
      .ordered
  }

  return {
    ...service,
    missingChanges,
    saveDocuments,
    followFiles: shown.followFiles,
    refreshToolchain,
    onStateChanged: stateChanged.on,
  }
}
