import { resolve } from 'node:path'
import { sameName } from '@tarn-forge/common/model-rules'
import { detectToolchain, isStoreOfVm } from '@tarn-forge/compile-bridge'
import type { ToolchainInfo } from '@tarn-forge/compile-bridge/types'
import type { SettingsFile } from '../settings/settings-file'
import { packagesFolderOf } from '../ude-metadata/layout'
import { platformFoldersOf } from '../ude-metadata/platform-configs'
import type { OpenContextStore } from './open-context'
import { metadataConfigs } from './stored-entries'
import { createVmDrives } from './vm-drives'

/** Returns the tools for the current metadata root, and the folders that they read and write. */
export type FindToolchain = () => ToolchainInfo

/** What helps if the metadata folder of a UDE profile has no tools. */
export const UDE_TOOLS_ADVICE =
  'if your sources are in a folder of their own, add an entry to metadataConfigs in settings.json, with that folder as customMetadataFolder and the downloaded metadata in referenceMetadataFolders, and name it in activeMetadataConfig'

/** The results aren't cached: the root, the settings and the disk can change at any time. */
export function createToolchainFinder(
  settings: Pick<SettingsFile, 'load'>,
  openContext: Pick<OpenContextStore, 'current'>,
) {
  const vmDrives = createVmDrives()
  return { findToolchain, findOnAllDrives }

  /**
   * Looks for the tools on more drives if the usual ones have none, so that there is no compiler or only one that a
   * repository brings along. Later searches include them.
   */
  async function findOnAllDrives(): Promise<ToolchainInfo> {
    const found = findToolchain()
    const { xppcPath, packagesPath, folders } = found
    const isOfRoot = packagesPath === folders.sources && !isStoreOfVm(packagesPath, vmDrives.known())
    return (!xppcPath || isOfRoot) && (await vmDrives.findFixed()) ? findToolchain() : found
  }

  function findToolchain(): ToolchainInfo {
    const { environment, metadata } = openContext.current()
    const { root, named = root, configId } = metadata
    const config = configId === null ? null : metadataConfigs.find(settings.load(), configId)
    // The configuration may have been edited since its folder was opened.
    const isConfigured = config && sameName(resolve(config.customMetadataFolder), resolve(named))
    const references = isConfigured ? config.referenceMetadataFolders : []
    return detectToolchain({
      root,
      references: (references.length > 0 ? references : platformFoldersOf(root)).map(packagesFolderOf),
      vmDrives: environment.kind === 'ude' ? undefined : vmDrives.known(),
    })
  }
}
