import { existsSync } from 'node:fs'
import { basename } from 'node:path'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { isSameFolder, relativeInside } from '../disk/inside'
import { type FolderOwner, findOtherOwners } from '../environment/folder-owners'
import type { ApplyRootSettings } from '../environment/follow-settings'
import { retargetRootChoice } from '../environment/metadata-root'
import { environmentProfiles, metadataConfigs } from '../environment/stored-entries'
import type { HostContext } from '../host-context'
import type { ShellWindow } from '../shell/desktop-shell'
import { findPackagesFolders } from './find-packages-folder'

const TITLE = 'Open AOT Folder'
/** A repository can have a folder with packages for each branch. */
const MAX_OFFERED_FOLDERS = 3

/**
 * Lets the user choose another metadata root, and returns whether it was stored. The switch continues in the
 * background; a failure is written to the "aot" log.
 */
export function createAotRootChooser(
  {
    shell,
    router,
    settings,
    status,
    openContext,
  }: Pick<HostContext, 'shell' | 'router' | 'settings' | 'status' | 'openContext'>,
  applyRootSettings: ApplyRootSettings,
): (over: ShellWindow) => Promise<boolean> {
  async function choose(over: ShellWindow) {
    try {
      const title = 'Open AOT metadata folder (e.g. PackagesLocalDirectory)'
      const chosen = await shell.chooseFolder({ title }, over)
      const folder = chosen && (await offerPackagesFolder(chosen, over))
      if (!folder) return false
      const { metadataRoot } = openContext.current().environment
      const owners = await findOtherOwners(settings.load(), folder, metadataRoot)
      return await (owners.length > 0 ? offerOwners(folder, owners, over) : store(folder, over))
    } catch (error) {
      const message = 'The metadata folder stays as it is'
      const options = {
        type: 'error' as const,
        title: TITLE,
        message,
        detail: messageOf(error),
        buttons: ['OK'],
      }
      shell.showMessage(options, over).catch(reportUnexpected)
      return false
    }
  }

  /**
   * Returns the folder itself if it can be the metadata root. One level too high or too low, no model would be
   * recognized, and thus Microsoft's code not protected, so the folder that holds the packages is offered instead.
   */
  async function offerPackagesFolder(folder: string, over: ShellWindow): Promise<string | undefined> {
    const found = (await findPackagesFolders(folder)).slice(0, MAX_OFFERED_FOLDERS)
    if (found.length === 0) return folder
    const labels = found.map((path) => `Open ${relativeInside(folder, path) || basename(path)}`)
    const message = `${folder} isn't the folder that holds the packages`
    return found[await ask(over, message, [...labels, 'Cancel'], found.join('\n'))]
  }

  /** Asks first if the active environment would lose a folder that exists. */
  async function store(folder: string, over: ShellWindow): Promise<boolean> {
    // This changes only a copy of the settings.
    const { replaced } = retargetRootChoice(settings.load(), folder)
    if (replaced && existsSync(replaced.folder) && !(await isSameFolder(replaced.folder, folder))) {
      const message = `Use ${folder} instead of ${replaced.folder} for ${replaced.owner}?`
      if ((await ask(over, message, ['Yes', 'No'])) !== 0) return false
    }
    const { carrier } = settings.update((all) => retargetRootChoice(all, folder))
    switchTo(folder, carrier)
    return true
  }

  /** Offers to select an environment that the folder belongs to, so that the active one keeps its own. */
  async function offerOwners(folder: string, owners: FolderOwner[], over: ShellWindow): Promise<boolean> {
    const stored = settings.load()
    // An invalid profile can't be selected, nor the second one of a name.
    const choices = owners.filter(
      ({ name, metadataRoot }) => environmentProfiles.find(stored, name)?.metadataRoot === metadataRoot,
    )
    const config = metadataConfigs.explicitActive(stored)
    const detail = config ? `The metadata configuration ${config.name} will no longer be active.` : undefined
    const buttons = [...choices.map(({ name }) => `Select ${name}`), 'Cancel']
    const message = `${folder} belongs to environment ${owners.map(({ name }) => name).join(' and ')}`
    const chosen = choices[await ask(over, message, buttons, detail)]
    if (!chosen) return false
    settings.update((all) => {
      environmentProfiles.setActive(all, chosen.name)
      // It would decide the folder.
      delete all[metadataConfigs.activeKey]
    })
    switchTo(chosen.metadataRoot, 'profile')
    return true
  }

  const ask = (over: ShellWindow, message: string, buttons: string[], detail?: string) =>
    shell.showMessage({ type: 'question', title: TITLE, message, detail, buttons }, over)

  function switchTo(folder: string, carrier: string) {
    // The variable takes precedence over the settings, so it follows the user's choice.
    if (process.env.XPP_AOT_ROOT) process.env.XPP_AOT_ROOT = folder
    applyRootSettings().then(
      () => console.log(`[aot] root changed to ${folder} (carrier: ${carrier})`),
      (error) => status.logLine('aot', `root switch to ${folder} failed: ${messageOf(error)}`),
    )
  }

  /** The menu calls it directly, so it ties the answers to the open environment itself. */
  const chooseInContext = (over: ShellWindow) => openContext.keep(() => choose(over), 'environment')
  router.handle('aot:chooseRoot', chooseInContext)
  return chooseInContext
}
