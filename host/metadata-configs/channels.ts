import type { ErrorResult } from '@tarn-forge/common/ipc-result'
import type { MetadataConfig } from '@tarn-forge/environment'
import type { ActivationResult, StoredEntryError } from '../environment/channels'

interface MetadataConfigListing {
  configs: MetadataConfig[]
  active: string
  errors: StoredEntryError[]
}

export interface FieldReport {
  /** The field's name, with an index for a reference folder; "config" when the record has the wrong shape. */
  field: string
  ok: boolean
  /** A field that passes may carry a remark too. */
  message: string | null
}

export interface FieldValidation {
  valid: boolean
  fields: FieldReport[]
}

/** `tarnForge` has no members for these channels: users write configurations in the settings file. */
export interface MetadataConfigRequests {
  'metaconfig:list': () => MetadataConfigListing
  'metaconfig:active': () => MetadataConfig
  'metaconfig:upsert': (config: MetadataConfig) => ErrorResult
  'metaconfig:set-active': (name: string) => ActivationResult
  'metaconfig:validate': (config: MetadataConfig) => ErrorResult<FieldValidation>
}
