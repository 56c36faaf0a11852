/*
 * Derives the status of each setup step from the active environment profile and the probes that
 * the caller passes in. A missing prerequisite makes a step "pending", and an exception makes it
 * "failed". A step is "skipped" if it doesn't apply to the profile or if the process lacks
 * elevation. No result is cached here, so each evaluation asks the probes again.
 */
import { existsSync } from 'node:fs'
import { messageOf } from '@tarn-forge/common/ipc-result'
import type { EnvironmentProfile } from '@tarn-forge/environment'
import type { SetupStepId, SetupStepOutcome } from './channels'

type Probe<T> = () => T | Promise<T>

/** The probes that other services provide. */
export interface SetupProbes {
  detectToolchain: Probe<{ xppcPath: string | null }>
  /** Returns the folder of the downloaded UDE metadata. */
  detectUdeAssets: Probe<string | null>
  isElevated: Probe<boolean>
  hasD365Tools: Probe<boolean>
}

export interface FirstRunDeps extends SetupProbes {
  activeProfile(): EnvironmentProfile
}

const STEP_EVALUATORS = {
  'compiler-toolchain': evaluateCompilerToolchain,
  'ude-assets': evaluateUdeAssets,
  'deploy-prerequisites': evaluateDeployPrerequisites,
}

/** Never rejects: a probe that throws makes the step "failed". */
export function evaluateSetupStep(id: SetupStepId, deps: FirstRunDeps): Promise<SetupStepOutcome> {
  // The evaluators are async functions, so even a synchronous exception from a probe or from
  // `activeProfile` arrives here as a rejection.
  return STEP_EVALUATORS[id](deps).catch((error: unknown) => ({
    status: 'failed',
    note: `probe failed: ${messageOf(error)} — retries next boot`,
  }))
}

async function evaluateCompilerToolchain({ detectToolchain }: FirstRunDeps): Promise<SetupStepOutcome> {
  // A null path is a normal answer that gives "pending"; only an exception gives "failed".
  if ((await detectToolchain()).xppcPath) return { status: 'done' }
  return {
    status: 'pending',
    note: 'xppc compiler not found — builds are unavailable until a D365 F&O toolchain is present (dev VM PackagesLocalDirectory or UDE assets); everything else works without',
  }
}

async function evaluateUdeAssets({
  activeProfile,
  detectUdeAssets,
}: FirstRunDeps): Promise<SetupStepOutcome> {
  const { kind, metadataRoot } = activeProfile()
  if (kind !== 'ude')
    return { status: 'skipped', note: 'not applicable — no UDE environment profile is active' }
  // Either folder is enough. If the profile names one that doesn't exist, the probe still decides:
  // with "not-downloaded" as root and a probe that returns "assets", the step is done.
  if ((metadataRoot && existsSync(metadataRoot)) || (await detectUdeAssets())) return { status: 'done' }
  return {
    status: 'pending',
    note: 'UDE metadata not downloaded yet — connect once with the Visual Studio Power Platform / UDE extension, or use Acquire UDE metadata… in Select Environment; until then, the default metadata folder is used',
  }
}

async function evaluateDeployPrerequisites(deps: FirstRunDeps): Promise<SetupStepOutcome> {
  if (deps.activeProfile().kind === 'ude') {
    return {
      status: 'skipped',
      note: 'UDE topology deploys through pac — no OneBox elevation/d365fo.tools prerequisites',
    }
  }
  // The order matters: without elevation the step is "skipped" before the PowerShell module is
  // looked for, so a missing module shows up as "pending" only in an elevated process.
  if (!(await deps.isElevated())) {
    return {
      status: 'skipped',
      needsElevation: true,
      note: 'deploy and DB sync need an ELEVATED Tarnforge (Run as administrator); everything else works without',
    }
  }
  if (await deps.hasD365Tools()) return { status: 'done' }
  return {
    status: 'pending',
    note: 'd365fo.tools PowerShell module not found — DB sync is unavailable and deploys are refused; install it on the VM',
  }
}
