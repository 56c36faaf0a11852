import { existsSync } from 'node:fs'
import { readFile, stat, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { removePath } from '@tarn-forge/common/remove-path'
import { isNonEmptyString } from '@tarn-forge/common/type-guards'
import { pathFromEnvValue } from '@tarn-forge/common/typed-path'
import { listFolder } from '@tarn-forge/metadata-index/list-folder'
import { extractZip } from '../zip/extract-zip'
import { copyTree } from './folder-tree'
import { manifestField, type Platform } from './manifest'
import {
  isServiceFolder,
  LICENSE_SCRIPT_NAMES,
  MANIFEST_FILE,
  namesLicenseScript,
  SERVICE_MODEL_FILE,
  VS_GLOBAL_UPDATE_SCRIPT,
} from './package-layout'

const DEFAULT_TEMPLATE_PATH =
  'C:\\AosService\\PackagesLocalDirectory\\Bin\\CustomDeployablePackage\\ImportISVLicense.zip'

/** Tries the request's template, then XPP_PACKAGE_TEMPLATE, then the one that comes with the platform's tools. */
export function resolveTemplate(requested: string | undefined, ofToolchain: string | null): string {
  const fromEnvironment = pathFromEnvValue(process.env.XPP_PACKAGE_TEMPLATE)
  const candidates = [requested, fromEnvironment, ofToolchain, DEFAULT_TEMPLATE_PATH].filter(isNonEmptyString)
  const template = candidates.find((path) => existsSync(path))
  if (template) return template
  throw new Error(
    `deployable package template not found — looked at: ${candidates.join(' ; ')}. On a D365 VM the template ships at ${DEFAULT_TEMPLATE_PATH}; off-VM, set XPP_PACKAGE_TEMPLATE to a template zip or extracted template folder.`,
  )
}

/** Copies the template into `staging` without its licence import, and returns the path of its AosService folder. */
export async function cloneTemplate(template: string, staging: string, warnings: string[]): Promise<string> {
  const copy = (await stat(template)).isDirectory() ? copyTree : extractZip
  await copy(template, staging).catch((cause) => {
    throw new Error(`cannot clone the template at ${template}: ${messageOf(cause)}`, { cause })
  })
  const children = await listFolder(staging)
  const service = children.find((child) => child.isDirectory() && isServiceFolder(child.name))
  if (!service)
    throw new Error(
      `template at ${template} has no AosService folder — not a CustomDeployablePackage template`,
    )

  for (const name of [...LICENSE_SCRIPT_NAMES, 'License'])
    await removePath(join(staging, service.name, 'Scripts', name))

  const serviceModelFile = join(staging, SERVICE_MODEL_FILE)
  if (existsSync(serviceModelFile)) {
    const text = await readFile(serviceModelFile, 'utf8')
    await overwriteClonedFile(serviceModelFile, rewireServiceModelData(text, warnings))
  } else {
    warnings.push(`template has no ${SERVICE_MODEL_FILE} — apply-time service-model wiring not rewritten`)
  }
  return join(staging, service.name)
}

/** The copy of a read-only template file is read-only too, so it is removed first. */
export async function overwriteClonedFile(path: string, text: string): Promise<void> {
  await removePath(path)
  await writeFile(path, text)
}

/** A value that the template's manifest doesn't have is "". */
export async function templatePlatformDefaults(staging: string): Promise<Platform> {
  // The platform's own template may have no manifest at all.
  const manifest = await readFile(join(staging, MANIFEST_FILE), 'utf8').catch(() => '')
  const field = (name: string) => manifestField(manifest, name)
  return {
    version: field('PlatformVersion') || field('Version'),
    release: field('PlatformReleaseDisplayName') || field('MetadataModuleRelease'),
  }
}

/** Returns the service-model data without the licence scripts, and wired to the global update script. */
export function rewireServiceModelData(original: string, warnings: string[]): string {
  const text = original.replace(
    /<GlobalUpdateConfigScript>(?:(?!<GlobalUpdateConfigScript>).)*?<\/GlobalUpdateConfigScript>/gs,
    (element) => (namesLicenseScript(element) ? '' : element),
  )
  const rewired = withGlobalUpdateScript(text)
  if (rewired === null) warnings.push(`could not locate an insertion point for ${VS_GLOBAL_UPDATE_SCRIPT}`)
  const result = rewired ?? text
  if (text === original && namesLicenseScript(result))
    warnings.push(`${SERVICE_MODEL_FILE} still references license scripts after rewrite`)
  return result
}

function withGlobalUpdateScript(text: string): string | null {
  const fileName = `<FileName>${VS_GLOBAL_UPDATE_SCRIPT}</FileName>`
  const script = /(<GlobalUpdateScript>)((?:(?!<GlobalUpdateScript>).)*?)(?=<\/GlobalUpdateScript>)/s
  if (script.test(text)) {
    // Only this element may change: the later ones belong to other service models.
    const oldName = /<FileName>[^<]*<\/FileName>|<FileName\s*\/>/
    return text.replace(
      script,
      (_match, startTag: string, content: string) =>
        startTag + (oldName.test(content) ? content.replace(oldName, fileName) : fileName + content),
    )
  }
  const rootStartTag = /<\?xml[^<>]*\?>\s*<[^!?/][^<>]*>/
  if (!rootStartTag.test(text)) return null
  return text.replace(
    rootStartTag,
    `$&<GlobalUpdateScript>${fileName}<Automated>true</Automated></GlobalUpdateScript>`,
  )
}
