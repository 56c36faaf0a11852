import { isRecord } from '@tarn-forge/common/type-guards'
import type { UdeOptions } from '../deploy/channels'

const OPTIONS = [
  'autoDownloadLogsOnFailure',
  'autoSetupOnFirstRun',
  'suppressExplorerWhileDeploying',
] as const

/** Keeps only the known options; the settings file may hold anything under this key. */
export function sanitizeUdeOptions(value: unknown): UdeOptions {
  const options: UdeOptions = {}
  if (!isRecord(value)) return options
  for (const option of OPTIONS) {
    const state = value[option]
    if (typeof state === 'boolean') options[option] = state
  }
  return options
}
