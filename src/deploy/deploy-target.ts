import type { UdeProfile } from '@tarn-forge/environment'
import { bridge } from '../bridge'
import { activePackage, listBuildModelNames } from '../build/model-names'

/** Returns the package of the active model or, without one, the first package that isn't Microsoft's. */
export async function resolveTargetPackage(): Promise<string | undefined> {
  return (await activePackage()) ?? (await firstOwnPackage())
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

/**
 * Leaves out packages without models, which came compiled. Returns the first package of all if every one is
 * Microsoft's: the database can still be synchronized.
 */
async function firstOwnPackage(): Promise<string | undefined> {
  const [names, folders, { models }] = await Promise.all([
    listBuildModelNames(),
    bridge.aot.listModels(),
    bridge.models.list(),
  ])
  const own = new Set(models.filter(({ microsoft }) => !microsoft).map(({ packageFolder }) => packageFolder))
  const compiled = new Set(folders.filter(({ modules }) => modules.length === 0).map(({ name }) => name))
  return (
    names.find((name) => own.has(name) && !compiled.has(name)) ??
    names.find((name) => own.has(name)) ??
    names[0]
  )
}
