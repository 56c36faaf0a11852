import type { UdeProfile } from '@tarn-forge/environment'
import { bridge } from '../bridge'
import { activePackage, listBuildModelNames } from '../build/model-names'

/** Returns the package of the active model or, without one, the first package that isn't Microsoft's. */
export async function resolveTargetPackage(): Promise<string | undefined> {
  return (await activePackage()) ?? (await firstOwnPackage())
}

/** Returns null for a OneBox environment, and when the active profile can't be read. */
export async function resolveUdeProfile(): Promise<UdeProfile | null> {
  const profile = await bridge.env.active().catch(() => null)
  return profile?.kind === 'ude' && profile.dataverseUrl ? profile : null
}

/** Returns the first package of all if every one is Microsoft's: the database can still be synchronized. */
async function firstOwnPackage(): Promise<string | undefined> {
  const [names, { models }] = await Promise.all([listBuildModelNames(), bridge.models.list()])
  const own = new Set(models.filter(({ microsoft }) => !microsoft).map(({ packageFolder }) => packageFolder))
  return names.find((name) => own.has(name)) ?? names[0]
}
