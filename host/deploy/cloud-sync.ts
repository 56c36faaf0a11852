/*
 * Adapts the UDE tool steps to the hooks of a database sync. `prepare` checks pac and signs in,
 * `run` then syncs through the same tool steps, and `end` calls the release that the sign-in
 * handed over.
 */
import type { EnvironmentProfile } from '@tarn-forge/environment'
import type { UdeSyncHooks } from '../db-sync/ude-sync'
import { detectPac } from './pac-gate'
import { makeUdeToolSteps, type UdeToolStepOptions } from './ude-tool-steps'

const NO_UDE_PROFILE = { ok: false, reason: 'UDE sync requested without a UDE profile' }

/** The cloud side of a database sync of the given environment. */
export function createUdeSyncHooks(options: UdeToolStepOptions, profile: EnvironmentProfile): UdeSyncHooks {
  const tools = makeUdeToolSteps(options)
  // Does nothing until a sign-in succeeds, so `end` can also be called after a `prepare` that
  // failed.
  let releaseSignIn = () => {}
  return {
    async prepare(signal) {
      if (profile.kind !== 'ude') return NO_UDE_PROFILE
      const pac = await detectPac(signal)
      if (!pac.ok) return pac
      const signIn = await tools.signIn(profile, signal)
      if (!signIn.ok) return { ...signIn, reason: 'sign-in-failed' }
      releaseSignIn = signIn.release
      return signIn
    },
    async run(link, signal) {
      if (profile.kind !== 'ude') return NO_UDE_PROFILE
      const { ok, detail, correlationIds } = await tools.dbSync(profile, signal, link)
      return { ok, reason: detail, correlationIds }
    },
    end: () => releaseSignIn(),
  }
}
