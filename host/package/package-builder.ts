import { existsSync } from 'node:fs'
import { copyFile, mkdir, readdir, readFile, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { removeLeftoverSync, removePath } from '@tarn-forge/common/remove-path'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { PackageFolders, ToolchainInfo } from '@tarn-forge/compile-bridge/types'
import {
  type ModelDescriptor,
  parseModelDescriptor,
  requireDescriptor,
} from '@tarn-forge/xml-metadata/model-descriptor'
import type { BuildRecords } from '../build/build-records'
import { watchOutput } from '../build/watch-output'
import { isRealPathInside } from '../disk/inside'
import { createRunFolder } from '../disk/run-folder'
import { decodeText } from '../disk/text-file'
import { type NewZipEntry, writeZip, zipEntryFromFile } from '../zip/write-zip'
import type { PackageRequest, PackageResult } from './channels'
import { copyPayload, walkTree } from './folder-tree'
import { readInstalledPlatform } from './installed-platform'
import { renderManifest } from './manifest'
import { MANIFEST_FILE, OPTIONAL_PAYLOAD_FOLDERS, STAGING_PREFIX } from './package-layout'
import {
  cloneTemplate,
  overwriteClonedFile,
  resolveTemplate,
  templatePlatformDefaults,
} from './package-template'

/** Where the compiled packages and the template are. */
export type PackageSource = Pick<ToolchainInfo, 'folders' | 'packageTemplatePath'>

export interface PackageOptions {
  records: Pick<BuildRecords, 'findOutdated' | 'hasBuilt'>
  /** When the build began that the package belongs to, as a `Date.now()` value. */
  builtSince?: number
  onProgress?(message: string): void
  signal?: AbortSignal
}

/**
 * Writes the models' compiled output into a clone of the platform's package template. Call it inside
 * `useCompiledOutput`. A refusal is thrown.
 */
export async function createDeployablePackage(
  toolchain: PackageSource,
  request: PackageRequest,
  options: PackageOptions,
): Promise<PackageResult> {
  const { models, outputPath } = request
  if (models.length === 0) throw new Error('nothing to package: no models selected')
  const { folders, packageTemplatePath } = toolchain
  const template = resolveTemplate(request.templateZipPath, packageTemplatePath)
  for (const model of models) await requireOwnFiles(join(folders.compiled, model))
  options.onProgress?.(`cloning template structure from ${template}`)

  const warnings: string[] = []
  const entries = await withStagingFolder(warnings, async (staging) => {
    const serviceFolder = await cloneTemplate(template, staging, warnings)
    const descriptors: (ModelDescriptor | null)[] = []
    const requireUnchanged = await watchOutput(options.records, folders, models, options.signal)
    for (const model of models) {
      const target = join(serviceFolder, 'Packages', model)
      const files = await stagePayload(folders, model, target, options)
      descriptors.push(await stageDescriptor(folders.sources, model, target, warnings))
      options.onProgress?.(`model ${model}: ${files} payload files + descriptor`)
    }
    await requireUnchanged()
    await stageManifest(staging, request, descriptors, template, options.signal)
    options.onProgress?.(`authored ${MANIFEST_FILE} (fresh GUID, Type=ApplicationPackage)`)

    await createFolderOf(outputPath)
    const count = await writeZip(outputPath, zipEntriesOf(staging), options.signal)
    options.onProgress?.(`wrote ${outputPath}`)
    return count
  })
  const { size } = await stat(outputPath)
  return { zipPath: outputPath, sizeBytes: size, entries, models: [...models], warnings }
}

async function withStagingFolder<T>(warnings: string[], work: (staging: string) => Promise<T>): Promise<T> {
  const staging = await createRunFolder(STAGING_PREFIX)
  // Throwing would keep the other exit handlers from running.
  const removeAtExit = () => removeLeftoverSync(staging, reportUnexpected)
  process.once('exit', removeAtExit)
  try {
    return await work(staging)
  } finally {
    await removePath(staging).catch((error) => {
      warnings.push(`temporary folder ${staging} could not be removed: ${messageOf(error)}`)
    })
    process.off('exit', removeAtExit)
  }
}

/**
 * The package's folder can come from others, with links to private files of the user. Only the folders with compiled
 * output may be elsewhere themselves, typically in a repository.
 */
async function requireOwnFiles(packageFolder: string) {
  const folders = ['bin', ...OPTIONAL_PAYLOAD_FOLDERS].map((name) => join(packageFolder, name))
  for (const folder of folders.filter(existsSync)) {
    for await (const _file of walkTree(folder, '', checkLink));
  }

  async function checkLink(link: string) {
    for (const folder of [packageFolder, ...folders]) if (await isRealPathInside(folder, link)) return
    throw new Error(
      `the link ${link} leads out of the package — delete it, or replace it with a copy if the package needs those files`,
    )
  }
}

/** Returns the number of files copied. */
async function stagePayload(folders: PackageFolders, model: string, target: string, options: PackageOptions) {
  // All reasons at once, so that one more build is enough.
  const reasons: string[] = []
  const { builtSince } = options
  for (const part of ['code', 'labels', 'reports'] as const) {
    const outdated = await options.records.findOutdated({ folders, module: model, part, builtSince })
    if (outdated) reasons.push(outdated)
  }
  if (reasons.length > 0) throw new Error(reasons.join('\n'))
  const binFolder = join(folders.compiled, model, 'bin')
  const files = await copyPayload(binFolder, join(target, 'bin'), options.signal)
  if (files === 0)
    throw new Error(`model ${model}: nothing shippable in ${binFolder} after excluding transient artifacts`)
  return files + (await stageLabelsAndReports(dirname(binFolder), target, options.signal))
}

/** Only packages whose labels or reports have been built have these folders. Returns the number of files copied. */
async function stageLabelsAndReports(packageFolder: string, target: string, signal?: AbortSignal) {
  let files = 0
  for (const name of OPTIONAL_PAYLOAD_FOLDERS) {
    const folder = join(packageFolder, name)
    if (existsSync(folder)) files += await copyPayload(folder, join(target, name), signal)
  }
  return files
}

/**
 * A package has one descriptor, named after it. If none of its models has that name, the first one's is used. Returns
 * its content, or null if it is too long to be read.
 */
async function stageDescriptor(root: string, model: string, target: string, warnings: string[]) {
  const fileName = `${model}.xml`
  const folder = join(root, model, 'Descriptor')
  const found = existsSync(folder) ? (await readdir(folder)).sort() : []
  const source = existsSync(join(folder, fileName)) ? fileName : found.find((name) => /\.xml$/i.test(name))
  if (!source) {
    throw new Error(
      `model ${model}: descriptor not found at ${join(folder, fileName)} — exactly one <Model>.xml descriptor is required`,
    )
  }
  for (const name of found) {
    if (name !== source)
      warnings.push(`model ${model}: excluded extra descriptor "${name}" (exactly-one rule)`)
  }
  await mkdir(join(target, 'Descriptor'), { recursive: true })
  const staged = join(target, 'Descriptor', fileName)
  await copyFile(join(folder, source), staged)
  const bytes = await readFile(staged)
  try {
    const text = decodeText(bytes, staged)
    requireDescriptor(text)
    return parseModelDescriptor(text, staged)
  } catch (error) {
    throw new Error(
      `model ${model}: its descriptor ${join(folder, source)} is damaged — ${messageOf(error)}; repair it first`,
      { cause: error },
    )
  }
}

async function stageManifest(
  staging: string,
  request: PackageRequest,
  descriptors: (ModelDescriptor | null)[],
  template: string,
  signal?: AbortSignal,
) {
  const defaults = await templatePlatformDefaults(staging)
  let version = request.platformVersion ?? defaults.version
  let release = request.platformRelease ?? defaults.release
  if (!version || !release) {
    const installed = await readInstalledPlatform(signal)
    signal?.throwIfAborted()
    version ||= installed.version
    release ||= installed.release
  }
  if (!version || !release) {
    throw new Error(
      `platform version/release unknown — set XPP_PACKAGE_TEMPLATE to a copy of ${template} whose ${MANIFEST_FILE} has <PlatformVersion> and <PlatformReleaseDisplayName>. On a D365 VM, the PowerShell module d365fo.tools returns them (Get-D365ProductInformation).`,
    )
  }
  const manifest = renderManifest(request, descriptors, { version, release })
  await overwriteClonedFile(join(staging, MANIFEST_FILE), manifest)
}

async function createFolderOf(path: string) {
  // On Windows, a recursive mkdir fails for the root of a drive.
  if (!existsSync(dirname(path))) await mkdir(dirname(path), { recursive: true })
}

async function* zipEntriesOf(folder: string): AsyncGenerator<NewZipEntry> {
  for await (const { name, isEmptyFolder } of walkTree(folder)) {
    yield isEmptyFolder ? { kind: 'folder', name } : zipEntryFromFile(join(folder, name), name)
  }
}
