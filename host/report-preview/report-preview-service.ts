/*
 * Checks whether a report server answers and posts render requests to it through the HTTP function
 * it is given. The outcome of the first probe is kept for the life of the service, and a render
 * consults it before it sends anything. A kept failure therefore refuses renders until a probe
 * with `refresh` replaces it.
 */
import { type IpcResult, messageOf, refuse } from '@tarn-forge/common/ipc-result'
import type { ReportPreviewCapability, ReportRenderRequest } from './channels'
import { extractSsrsError } from './extract-ssrs-error'
import type { ReportHttpLayer, ReportHttpResponse } from './http-layer'
import { buildRenderForm } from './render-form'

const DEFAULT_BASE_URL = 'http://localhost/ReportServer'
const PROBE_TIMEOUT_MS = 10_000
/** The first render after Reporting Services has started can take minutes. */
const RENDER_TIMEOUT_MS = 280_000

/** Renders deployed report designs through the URL access of Reporting Services. Failures are returned as results. */
export function createReportPreviewService(
  http: ReportHttpLayer,
  configuredUrl = process.env.XPP_SSRS_BASE_URL || DEFAULT_BASE_URL,
) {
  const baseUrl = configuredUrl.replace(/\/+$/, '')
  let capability: ReportPreviewCapability | null = null

  async function doProbe(): Promise<ReportPreviewCapability> {
    const unavailable = (reason: string) => ({ state: 'unavailable', baseUrl, reason }) as const
    try {
      const { status, body } = await http({ method: 'GET', url: `${baseUrl}/`, timeoutMs: PROBE_TIMEOUT_MS })
      if (status === 401 || status === 403) {
        return unavailable(
          `SSRS at ${baseUrl} rejected the current user (HTTP ${status}) — URL access requires NTLM as an authorized SSRS user`,
        )
      }
      if (!isSuccess(status)) return unavailable(`SSRS at ${baseUrl} answered HTTP ${status}`)
      // Latin-1 maps each byte to one character, so the search works whatever the page's encoding
      // is. Without a match, `ssrsVersion` is left out of the result instead of being set to
      // undefined.
      const ssrsVersion = /Reporting Services Version ([\d.]+)/i.exec(body.toString('latin1'))?.[1]
      return { state: 'ready', baseUrl, ...(ssrsVersion && { ssrsVersion }) }
    } catch (error) {
      return unavailable(`SSRS unreachable at ${baseUrl}: ${messageOf(error)}`)
    }
  }

  async function probe({ refresh = false } = {}) {
    if (!capability || refresh) capability = await doProbe()
    return { ok: capability.state === 'ready', ...capability }
  }

  async function render(
    request: ReportRenderRequest,
  ): Promise<IpcResult<{ pdf: Buffer; elapsedMs: number }>> {
    // The clock starts before the probe, so the first render's time includes it.
    const startTime = performance.now()
    const reportName = request.reportName.trim()
    // A blank name is refused before the probe, so it causes no request.
    if (!reportName) return refuse('reportName is required')
    const probed = await probe()
    if (probed.state === 'unavailable') return refuse(probed.reason)
    try {
      // "Sales" without a design gives "Sales.Report". The name is encoded below because a raw "&"
      // in it would end the item's path and start another URL parameter.
      const item = `${reportName}.${request.designName?.trim() ?? 'Report'}`
      const response = await http({
        method: 'POST',
        url: `${baseUrl}?%2fDynamics%2f${encodeURIComponent(item)}`,
        headers: { 'Content-Type': 'application/x-www-form-urlencoded' },
        body: Buffer.from(buildRenderForm(request).toString()),
        timeoutMs: RENDER_TIMEOUT_MS,
      })
      if (!isPdf(response)) return refuse(failureReason(response))
      return { ok: true, pdf: response.body, elapsedMs: Math.round(performance.now() - startTime) }
    } catch (error) {
      return refuse(messageOf(error))
    }
  }

  return { probe, render }
}

function isSuccess(status: number): boolean {
  return status >= 200 && status < 300
}

function isPdf({ status, headers, body }: ReportHttpResponse): boolean {
  const isDeclared = /application\/pdf/i.test(headers['content-type'] ?? '')
  // A success status isn't enough, since an HTML page can have one too. The first five bytes
  // identify a PDF that comes without a content type.
  return isSuccess(status) && (isDeclared || body.toString('latin1', 0, 5) === '%PDF-')
}

function failureReason({ status, headers, body }: ReportHttpResponse): string {
  const contentType = headers['content-type'] || 'no content-type'
  return /html/i.test(contentType)
    ? extractSsrsError(body.toString())
    : `SSRS render answered HTTP ${status} (${contentType})`
}
