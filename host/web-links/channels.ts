import type { IpcResult } from '@tarn-forge/common/ipc-result'

/** The address of the web client that belongs to the active environment. */
export interface WebClientBase {
  /** Without "/" at its end. */
  baseUrl: string
  source: 'profile' | 'onebox-default'
}

export interface WebLinksRequests {
  'weblinks:base': () => { ok: true } & WebClientBase
  /** Opens pages of the active environment's web client, and no others. */
  'weblinks:open': (request: { url: string }) => IpcResult
}
