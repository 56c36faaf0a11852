// A package is staged in a clone of the platform's template, and zipped under a temporary name. One that the user
// creates is then validated by reading it. A deploy to a UDE has its own made by `host/unified-package/`, which
// converts it with `ModelUtil.exe`.
import { tmpdir } from 'node:os'
import { basename, isAbsolute, join } from 'node:path'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { listNames } from '@tarn-forge/common/truncate'
import { fieldsOf, isStringArray, optionalString } from '@tarn-forge/common/type-guards'
import { validateName } from '@tarn-forge/common/validate-name'
import { requireString } from '../bridge/arguments'
import type { BuildRecords } from '../build/build-records'
import type { MissingChanges } from '../build/missing-changes'
import { runSingleStep } from '../disk/file-operation'
import { removeAbandonedRunFolders } from '../disk/run-folder'
import type { FindToolchain } from '../environment/toolchain'
import type { HostContext } from '../host-context'
import { createLongRunningOperation, type LroHandle } from '../operations/long-running-operation'
import type { PackageRequest, PackageResult, PackageValidation } from './channels'
import { STAGING_PREFIX } from './package-layout'

interface Dependencies {
  findToolchain: FindToolchain
  records: BuildRecords
  missingChanges: Pick<MissingChanges, 'describeUnsaved'>
}

/**
 * Registers the handlers for choosing an output path and for creating a package. Both share one
 * operation object, whose `begin` decides whether another package may start, so only creation goes
 * through it.
 */
export function startPackageService(
  { shell, router, log, operations, useCompiledOutput, selfTest }: HostContext,
  { findToolchain, records, missingChanges }: Dependencies,
): void {
  // Not awaited, so the handlers are registered without waiting for the cleanup, and a failure of
  // it is reported instead of becoming an unhandled rejection.
  removeAbandonedRunFolders(STAGING_PREFIX).catch(reportUnexpected)

  router.handle('package:choose-output', (from, name) => {
    const defaultPath = requireString(name, 'a file name is required')
    // A self-test must not wait for a dialog. Only the last part of the name is kept:
    // "out/Fleet.zip" becomes "Fleet.zip" in the temporary folder.
    if (selfTest) return join(tmpdir(), basename(defaultPath))
    return shell.chooseSavePath(
      {
        title: 'Create Deployable Package',
        defaultPath,
        filters: [{ name: 'Deployable package (zip)', extensions: ['zip'] }],
      },
      from,
    )
  })

  const operation = createLongRunningOperation({
    channel: 'compile',
    kind: 'package',
    log,
    registry: operations,
  })

  router.handle('package:create', async (from, payload) => {
    // Parsed before `begin`, so a malformed request throws without leaving an operation that
    // nobody finishes.
    const request = parsePackageRequest(payload)
    const names = listNames(request.models)
    const begun = operation.begin(names, { label: `Package ${names}` })
    if (!begun.ok) throw new Error('a package is already being created — wait for it or cancel it first')
    const { handle } = begun
    try {
      // From `begin` on, the work stays inside the `try`, so that the handle is finished on
      // success and on failure.
      const result = await create(request, handle, (text) => router.push(from, 'package:progress', text))
      operation.finish(handle, 'succeeded', result.zipPath)
      return result
    } catch (error) {
      // An aborted step can throw an error with any message, so the handle decides whether this
      // was a cancellation, not the error.
      const reason = handle.cancelled ? 'cancelled' : messageOf(error)
      operation.finish(handle, handle.cancelled ? 'cancelled' : 'failed', reason)
      throw new Error(reason, { cause: error })
    }
  })

  async function create(
    request: PackageRequest,
    handle: LroHandle,
    onProgress: (message: string) => void,
  ): Promise<PackageResult & { validation: PackageValidation }> {
    const { signal } = handle
    const toolchain = findToolchain()
    // Describes the wait for the compiled output: the name says who is using it, the signal lets a
    // cancellation reach it, and `onWait` reports through the same progress callback as the build
    // of the package.
    const use = {
      folder: toolchain.folders.compiled,
      name: `the package of ${listNames(request.models)}`,
      signal,
      onWait: operation.onWait(handle, onProgress),
    }
    const result = await useCompiledOutput(use, async () => {
      // Asked while the compiled output is held and before the package is built, so the warning
      // describes what this package was made from.
      const unsaved = await missingChanges.describeUnsaved(request.models)
      const { createDeployablePackage } = await import('./package-builder')
      const path = request.outputPath
      const creation = runSingleStep(`Writing ${basename(path)}`, { kind: 'replace', path }, () =>
        createDeployablePackage(toolchain, request, { onProgress, records, signal }),
      )
      const created = await shell.finishBeforeQuit(`writing ${basename(path)}`, creation)
      // `unsaved` is a clause that completes "the package is …". The warning is added to a copy,
      // after the builder's own warnings.
      return unsaved ? { ...created, warnings: [...created.warnings, `the package is ${unsaved}`] } : created
    })
    // A cancelled wait arrives as a string, not as an exception. Throwing it leads to the
    // handler's `catch`, which finishes the operation.
    if (result === 'cancelled') throw new Error(result)
    const { validateDeployablePackage } = await import('./package-validator')
    // The validator needs only the finished zip, so the compiled output is already released for
    // others when it runs.
    return { ...result, validation: await validateDeployablePackage(result.zipPath) }
  }
}

/**
 * Turns the unchecked payload into a request. Only `models` and `outputPath` can be refused here;
 * an absent package name or version becomes "".
 */
function parsePackageRequest(payload: unknown): PackageRequest {
  const { models, outputPath, ...fields } = fieldsOf(payload)
  if (!isStringArray(models)) throw new Error('models must be a list of names')
  const invalid = models.find((model) => validateName(model))
  // Compared with undefined because the offending name can itself be "", which a truthiness check
  // would let through.
  if (invalid !== undefined) throw new Error(`model "${invalid}" is not a plain folder name`)
  // A relative path would be resolved against the working directory of the host process, which the
  // user doesn't see.
  if (typeof outputPath !== 'string' || !isAbsolute(outputPath))
    throw new Error('the output path must be absolute')
  return {
    packageName: optionalString(fields.packageName) ?? '',
    version: optionalString(fields.version) ?? '',
    models,
    outputPath,
    templateZipPath: optionalString(fields.templateZipPath),
    platformVersion: optionalString(fields.platformVersion),
    platformRelease: optionalString(fields.platformRelease),
    description: optionalString(fields.description),
    publisher: optionalString(fields.publisher),
    modelVersion: optionalString(fields.modelVersion),
  }
}
