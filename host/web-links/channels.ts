import type { IpcResult } from '@tarn-forge/common/ipc-result'

/** The URL of the active environment's web client. */
export interface WebClientBase {
  /** Has no trailing slash. */
  baseUrl: string
  source: 'profile' | 'onebox-default'
}

export interface WebLinksRequests {
  'weblinks:base': () => { ok: true } & WebClientBase
  /** Opens pages of the active environment's web client, and no others. */
  'weblinks:open': (request: { url: string }) => IpcResult
}
