/*
 * Turns the texts of the new-profile form into a profile, or into an error with the field to mark.
 * The profile is assembled first, then checked here for what needs a message fit for the form, and
 * last by the shared validator.
 */
import { messageOf } from '@tarn-forge/common/ipc-result'
import { isWholePath, needsWholePath, unquoted } from '@tarn-forge/common/typed-path'
import { type EnvironmentProfile, ValidationError, validateEnvironmentProfile } from '@tarn-forge/environment'

export type ProfileTextField =
  'name' | 'metadataRoot' | 'aossUrl' | 'dataverseUrl' | 'fnoUrl' | 'clientId' | 'tenantId'

/** Returns the text of a control of the New Environment Profile dialog, as typed. */
export type ProfileForm = (field: ProfileTextField | 'kind' | 'authMethod') => string

/** `field` names the field that the error is about. */
type FormResult = { profile: EnvironmentProfile } | { error: string; field: string | undefined }

export function validateNewProfileForm(form: ProfileForm): FormResult {
  const profile = profileFromForm(form)
  // Only the first problem is reported, so the order of the checks decides which field is marked.
  if (!profile.name) return { error: 'profile name is required', field: 'name' }
  if (profile.kind === 'ude' && !profile.metadataRoot)
    return {
      error:
        'metadataRoot is required — point it at the UDE assets folder, or enter any new folder: once the profile is active, "Acquire UDE metadata…" enters the downloaded one in its place',
      field: 'metadataRoot',
    }
  // An empty folder gets this far only for a OneBox profile, and is left to the validator.
  if (profile.metadataRoot && !isWholePath(profile.metadataRoot))
    return { error: needsWholePath(profile.metadataRoot), field: 'metadataRoot' }
  try {
    return { profile: validateEnvironmentProfile(profile) }
  } catch (error) {
    // Other exceptions are shown as well, but name no field.
    return { error: messageOf(error), field: error instanceof ValidationError ? error.field : undefined }
  }
}

/** Takes only the fields of the chosen kind and authentication method. */
function profileFromForm(form: ProfileForm): EnvironmentProfile {
  const text = (field: ProfileTextField) => form(field).trim()
  // Trimming comes last, so that blanks that stood inside removed quotes go, too.
  const common = { name: text('name'), metadataRoot: unquoted(form('metadataRoot')).trim() }
  if (form('kind') !== 'ude') {
    const aossUrl = text('aossUrl')
    // An empty URL is left out altogether instead of being stored as an empty text.
    return { kind: 'local-onebox', ...common, ...(aossUrl && { aossUrl }) }
  }
  // Empty texts are kept here, so that the validator can name the field that lacks a value.
  return {
    kind: 'ude',
    ...common,
    dataverseUrl: text('dataverseUrl'),
    fnoUrl: text('fnoUrl'),
    authProfile:
      form('authMethod') === 'service-principal'
        ? { method: 'service-principal', clientId: text('clientId'), tenantId: text('tenantId') }
        : { method: 'device-code' },
  }
}
