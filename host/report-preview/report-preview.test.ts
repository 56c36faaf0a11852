/*
 * Tests report rendering from the HTTP layer up to the host's channels. The first group runs the
 * same cases against a local report server through Node and, where it is installed, through curl.
 * The tests after it cover the cached probe behind the channels, the handling of status codes with
 * a stubbed HTTP function, and the text taken from error pages.
 */
import { findProgram } from '@tarn-forge/process-runner'
import { describe, expect, test } from 'vitest'
import { startReportServer } from '../testing/report-server'
import { testHost } from '../testing/test-host'
import { extractSsrsError } from './extract-ssrs-error'
import { createSystemHttpLayer } from './http-layer'
import { createReportPreviewService } from './report-preview-service'
import { startReportPreviewService } from './start'

/**
 * The byte FF is invalid in UTF-8, so decoding the body as text on the way would change it. The
 * blank line checks that curl's output is split only where the headers end.
 */
const PDF_START = Buffer.from('%PDF-\xff\0\r\n\r\n', 'latin1')
const curl = await findProgram('curl')

describe.each([['Node', null] as const, ...(curl ? [['curl', curl] as const] : [])])(
  'through %s',
  (_, program) => {
    async function connect() {
      const server = await startReportServer()
      const shutdown = new AbortController()
      // The Node row passes null, which, unlike undefined, doesn't trigger the default parameter,
      // so that row uses Node on Windows too.
      const http = createSystemHttpLayer(shutdown.signal, program)
      return { server, shutdown, http, service: createReportPreviewService(http, `${server.baseUrl}//`) }
    }

    test('a render sends the item, the fields and both contexts, and returns the bytes', async () => {
      const { service } = await connect()
      // The name has characters that must be encoded in a URL, and an apostrophe that must arrive
      // unchanged. The spaces around name and company have to disappear, "Ä" and "ë" must survive
      // the encoding of the contexts, and the parameter "rs:Format" has to replace the default
      // "PDF".
      const result = await service.render({
        reportName: ` A&b/"c's" `,
        company: ' DÄT ',
        parameters: { SalesId: 5, 'rs:Format': 'a&b c' },
        user: { userName: 'Zoë' },
      })
      if (!result.ok) throw new Error(result.reason)
      expect(result.pdf.subarray(0, PDF_START.length)).toEqual(PDF_START)
      expect(JSON.parse(result.pdf.subarray(PDF_START.length).toString())).toMatchObject({
        item: "A%26b%2F%22c's%22.Report",
        'rs:Format': 'a&b c',
        AX_CompanyName: 'DÄT',
        AX_ReportContext: {
          CompanyName: 'DÄT',
          Partition: 'initial',
          UserLanguage: 'en-US',
          EncryptionKey: null,
        },
        AX_UserContext: {
          Name: 'Zoë',
          UseReportingCluster: 'False',
          MetadataVersion: '1970-01-01T00:00:00.000Z',
        },
        SalesId: '5',
      })
    })

    // The probe succeeds in these cases, so each reason comes from the render itself. "Denied"
    // therefore gets the render's wording for 401, not the probe's.
    test.each([
      ['Missing', /^The item 'Missing' cannot be found\. \(rsItemNotFound\)$/],
      ['Denied', /^SSRS render answered HTTP 401 \(no content-type\)$/],
      ['Redirect', /^SSRS render answered HTTP 302 \(no content-type\)$/],
      ['Broken', /closed/],
      ['Huge', /larger than 32 MB/],
    ])('the report %s gives a reason', async (reportName, reason) => {
      const { service } = await connect()
      expect(await service.render({ reportName })).toEqual({
        ok: false,
        reason: expect.stringMatching(reason),
      })
    })

    test('a hanging render blocks no other, and a shutdown closes its connection', async () => {
      const { server, service, shutdown } = await connect()
      const hanging = service.render({ reportName: 'Hang' })
      // The render must have reached the server before the abort, or the test wouldn't show that
      // an open connection gets closed.
      await expect.poll(() => server.output).toContain('hanging')
      expect(await service.render({ reportName: 'Other' })).toMatchObject({ ok: true })
      shutdown.abort()
      expect(await hanging).toEqual({ ok: false, reason: 'the request was cancelled' })
      await expect.poll(() => server.output).toContain('closed')
    })

    test('a hanging render times out', async () => {
      const { server, http } = await connect()
      // A render may send a GET probe first. Only the POST gets the short limit, so the timeout
      // can't come from the probe.
      const impatient = createReportPreviewService(
        (request) => http(request.method === 'POST' ? { ...request, timeoutMs: 100 } : request),
        server.baseUrl,
      )
      expect(await impatient.render({ reportName: 'Hang' })).toEqual({
        ok: false,
        reason: 'the request timed out after 100 ms',
      })
    })

    if (program)
      test('an NTLM challenge is answered', async () => {
        const { service } = await connect()
        expect(await service.render({ reportName: 'Ntlm' })).toMatchObject({ ok: true })
      })
  },
)

