import { readZip } from '../zip/read-zip'
import type { PackageValidation } from './channels'
import { manifestField } from './manifest'
import {
  isServiceFolder,
  LICENSE_SCRIPT_NAMES,
  MANIFEST_FILE,
  namesLicenseScript,
  SERVICE_MODEL_FILE,
  TRANSIENT_FILE,
  VS_GLOBAL_UPDATE_SCRIPT,
} from './package-layout'

const PACKAGE_TYPES = [
  'Unknown',
  'PlatformOnlyPackage',
  'ApplicationOnlyPackage',
  'PlatAppBinaryHotfixPackage',
  'BinaryHotfixPackage',
  'ApplicationPackage',
  'RetailCombinedPackage',
  'RetailCloudPOSPackage',
  'RetailPaymentCollector',
  'RetailSelfServicePackage',
  'RetailServerPackage',
  'PlatformUpdateMergedPackage',
  'MergedPackage',
  'PlatformUpdatePackage',
  'CertificateRotationPackage',
  'DataUpgradePackage',
  'ConfigModeSingleUserPackage',
  'ISVLicensePackage',
  'RotateConfigDataPackage',
  'RotateAuthDataPackage',
  'RetailEnvironmentRetargetPackage',
  'RetailHQPackage',
  'RetailStoreFront',
  'MRMaintenancePackage',
  'EnableMaintenanceModePackage',
  'DisableMaintenanceModePackage',
  'DataMovementPackage',
]
const AUTOMATION_PACKAGE_TYPES = [
  'ApplicationPackage',
  'PlatformOnlyPackage',
  'PlatAppBinaryHotfixPackage',
  'RetailCombinedPackage',
  'PlatformUpdatePackage',
  'MergedPackage',
  'PlatformUpdateMergedPackage',
]
const REQUIRED_ROOT_FILES = [
  MANIFEST_FILE,
  'DefaultTopologyData.xml',
  SERVICE_MODEL_FILE,
  'DevInstallServiceModelData.xml',
  'AXUpdateInstaller.exe',
]
const GUID = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i

/** Lists what would make LCS reject the package. Throws if the archive or one of its entries is damaged. */
export async function validateDeployablePackage(zipPath: string): Promise<PackageValidation> {
  const { names, texts } = await readPackage(zipPath)
  const files = names.filter((name) => !name.endsWith('/'))
  const problems: string[] = []
  const warnings: string[] = []

  if (names.length === 0) problems.push('zip is empty')
  for (const name of REQUIRED_ROOT_FILES)
    if (!files.includes(name)) problems.push(`missing required root file ${name}`)
  const manifest = texts.get(MANIFEST_FILE)
  if (manifest !== undefined) checkManifest(manifest, problems, warnings)
  checkModels(names, problems)
  for (const name of files) checkLeftover(name, problems)
  if (namesLicenseScript(texts.get(SERVICE_MODEL_FILE) ?? ''))
    problems.push(`${SERVICE_MODEL_FILE} still wires the license-import flow`)
  if (!files.some((name) => name.endsWith(`/Scripts/${VS_GLOBAL_UPDATE_SCRIPT}`)))
    warnings.push(`${VS_GLOBAL_UPDATE_SCRIPT} not found under AosService/Scripts`)
  return { valid: problems.length === 0, problems, warnings, entries: names.length }
}

/** Reads every entry, which verifies its checksum, but keeps only the two texts that are checked. */
async function readPackage(zipPath: string) {
  const names: string[] = []
  const texts = new Map<string, string>()
  for await (const entry of readZip(zipPath)) {
    names.push(entry.name)
    const isKept = entry.name === MANIFEST_FILE || entry.name === SERVICE_MODEL_FILE
    const chunks: Buffer[] = []
    for await (const chunk of entry.chunks()) if (isKept) chunks.push(chunk)
    if (isKept) texts.set(entry.name, Buffer.concat(chunks).toString())
  }
  return { names, texts }
}

function checkManifest(manifest: string, problems: string[], warnings: string[]) {
  const name = manifestField(manifest, 'Name')
  if (!GUID.test(name)) problems.push(`manifest Name "${name}" is not a GUID`)

  const type = manifestField(manifest, 'Type')
  if (!PACKAGE_TYPES.includes(type))
    problems.push(`manifest Type "${type}" is not a PackageType enum member (deserializes to Unknown)`)
  else if (!AUTOMATION_PACKAGE_TYPES.includes(type))
    warnings.push(`manifest Type "${type}" is not accepted by LCS automated flows`)

  const time = manifestField(manifest, 'InstallationDateTime')
  if (time === '' || time.startsWith('0001-01-01'))
    problems.push('manifest InstallationDateTime is missing or the 0001-01-01 placeholder')
}

function checkModels(names: string[], problems: string[]) {
  const models = new Map<string, { descriptors: string[]; hasPayload: boolean }>()
  for (const name of names) {
    const [, service = '', model, path = ''] = /^([^/]+)\/Packages\/([^/]+)\/(.*)$/.exec(name) ?? []
    // The platform's template has an empty folder "files" here, which is not a model.
    if (!model || !isServiceFolder(service) || (model === 'files' && path === '')) continue
    const found = models.get(model) ?? { descriptors: [], hasPayload: false }
    models.set(model, found)
    if (/^Descriptor\/[^/]+$/.test(path)) found.descriptors.push(name)
    if (path.startsWith('bin/') && !path.endsWith('/')) found.hasPayload = true
  }

  if (models.size === 0) problems.push('no payload under AosService/Packages/<Model>/')
  for (const [model, { descriptors, hasPayload }] of models) {
    const report = (problem: string) => problems.push(`model ${model}: ${problem}`)
    const [descriptor] = descriptors
    if (!descriptor) report(`no descriptor under AosService/Packages/${model}/Descriptor/`)
    else if (descriptors.length > 1)
      report(`${descriptors.length} descriptors (exactly one allowed): ${descriptors.join(', ')}`)
    else if (!descriptor.endsWith(`/Descriptor/${model}.xml`))
      report(`descriptor must be named ${model}.xml, found ${descriptor}`)
    if (!hasPayload) report(`no payload files under AosService/Packages/${model}/bin/`)
  }
}

function checkLeftover(name: string, problems: string[]) {
  if (TRANSIENT_FILE.test(name)) problems.push(`transient artifact in package: ${name}`)
  if (name.includes('/Scripts/License/')) problems.push(`license folder in package: ${name}`)
  if (LICENSE_SCRIPT_NAMES.some((script) => name.endsWith(`/Scripts/${script}`)))
    problems.push(`license-import script in package: ${name}`)
}
