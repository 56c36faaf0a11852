import { isWholePath, needsWholePath } from '@tarn-forge/common/typed-path'
import {
  createValidationFail,
  rejectUnknownKeys,
  requireFolder,
  requireNonEmptyString,
  requireRecord,
  type ValidationFail,
} from './validation'

/** A metadata root made of the user's custom folder and any number of reference folders. */
export interface MetadataConfig {
  name: string
  /** The folder that is indexed as the metadata root; empty in the implicit configuration only. */
  customMetadataFolder: string
  referenceMetadataFolders: string[]
  /** The platform version that the configuration expects. */
  appVersion?: string
  xrefServer?: string
  xrefDatabase?: string
}

const DEFAULT_METADATA_CONFIG_NAME = 'default'

const fail: ValidationFail = createValidationFail('metadata config')
const OPTIONAL_TEXTS = ['appVersion', 'xrefServer', 'xrefDatabase'] as const
const FIELDS = ['name', 'customMetadataFolder', 'referenceMetadataFolders', ...OPTIONAL_TEXTS]

/** Validates a configuration and returns its known fields. Throws an error that names the invalid field. */
export function validateMetadataConfig(value: unknown): MetadataConfig {
  const record = requireRecord(fail, 'config', value)
  rejectUnknownKeys(fail, 'config', record, FIELDS)
  const config: MetadataConfig = {
    name: requireNonEmptyString(fail, 'config', record, 'name'),
    customMetadataFolder: requireFolder(fail, 'config', record, 'customMetadataFolder'),
    referenceMetadataFolders:
      'referenceMetadataFolders' in record ? folderPaths(record.referenceMetadataFolders) : [],
  }
  for (const field of OPTIONAL_TEXTS) {
    if (field in record) config[field] = requireNonEmptyString(fail, 'config', record, field)
  }
  return config
}

/** A missing value gives the implicit configuration, which doesn't set a metadata root. */
export function resolveMetadataConfig(value?: unknown): MetadataConfig {
  if (value !== undefined) return validateMetadataConfig(value)
  return { name: DEFAULT_METADATA_CONFIG_NAME, customMetadataFolder: '', referenceMetadataFolders: [] }
}

function folderPaths(value: unknown): string[] {
  if (!Array.isArray(value))
    return fail('config', 'field "referenceMetadataFolders" must be an array of folder paths')
  return value.map((folder: unknown, index) => {
    if (typeof folder !== 'string' || !folder.trim())
      return fail('config', `referenceMetadataFolders[${index}] must be a non-empty folder path`)
    if (isWholePath(folder)) return folder
    return fail('config', `referenceMetadataFolders[${index}]: ${needsWholePath(folder)}`)
  })
}
