import type { UdeProfile } from '@tarn-forge/environment'

/** A valid UDE profile whose metadata folder doesn't exist. */
export const udeProfile: UdeProfile = {
  kind: 'ude',
  name: 'cloud',
  metadataRoot: '/gone',
  dataverseUrl: 'https://org',
  fnoUrl: 'https://fno',
  authProfile: { method: 'device-code' },
}
