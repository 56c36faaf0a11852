// A deployed report design is fetched as a PDF from the server at `XPP_SSRS_BASE_URL`, on Windows through `curl.exe`
// for NTLM.
import { fieldsOf, optionalString } from '@tarn-forge/common/type-guards'
import type { HostContext } from '../host-context'
import type { ReportRenderRequest } from './channels'
import type { ReportHttpLayer } from './http-layer'
import { createReportPreviewService } from './report-preview-service'

/** Registers the report preview channels. Nothing is sent to Reporting Services until one of them is called. */
export function startReportPreviewService(
  { router, shell }: Pick<HostContext, 'router' | 'shell'>,
  { http, baseUrl }: { http?: ReportHttpLayer; baseUrl?: string } = {},
): void {
  // One signal serves all requests, so quitting cancels those under way and makes later ones fail
  // at once.
  const shutdown = new AbortController()
  shell.onWillQuit(() => shutdown.abort())
  const systemHttp: ReportHttpLayer = async (request) => {
    // The HTTP layer is loaded on the first request, not at startup. Later requests get the same
    // module from the cache.
    const { createSystemHttpLayer } = await import('./http-layer')
    return createSystemHttpLayer(shutdown.signal)(request)
  }
  // Without a `baseUrl`, undefined is passed on and the service's own default applies.
  const service = createReportPreviewService(http ?? systemHttp, baseUrl)

  // Only the boolean true forces a new probe, so a text such as "true" gets the cached state.
  router.handle('reportpreview:probe', (_from, options) =>
    service.probe({ refresh: fieldsOf(options).refresh === true }),
  )
  router.handle('reportpreview:render', async (_from, request) => {
    // The service returns the PDF as bytes and the channel promises Base64 text, so only a success
    // is converted. A refusal is passed on as it is.
    const result = await service.render(readRenderRequest(request))
    return result.ok
      ? { ok: true, pdfBase64: result.pdf.toString('base64'), elapsedMs: result.elapsedMs }
      : result
  })
}

/**
 * The channel's input is untyped, so the request is rebuilt field by field and other properties
 * are dropped. A missing name becomes "", which `render` refuses, whereas other missing fields
 * stay undefined so that the defaults further down apply.
 */
function readRenderRequest(value: unknown): ReportRenderRequest {
  const request = fieldsOf(value)
  const user = fieldsOf(request.user)
  return {
    reportName: optionalString(request.reportName) ?? '',
    designName: optionalString(request.designName),
    format: optionalString(request.format),
    partition: optionalString(request.partition),
    culture: optionalString(request.culture),
    company: optionalString(request.company),
    parameters: fieldsOf(request.parameters),
    user: {
      userName: optionalString(user.userName),
      email: optionalString(user.email),
      aosAddress: optionalString(user.aosAddress),
      audienceUri: optionalString(user.audienceUri),
      callerActivityId: optionalString(user.callerActivityId),
      metadataVersion: optionalString(user.metadataVersion),
    },
  }
}
