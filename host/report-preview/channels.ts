import type { IpcResult } from '@tarn-forge/common/ipc-result'

export interface ReportUserContextInput {
  userName?: string
  email?: string
  aosAddress?: string
  audienceUri?: string
  callerActivityId?: string
  metadataVersion?: string
}

export interface ReportRenderRequest {
  /** The name of the AxReport element. */
  reportName: string
  designName?: string
  format?: string
  partition?: string
  culture?: string
  company?: string
  /** Report parameters by name. The values are sent as text. */
  parameters?: Record<string, unknown>
  user?: ReportUserContextInput
}

export type ReportPreviewCapability =
  | { state: 'ready'; baseUrl: string; ssrsVersion?: string }
  | { state: 'unavailable'; baseUrl: string; reason: string }

export interface ReportPreviewRequests {
  /** Returns the cached state of Reporting Services, unless there is none yet or `refresh` is set. */
  'reportpreview:probe': (options?: { refresh?: boolean }) => { ok: boolean } & ReportPreviewCapability
  'reportpreview:render': (
    request: ReportRenderRequest,
  ) => IpcResult<{ pdfBase64: string; elapsedMs: number }>
}
