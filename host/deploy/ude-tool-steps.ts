/*
 * Wraps each external command of a cloud deploy as a step that reports failure in its result.
 * Commands of `pac` pass through `runPac`, which finds the program, and then `runLogged`, which
 * `convert` uses directly for `ModelUtil.exe`. `runLogged` streams the masked output to the caller
 * and to a parser at the same time. Deploy and sync commands carry no credentials, so `signIn` has
 * to come before them.
 */
import { mkdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { UdeProfile } from '@tarn-forge/environment'
import { CLIENT_SECRET_VARIABLE } from '@tarn-forge/process-runner'
import { findPac } from './find-pac'
import { buildPacAuthArgs, buildPacDeployArgs, buildPacSyncArgs, type PacDeployRequest } from './pac-args'
import { PAC_NOT_FOUND } from './pac-gate'
import { createPacOutputParser, firstErrorLine, type PacOutputEvent, parseCorrelationIds } from './pac-output'
import type { PacSignIns, SignInResult } from './pac-sign-ins'
import type { LinkOperation, PipelineStageResult } from './pipeline'
import { runTool } from './tool-runner'

export interface UdeToolStepOptions {
  onOutput(text: string): void
  onEvent(event: PacOutputEvent): void
  signIns: PacSignIns
}

interface ToolOptions {
  /** Masked in the tool's output. */
  secret?: string
  /**
   * Called with each correlation identifier as soon as it appears, while the tool is still
   * running, so a run that is cut off can keep it.
   */
  link?: LinkOperation
}

type ConvertResult = { ok: true; packagePath: string } | { ok: false; detail?: string }

const SECRET_MISSING = `service-principal auth requires ${CLIENT_SECRET_VARIABLE} in the environment — secrets are read at invocation time only and never stored in settings`

/** The calls of `pac` and `ModelUtil.exe`. Each kills its tool when the signal is aborted. */
export function makeUdeToolSteps({ onOutput, onEvent, signIns }: UdeToolStepOptions) {
  return {
    convert,
    signIn,
    checkSecret,
    deployPackage: (request: PacDeployRequest, signal: AbortSignal, link: LinkOperation) =>
      runPac(buildPacDeployArgs(request), signal, { link }),
    dbSync: (profile: UdeProfile, signal: AbortSignal, link: LinkOperation) =>
      runPac(buildPacSyncArgs(profile.dataverseUrl), signal, { link }),
  }

  /** Converts a deployable package to a unified one, in a new folder beside it. */
  async function convert(modelUtil: string, zipPath: string, signal: AbortSignal): Promise<ConvertResult> {
    const unified = await import('../unified-package/conversion')
    const folder = join(dirname(zipPath), 'unified')
    await mkdir(folder, { recursive: true })
    // For `run-1/a.zip` this is `run-1/unified/allinone.zip`. The conversion writes to the same
    // folder, so removing the run folder clears both.
    const allInOne = join(folder, 'allinone.zip')
    const rewritten = await unified.rewriteForUnifiedConversion(zipPath, allInOne, signal)
    if (!rewritten.ok) return rewritten

    // A successful exit is not enough: the step succeeds only if the converted package is then
    // found in the folder.
    const converted = await runLogged(modelUtil, unified.buildModelUtilArgs(allInOne, folder), signal)
    if (!converted.ok) return { ok: false, detail: converted.detail }
    return unified.findUnifiedPackageOutput(folder)
  }

  /** Returns why signing in is going to fail, or null, so that nothing is built in vain. */
  async function checkSecret(profile: UdeProfile, signal: AbortSignal): Promise<string | null> {
    // A missing secret matters only if there is no sign-in for the environment yet. With one, a
    // service principal passes without the variable.
    return needsSecret(profile) && !(await signIns.has(profile.dataverseUrl, signal)) ? SECRET_MISSING : null
  }

  /** Makes `pac` use the environment's own sign-in until it is released. Call it before any command for the environment. */
  function signIn(profile: UdeProfile, signal: AbortSignal, waitSignal?: AbortSignal): Promise<SignInResult> {
    return signIns.use({
      dataverseUrl: profile.dataverseUrl,
      signal,
      waitSignal,
      // Passed as a function, so no auth command runs unless `signIns` asks for one.
      create: () => createSignIn(profile, signal),
      onWait: (reason) => onOutput(`${reason}\n`),
    })
  }

  async function createSignIn(profile: UdeProfile, signal: AbortSignal): Promise<PipelineStageResult> {
    const secret = process.env[CLIENT_SECRET_VARIABLE] ?? ''
    // Checked again because `checkSecret` lets a profile through on the strength of a sign-in that
    // may be gone by now.
    if (needsSecret(profile)) return { ok: false, detail: SECRET_MISSING }
    const { ok, detail } = await runPac(buildPacAuthArgs(profile, secret), signal, { secret })
    // Leaves out the correlation identifiers, which belong to signing in and not to a deploy.
    return { ok, detail }
  }

  async function runPac(
    args: string[],
    signal: AbortSignal,
    options?: ToolOptions,
  ): Promise<PipelineStageResult> {
    // A missing `pac` comes back as a failed result, like any other failed command.
    const pac = findPac()
    return pac ? runLogged(pac, args, signal, options) : PAC_NOT_FOUND
  }

  async function runLogged(
    program: string,
    args: string[],
    signal: AbortSignal,
    { secret, link }: ToolOptions = {},
  ): Promise<PipelineStageResult> {
    const parse = createPacOutputParser((event) => {
      onEvent(event)
      if (event.kind === 'correlation') link?.(event.text)
    })
    const { ok, detail, out } = await runTool(program, args, {
      signal,
      secret,
      onOutput(text) {
        onOutput(text)
        parse(text)
      },
    })
    // Read from the whole output, also after a failure, so a failed operation can still be traced.
    const correlationIds = parseCorrelationIds(out)
    // The tool's own error line says more than the exit code. Only if there is none does the
    // detail read, for example, "exit code 1".
    return ok ? { ok, correlationIds } : { ok, detail: firstErrorLine(out) ?? detail, correlationIds }
  }
}

/**
 * False for every other method, such as `device-code`, whatever the environment holds.
 */
function needsSecret({ authProfile }: UdeProfile): boolean {
  return authProfile.method === 'service-principal' && !process.env[CLIENT_SECRET_VARIABLE]
}
