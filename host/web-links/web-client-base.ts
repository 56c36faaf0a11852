import type { EnvironmentProfile } from '@tarn-forge/environment'
import type { WebClientBase } from './channels'

/** The web client's URL on the platform's local development machines. */
const ONEBOX_DEFAULT_BASE_URL = 'https://usnconeboxax1aos.cloud.onebox.dynamics.com'

export function resolveWebClientBaseUrl(profile: EnvironmentProfile): WebClientBase {
  const url = normalizeBaseUrl((profile.kind === 'ude' ? profile.fnoUrl : profile.aossUrl) ?? '')
  return url
    ? { baseUrl: url, source: 'profile' }
    : { baseUrl: ONEBOX_DEFAULT_BASE_URL, source: 'onebox-default' }
}

/** Whether the URL is under the web client's base URL. The comparison is textual: equivalent spellings don't match. */
export function isAllowedWebLink(url: string, base: string): boolean {
  const allowed = normalizeBaseUrl(base)
  return allowed !== '' && (url === allowed || url.startsWith(`${allowed}/`))
}

const normalizeBaseUrl = (text: string) => text.trim().replace(/\/+$/, '')
