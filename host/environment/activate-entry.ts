import type { HostContext } from '../host-context'
import type { SettingsEnvelope } from '../settings/envelope'
import { resolveCurrentMetadataRootAsync } from './metadata-root'

export type EnvironmentHost = Pick<HostContext, 'router' | 'settings' | 'status' | 'rootSwitch'>

/**
 * Makes a profile or configuration the active one and switches all services to the root that then applies.
 * The name stays stored if the switch fails.
 */
export async function activateEntry(
  { settings, status, rootSwitch }: EnvironmentHost,
  entries: { setActive(settings: SettingsEnvelope, name: unknown): void },
  name: unknown,
): Promise<{ root: string; unavailableReason: string | null }> {
  settings.update((all) => entries.setActive(all, name))
  const { root, configId, unavailableReason } = await resolveCurrentMetadataRootAsync(settings)
  if (unavailableReason) status.logLine('aot', unavailableReason)
  await rootSwitch.hotSwapRoot(root, configId)
  return { root, unavailableReason }
}
