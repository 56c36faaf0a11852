/*
 * Turns a configuration record into one verdict per field. The shape is checked first, because the
 * probes rely on its fields. The probes then run side by side and report failures as verdicts
 * rather than by throwing, so one bad folder doesn't hide the results of the others.
 */
import { stat } from 'node:fs/promises'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { type MetadataConfig, validateMetadataConfig } from '@tarn-forge/environment'
import { listFolder } from '@tarn-forge/metadata-index/list-folder'
import { defaultUdeAssetsBaseDir } from '../ude-metadata/assets-folder'
import type { FieldReport, FieldValidation } from './channels'

type Verdict = Omit<FieldReport, 'field'>

const PASSED: Verdict = { ok: true, message: null }

/** Checks a configuration's shape, then that its folders exist and that its platform version has been downloaded. */
export async function validateMetadataConfigFields(record: unknown): Promise<FieldValidation> {
  let config: MetadataConfig
  try {
    config = validateMetadataConfig(record)
  } catch (error) {
    // Without a valid shape there are no fields to probe, so this is the whole report.
    return { valid: false, fields: [{ field: 'config', ok: false, message: messageOf(error) }] }
  }
  const report = async (field: string, verdict: Promise<Verdict>) => ({ field, ...(await verdict) })
  // The results keep the order of this list, however long each probe takes: custom folder,
  // reference folders by index, then the version if one is given.
  const fields = await Promise.all([
    report('customMetadataFolder', probeFolder(config.customMetadataFolder)),
    ...config.referenceMetadataFolders.map((folder, index) =>
      report(`referenceMetadataFolders[${index}]`, probeFolder(folder)),
    ),
    ...(config.appVersion ? [report('appVersion', probeVersion(config.appVersion))] : []),
  ])
  // A remark doesn't count against the configuration, since `ok` alone decides.
  return { valid: fields.every(({ ok }) => ok), fields }
}

async function probeFolder(path: string): Promise<Verdict> {
  try {
    // `stat` follows links, so a link to a directory passes.
    if ((await stat(path)).isDirectory()) return PASSED
    return { ok: false, message: `${path} exists but is not a directory` }
  } catch {
    return { ok: false, message: `${path} does not exist or is not readable` }
  }
}

async function probeVersion(version: string): Promise<Verdict> {
  const versions = await listAssetVersions()
  // Null and an empty list differ: null passes with a remark, while an empty list fails with
  // "available: none".
  if (!versions) {
    const reason = 'no local metadata assets found (checkable only after a UDE metadata download)'
    return { ok: true, message: `appVersion ${version} could not be checked — ${reason}` }
  }
  if (versions.includes(version)) return PASSED
  const available = versions.join(', ') || 'none'
  return {
    ok: false,
    message: `appVersion ${version} is not present in the local metadata assets (available: ${available})`,
  }
}

/** Returns null when the assets folder can't be listed. */
async function listAssetVersions(): Promise<string[] | null> {
  const entries = await listFolder(defaultUdeAssetsBaseDir()).catch(() => null)
  if (!entries) return null
  // With folders "10.0.40" and "_downloads" the result is ["10.0.40"]; plain files are left out
  // too.
  return entries.filter((entry) => entry.isDirectory() && !entry.name.startsWith('_')).map(({ name }) => name)
}
