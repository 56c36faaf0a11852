import { resolve } from 'node:path'
import { sameName } from '@tarn-forge/common/model-rules'
import { detectToolchain } from '@tarn-forge/compile-bridge'
import type { ToolchainInfo } from '@tarn-forge/compile-bridge/types'
import type { SettingsFile } from '../settings/settings-file'
import { packagesFolderOf } from '../ude-metadata/layout'
import { platformFoldersOf } from '../ude-metadata/platform-configs'
import { getActiveProfile } from './metadata-root'
import { metadataConfigs } from './stored-entries'
import { createVmDrives } from './vm-drives'

/** Returns the tools for the current metadata root, and the folders that they read and write. */
export type FindToolchain = () => ToolchainInfo

/** The results aren't cached: the root, the settings and the disk can change at any time. */
export function createToolchainFinder(settings: Pick<SettingsFile, 'load'>, getAotRoot: () => string) {
  const vmDrives = createVmDrives()
  return { findToolchain, findOnAllDrives }

  /** Looks for the tools on more drives if there is no compiler on the usual ones. Later searches include them. */
  async function findOnAllDrives(): Promise<ToolchainInfo> {
    const found = findToolchain()
    return !found.xppcPath && (await vmDrives.findFixed()) ? findToolchain() : found
  }

  function findToolchain(): ToolchainInfo {
    const root = getAotRoot()
    const config = metadataConfigs.explicitActive(settings.load())
    // Another source, such as XPP_AOT_ROOT, can override the configuration's folder.
    const isConfigured = config && sameName(resolve(config.customMetadataFolder), resolve(root))
    const references = isConfigured ? config.referenceMetadataFolders : []
    return detectToolchain({
      root,
      references: (references.length > 0 ? references : platformFoldersOf(root)).map(packagesFolderOf),
      vmDrives: getActiveProfile(settings).kind === 'ude' ? [] : vmDrives.known(),
    })
  }
}
