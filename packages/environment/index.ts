import { isRecord } from '@tarn-forge/common/type-guards'
import {
  createValidationFail,
  rejectUnknownKeys,
  requireHttpsUrl,
  requireNonEmptyString,
  requireRecord,
  type ValidationFail,
} from './validation'

export * from './metadata-config'
export * from './validation'

/** The environment a developer works against. It holds no secrets: they come from environment variables. */
export type EnvironmentProfile = LocalOneBoxProfile | UdeProfile

/** A development machine that runs the whole platform. */
export interface LocalOneBoxProfile {
  kind: 'local-onebox'
  name: string
  /** Empty in the implicit profile only. */
  metadataRoot: string
  /** The base address of the machine's AOS. */
  aossUrl?: string
}

/** An environment in the cloud, with its metadata on this machine. */
export interface UdeProfile {
  kind: 'ude'
  name: string
  metadataRoot: string
  dataverseUrl: string
  fnoUrl: string
  authProfile: UdeAuthProfile
}

export type UdeAuthProfile =
  { method: 'device-code' } | { method: 'service-principal'; clientId: string; tenantId: string }

export const DEFAULT_LOCAL_PROFILE_NAME = 'local'

const fail: ValidationFail = createValidationFail('environment profile')

/** Validates a profile and returns its known fields unchanged. Throws an error that names the invalid field. */
export function validateEnvironmentProfile(value: unknown): EnvironmentProfile {
  const record = requireRecord(fail, 'profile', value)
  const text = (field: string) => requireNonEmptyString(fail, 'profile', record, field)
  const url = (field: string) => requireHttpsUrl(fail, 'profile', record, field)

  const { kind } = record
  if (kind === 'local-onebox') {
    rejectUnknownKeys(fail, 'profile', record, ['kind', 'name', 'metadataRoot', 'aossUrl'])
    const profile = { kind, name: text('name'), metadataRoot: text('metadataRoot') } as const
    return 'aossUrl' in record ? { ...profile, aossUrl: url('aossUrl') } : profile
  }
  if (kind === 'ude') {
    const fields = ['kind', 'name', 'metadataRoot', 'dataverseUrl', 'fnoUrl', 'authProfile']
    rejectUnknownKeys(fail, 'profile', record, fields)
    return {
      kind,
      name: text('name'),
      metadataRoot: text('metadataRoot'),
      dataverseUrl: url('dataverseUrl'),
      fnoUrl: url('fnoUrl'),
      authProfile: validateAuthProfile(record.authProfile),
    }
  }
  return fail('profile', `unknown or missing kind${quoted(kind)} (expected "local-onebox" or "ude")`)
}

/** A missing value gives the implicit profile: the local machine, without a metadata root. */
export function resolveEnvironmentProfile(value?: unknown): EnvironmentProfile {
  if (value !== undefined) return validateEnvironmentProfile(value)
  return { kind: 'local-onebox', name: DEFAULT_LOCAL_PROFILE_NAME, metadataRoot: '' }
}

function validateAuthProfile(value: unknown): UdeAuthProfile {
  const path = 'profile.authProfile'
  if (!isRecord(value)) return fail(path, '"authProfile" must be an object')
  const { method } = value
  if (method === 'device-code') {
    rejectUnknownKeys(fail, path, value, ['method'])
    return { method }
  }
  if (method === 'service-principal') {
    rejectUnknownKeys(fail, path, value, ['method', 'clientId', 'tenantId'])
    return {
      method,
      clientId: requireNonEmptyString(fail, path, value, 'clientId'),
      tenantId: requireNonEmptyString(fail, path, value, 'tenantId'),
    }
  }
  return fail(
    path,
    `unknown authProfile.method${quoted(method)} (expected "device-code" or "service-principal")`,
  )
}

/** The value as JSON with a leading space, or '' if it is missing. */
function quoted(value: unknown): string {
  return value === undefined ? '' : ` ${JSON.stringify(value)}`
}
