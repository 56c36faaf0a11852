import { messageOf } from '@tarn-forge/common/ipc-result'
import { optionalString } from '@tarn-forge/common/type-guards'
import type { HostContext } from '../host-context'
import { findPackageOf } from '../models/descriptors'
import { textSetting } from '../settings/envelope'
import type { ActiveModelAnchor } from './channels'

export interface ActiveProjectSlice {
  name: string
  /** Relative to the workspace folder, with "/". */
  relPath: string
  model: string
}

interface Dependencies {
  /** Called for every request. A failure counts as no active project. */
  getActiveProject(): Promise<ActiveProjectSlice | null>
  /** "" while there is no metadata root. */
  getAotRoot(): string
}

export interface ActiveModelService {
  getActiveModelAnchor(): Promise<ActiveModelAnchor>
}

/** Serves the model that new extensions are created in: the active project's, otherwise the one in the settings. */
export function startActiveModelService(
  { router, settings, status }: Pick<HostContext, 'router' | 'settings' | 'status'>,
  { getActiveProject, getAotRoot }: Dependencies,
): ActiveModelService {
  async function getActiveModelAnchor() {
    const project = await activeProject()
    const model = textSetting(settings.load(), 'activeModel')?.trim()
    return resolveActiveModelAnchor(model && (await isInOpenFolder(model)) ? model : null, project)
  }

  async function activeProject() {
    try {
      const project = await getActiveProject()
      return project && (await isInOpenFolder(project.model.trim())) ? project : null
    } catch (error) {
      status.logLine('aot', `active model: could not read the active project (${messageOf(error)})`)
      return null
    }
  }

  /**
   * The project stays active, and the setting as it is, while the metadata folder of another customer is open, who lacks
   * the model.
   */
  async function isInOpenFolder(model: string) {
    const root = getAotRoot()
    return root === '' || (await findPackageOf(root, model)) !== null
  }

  router.handle('activemodel:get', getActiveModelAnchor)
  router.handle('activemodel:set', (_from, model) => {
    const name = optionalString(model)?.trim()
    settings.update((all) => {
      if (name) all.activeModel = name
      else delete all.activeModel
    })
    return getActiveModelAnchor()
  })
  return { getActiveModelAnchor }
}

function resolveActiveModelAnchor(
  activeModel: string | null,
  project: ActiveProjectSlice | null,
): ActiveModelAnchor {
  if (project?.model.trim()) {
    const { model, name, relPath } = project
    return { activeModel: model.trim(), source: 'project', projectName: name, projectRelPath: relPath }
  }
  return { activeModel, source: activeModel ? 'setting' : null }
}
