/*
 * Evaluates the setup steps one after another, stores them in the `setup` setting, and condenses
 * them into a snapshot for the log and the caller. The snapshot is built from the steps in memory,
 * so it is complete even if storing them fails.
 */
import { messageOf } from '@tarn-forge/common/ipc-result'
import type { SettingsFile } from '../settings/settings-file'
import type { SetupSnapshot } from './channels'
import { hasSteps, readSetupState, readTourStatus, SETUP_STEP_IDS } from './setup-state'
import { evaluateSetupStep, type FirstRunDeps } from './setup-steps'

interface FirstRunIO {
  settings: Pick<SettingsFile, 'load' | 'update'>
  log(line: string): void
}

/** Probes every setup step, then stores and logs the outcome. It runs at every start, which is also the retry. */
export async function runDeferredSetup(
  deps: FirstRunDeps,
  { settings, log }: FirstRunIO,
): Promise<SetupSnapshot> {
  const before = settings.load()
  const steps: SetupSnapshot['steps'] = {}
  for (const id of SETUP_STEP_IDS)
    steps[id] = { ...(await evaluateSetupStep(id, deps)), updatedAt: new Date().toISOString() }

  try {
    settings.update((current) => {
      // The user may have finished the tour while the probes ran.
      const stored = readSetupState(current)
      // Stored steps without a tour record mean that the tour is "done". Since this update adds
      // steps, it must also record the status from before them, or a first run would turn
      // "pending" into "done".
      const tour = stored.tour ?? { status: readTourStatus(before), updatedAt: new Date().toISOString() }
      current.setup = { ...stored, steps, tour }
    })
  } catch (error) {
    log(`deferred-setup state could not be persisted (${messageOf(error)}) — continuing in-memory`)
  }

  const snapshot = buildSnapshot(steps)
  log(hasSteps(readSetupState(before)) ? snapshot.summary : `first-run setup: ${snapshot.summary}`)
  for (const [id, { status, note, needsElevation }] of Object.entries(steps)) {
    // Skipped steps are listed as well, although they don't count as deferred.
    if (status !== 'done' && note)
      log(`  ${id}: ${status}${needsElevation ? ' (needs elevation)' : ''} — ${note}`)
  }
  return snapshot
}

function buildSnapshot(steps: SetupSnapshot['steps']): SetupSnapshot {
  const entries = Object.entries(steps)
  // A skipped step doesn't degrade the setup. If only the elevation is lacking, `complete` is true
  // and the summary is "setup complete (note: deploy-prerequisites needs elevation)".
  const deferred = entries
    .filter(([, { status }]) => status === 'pending' || status === 'failed')
    .map(([id, { status }]) => `${id} (${status})`)
  const elevated = entries.filter(([, step]) => step.needsElevation).map(([id]) => `${id} needs elevation`)
  const degraded = deferred.length > 0

  let summary = 'all setup steps complete'
  if (degraded)
    summary = `deferred setup: ${deferred.join(', ')} — Tarnforge is fully usable; these retry every boot`
  else if (elevated.length > 0) summary = `setup complete (note: ${elevated.join('; ')})`
  return { complete: !degraded, degraded, steps, summary }
}
