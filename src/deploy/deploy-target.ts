import type { UdeProfile } from '@tarn-forge/environment'
import { bridge } from '../bridge'
import { activePackage, listBuildModelNames } from '../build/model-names'

/** Returns the package of the active model or, without one, the first package by name. */
export async function resolveTargetPackage(): Promise<string | undefined> {
  return (await activePackage()) ?? (await listBuildModelNames())[0]
}

/** Returns null for a OneBox environment, and when the active profile can't be read. */
export async function resolveUdeProfile(): Promise<UdeProfile | null> {
  const profile = await bridge.env.active().catch(() => null)
  return profile?.kind === 'ude' && profile.dataverseUrl ? profile : null
}
