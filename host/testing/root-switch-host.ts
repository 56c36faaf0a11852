import { join } from 'node:path'
import { onTeardown } from '@tarn-forge/testing/on-teardown'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { vi } from 'vitest'
import type { MetadataRoot } from '../aot/root-switch'
import { testHost } from './test-host'

/** A `testHost` that records root switches, with no `XPP_AOT_ROOT` and a UDE assets folder that doesn't exist yet. */
export function rootSwitchHost(settings: Record<string, unknown>) {
  const localAppData = tempFolder()
  vi.stubEnv('LOCALAPPDATA', localAppData)
  vi.stubEnv('XPP_AOT_ROOT', '')
  onTeardown(() => void vi.unstubAllEnvs())
  const host = testHost(settings)
  const switches: MetadataRoot[] = []
  host.rootSwitch.addStep((target) => switches.push(target))
  return { ...host, switches, assets: join(localAppData, 'Microsoft', 'Dynamics365') }
}