test('an unreachable server stays cached until a probe with refresh', async () => {
  const { baseUrl, stop } = await startReportServer()
  // Stopping the server leaves an address where nothing listens, and its port is used again below.
  await stop()
  const host = testHost()
  startReportPreviewService(host, { baseUrl })
  // If the number 7 reached the service, `trim` would fail on it. The successful render at the end
  // shows that it doesn't.
  const render = () => host.request('reportpreview:render', { reportName: 'Sales', designName: 7 })
  expect(await host.request('reportpreview:render', null)).toEqual({
    ok: false,
    reason: 'reportName is required',
  })

  const unreachable = { ok: false, reason: expect.stringContaining(`SSRS unreachable at ${baseUrl}: `) }
  expect(await render()).toEqual(unreachable)
  await startReportServer(new URL(baseUrl).port)
  // The server is running by now, but the kept failure still decides.
  expect(await render()).toEqual(unreachable)
  expect(await host.request('reportpreview:probe', { refresh: true })).toEqual({
    ok: true,
    state: 'ready',
    baseUrl,
    ssrsVersion: '15.0.1102.1002',
  })
  expect(await render()).toEqual({
    ok: true,
    pdfBase64: expect.stringMatching(/^JVBERi/),
    elapsedMs: expect.any(Number),
  })
  // The state "ready" is still cached, so this render gets past the probe and fails at the aborted
  // signal.
  host.emitWillQuit()
  expect(await render()).toEqual({ ok: false, reason: 'the request was cancelled' })
})

test.each([
  [200, { ok: true, pdf: PDF_START }],
  [403, { reason: expect.stringContaining('SSRS at http://s rejected the current user (HTTP 403)') }],
  [503, { reason: 'SSRS at http://s answered HTTP 503' }],
])('a server that answers HTTP %i without a content type', async (status, result) => {
  // Probe and render get the same answer. 403 and 503 are thus refused by the probe, while 200
  // passes it and the body is recognised by its first bytes.
  const service = createReportPreviewService(
    async () => ({ status, headers: {}, body: PDF_START }),
    'http://s',
  )
  expect(await service.render({ reportName: 'Sales' })).toMatchObject(result)
})

// "&amp;lt;" must be decoded only once, to "&lt;". A removed `meta` tag leaves a space, while
// other tags separate lines, which are joined by a dash.
test.each([
  ['<p>a  &amp;lt; &#x1F600;</p><SCRIPT>\nif (1 < 2) x()</SCRIPT><p>b<meta x>c</p>', 'a &lt; 😀 — b c'],
  ['<h1>Reporting Services Error</h1>', 'SSRS render failed'],
  ['&#99999999;', 'SSRS render failed'],
  ['<'.repeat(3000), '<'.repeat(2000)],
])('error page %# becomes one line', (html, message) => expect(extractSsrsError(html)).toBe(message))
