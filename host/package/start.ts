import { tmpdir } from 'node:os'
import { basename, isAbsolute, join } from 'node:path'
import { includesName } from '@tarn-forge/common/model-rules'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { fieldsOf, isStringArray, optionalString } from '@tarn-forge/common/type-guards'
import { validateName } from '@tarn-forge/common/validate-name'
import { requireString } from '../bridge/arguments'
import type { BuildRecords } from '../build/build-records'
import type { MissingChanges } from '../build/missing-changes'
import { runSingleStep } from '../disk/file-operation'
import { removeAbandonedRunFolders } from '../disk/run-folder'
import type { FindToolchain } from '../environment/toolchain'
import type { HostContext } from '../host-context'
import type { PackageRequest } from './channels'
import { STAGING_PREFIX } from './package-layout'

interface Dependencies {
  findToolchain: FindToolchain
  records: BuildRecords
  build: {
    missingChanges: Pick<MissingChanges, 'describeUnsaved'>
    onStateChanged(listener: () => void): () => void
    packagesBeingBuilt(outputFolder: string): string[]
  }
}

export function startPackageService(
  { shell, router, selfTest }: HostContext,
  { findToolchain, records, build }: Dependencies,
): void {
  removeAbandonedRunFolders(STAGING_PREFIX).catch(reportUnexpected)

  router.handle('package:choose-output', (from, name) => {
    const defaultPath = requireString(name, 'a file name is required')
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

  router.handle('package:create', async (from, payload) => {
    const request = parsePackageRequest(payload)
    const toolchain = findToolchain()
    // Collected over the whole run, because a short build can start and end while a payload is being copied.
    const { compiled } = toolchain.folders
    const built = build.packagesBeingBuilt(compiled)
    const unsubscribe = build.onStateChanged(() => built.push(...build.packagesBeingBuilt(compiled)))
    const unsaved = await build.missingChanges.describeUnsaved(request.models)
    try {
      const { createDeployablePackage } = await import('./package-builder')
      const { validateDeployablePackage } = await import('./package-validator')
      const path = request.outputPath
      const creation = runSingleStep(`Writing ${basename(path)}`, { kind: 'replace', path }, () =>
        createDeployablePackage(toolchain, request, {
          onProgress: (message) => router.push(from, 'package:progress', message),
          records,
          overlapsBuild: (model) => includesName(built, model),
        }),
      )
      const result = await shell.finishBeforeQuit(`writing ${basename(path)}`, creation)
      const warnings = unsaved ? [...result.warnings, `the package is ${unsaved}`] : result.warnings
      return { ...result, warnings, validation: await validateDeployablePackage(result.zipPath) }
    } finally {
      unsubscribe()
    }
  })
}

function parsePackageRequest(payload: unknown): PackageRequest {
  const { models, outputPath, ...fields } = fieldsOf(payload)
  if (!isStringArray(models)) throw new Error('models must be a list of names')
  const invalid = models.find((model) => validateName(model))
  if (invalid !== undefined) throw new Error(`model "${invalid}" is not a plain folder name`)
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
