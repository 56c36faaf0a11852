import { ownModels, sameName } from '@tarn-forge/common/model-rules'
import type { UdeProfile } from '@tarn-forge/environment'
import { bridge } from '../bridge'
import { activePackage, listBuildModelNames } from '../build/model-names'
import { relativeToRoot } from '../designer/designer-paths'
import { choosePackage } from './confirm-dialogs'

/**
 * Returns the package of the active model, else that of the open file, else the only one of the open repository.
 * Otherwise the user chooses among the developer's own packages, and null is the result if he cancels. Returns undefined
 * if there is no package. `mayBeForeign` allows one of Microsoft or a vendor where the developer has none.
 */
export async function resolveTargetPackage(
  openFile: string,
  { mayBeForeign = false } = {},
): Promise<string | null | undefined> {
  const active = await activePackage()
  if (active) return active
  const [{ models }, root] = await Promise.all([bridge.models.list(), bridge.aot.root()])
  const own = ownModels(models)
  const packages = [...new Set(own.map(({ packageFolder }) => packageFolder))]
  // Without descriptors, the packages' owners aren't known.
  if (packages.length === 0)
    return mayBeForeign || models.length === 0 ? (await listBuildModelNames())[0] : undefined
  const openPackage = relativeToRoot(root, openFile)?.split('/')[0] ?? ''
  const ofFile = packages.find((name) => sameName(name, openPackage))
  if (ofFile) return ofFile
  const inWorkspace = new Set(own.flatMap((model) => (model.isInWorkspace ? model.packageFolder : [])))
  return inWorkspace.size === 1 ? packages[0]! : choosePackage(packages, inWorkspace.size > 0)
}

export interface DeployTarget {
  /** Null for a OneBox environment. */
  profile: UdeProfile | null
  /** Names the folder and the environment for the user. */
  description: string
  /** What the user must know first: the folder isn't the one that the environment's profile names. */
  otherFolder: string | null
}

export async function resolveDeployTarget(): Promise<DeployTarget> {
  const { environment, root, otherFolder } = await bridge.context.get()
  const profile = environment.kind === 'ude' ? environment : null
  const name = `${environment.name}${profile ? ` (${profile.dataverseUrl})` : ''}`
  return { profile, description: `Metadata folder: ${root}\nEnvironment: ${name}`, otherFolder }
}
