import type { EnvironmentProfile } from '@tarn-forge/environment'
import type { UdeSyncHooks } from '../db-sync/ude-sync'
import { detectPac } from './pac-gate'
import { makeUdeToolSteps, type UdeToolStepOptions } from './ude-tool-steps'

/** The cloud side of a database sync of the given environment. */
export function createUdeSyncHooks(options: UdeToolStepOptions, profile: EnvironmentProfile): UdeSyncHooks {
  const tools = makeUdeToolSteps(options)
  return {
    detectPac,
    async run(_onOutput, signal) {
      if (profile.kind !== 'ude') return { ok: false, reason: 'UDE sync requested without a UDE profile' }
      const { ok, detail, correlationIds } = await tools.dbSync(profile, signal)
      return { ok, reason: detail, correlationIds }
    },
  }
}
