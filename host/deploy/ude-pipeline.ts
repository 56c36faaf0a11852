/*
 * Runs a cloud deploy as five stages on the shared executor: build, package, convert, auth and
 * deploy. The stages hand their results on through variables of one `run` call: packaging sets the
 * zip path, conversion reads it and sets the package path, and the deploy submits that. Their
 * order is therefore fixed. Whatever the outcome, the terminal step releases the sign-in, records
 * the run and removes its folder.
 */
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { UdeProfile } from '@tarn-forge/environment'
import type { BuildRecords } from '../build/build-records'
import { hashFileSha256 } from '../deploy-ledger/hash-file'
import { createRunFolder, removeRunFolder } from '../disk/run-folder'
import { type FindToolchain, UDE_TOOLS_ADVICE } from '../environment/toolchain'
import type { DbSyncMode } from './channels'
import type { DeployContext } from './deploy-context'
import { detectPac } from './pac-gate'
import { createPipelineExecutor, type PipelineRunInfo } from './pipeline'
import { makeUdeToolSteps, type UdeToolStepOptions } from './ude-tool-steps'

const MODEL_UTIL_MISSING = `ModelUtil.exe not found under the metadata root's bin folder — the UDE metadata must include the platform toolchain (bin\\ModelUtil.exe); ${UDE_TOOLS_ADVICE}.`

/** Deploys to a cloud environment: builds, packages, converts the package, signs in and submits it through `pac`. */
export function createUdeDeployPipeline(
  deps: DeployContext & UdeToolStepOptions & { findToolchain: FindToolchain; records: BuildRecords },
) {
  const tools = makeUdeToolSteps(deps)
  const executor = createPipelineExecutor('ude deploy', deps)

  // Configuration, project and toolchain are read once at the start, so a switch during the run
  // changes neither what is deployed nor what the history says about it.
  function run(module: string, profile: UdeProfile, dbSync?: DbSyncMode) {
    const { dataverseUrl } = profile
    const configId = deps.configId()
    const project = deps.activeProject()
    const toolchain = deps.findToolchain()
    const modelUtil = toolchain.modelUtilPath ?? ''
    // Taken before the build stage, so that a build made by this run can't count as older than the
    // run.
    const builtSince = Date.now()
    let runFolder = ''
    let zipPath = ''
    let packagePath = ''
    let packageHash: Promise<string | null> | null = null
    // Does nothing until signing in succeeds, so `onTerminal` can call it after a failure in an
    // earlier stage too.
    let releaseSignIn = () => {}
    const record = (info: PipelineRunInfo, hash?: string | null) =>
      deps.recordRun({
        ...info,
        pipelineType: 'ude',
        envName: profile.name,
        envUrl: dataverseUrl,
        configId,
        project,
        model: module,
        dbSyncMode: dbSync ?? null,
        modules: [module],
        packageHash: hash,
      })

    async function createPackage(signal: AbortSignal) {
      const { packageModule } = await import('../unified-package/package-step')
      // Assigned before packaging begins, so the folder is also removed when packaging fails or
      // throws.
      runFolder = await createRunFolder('run-', join(tmpdir(), 'tarn-forge-ude'))
      const result = await packageModule(module, toolchain, runFolder, {
        records: deps.records,
        builtSince,
        signal,
      })
      if (result.ok) {
        zipPath = result.zipPath
        // Hashed during the later stages, so that a detached run is recorded without delay.
        packageHash = hashFileSha256(zipPath)
      }
      return result
    }

    async function convert(signal: AbortSignal) {
      const result = await tools.convert(modelUtil, zipPath, signal)
      if (result.ok) packagePath = result.packagePath
      return result
    }

    async function signIn(signal: AbortSignal, waitSignal: AbortSignal) {
      const result = await tools.signIn(profile, signal, waitSignal)
      if (result.ok) releaseSignIn = result.release
      return result
    }

    return executor.run({
      module,
      target: profile.name,
      // The first reason found wins: without the tools, the sign-ins are not even asked.
      preflight: async (signal) =>
        (await checkTools(modelUtil, signal)) ?? (await tools.checkSecret(profile, signal)),
      stages: [
        { name: 'build', run: (signal, _link, waitSignal) => deps.build(module, signal, waitSignal) },
        { name: 'package', compiledOutput: toolchain.folders.compiled, run: createPackage },
        { name: 'convert', run: convert },
        { name: 'auth', run: (signal, _link, waitSignal) => signIn(signal, waitSignal) },
        {
          name: 'deploy',
          kind: 'remote-async',
          // Reads `packagePath` when the stage runs. It is not yet set while this list is being
          // built.
          run: (signal, link) =>
            tools.deployPackage({ packagePath, dataverseUrl, module, dbSync }, signal, link),
        },
      ],
      onProgress: record,
      // The order matters. The sign-in is released first, so nobody waits for it while the hash is
      // finished. The hash is awaited before the folder goes, because it reads the zip inside. If
      // packaging never succeeded, the hash is null.
      async onTerminal(info) {
        releaseSignIn()
        record(info, await packageHash)
        if (runFolder) await removeRunFolder(runFolder)
      },
    })
  }

  // `run` comes after the spread, so it replaces the executor's own `run`, while the other members
  // stay as they are.
  return { ...executor, run }
}

/**
 * Returns the reason for refusing, or null. The path is checked first because it needs no process.
 */
async function checkTools(modelUtil: string, signal: AbortSignal): Promise<string | null> {
  if (!modelUtil) return MODEL_UTIL_MISSING
  const pac = await detectPac(signal)
  return pac.ok ? null : `pac tool gate failed (${pac.reason}): ${pac.detail}`
}
