#!/usr/bin/env node
// Stands in for Reporting Services: `node stand-ins/report-server.mjs [port]` prints the value for XPP_SSRS_BASE_URL.
// The report's name selects a failure (see FAILURES). Any other report is a PDF that contains the decoded request.
import { createServer } from 'node:http'
import { text } from 'node:stream/consumers'

/**
 * Compared with the raw URL, so the escapes must be in lower case.
 */
const ITEM_PREFIX = '/ReportServer?%2fDynamics%2f'
/**
 * The first seven form fields must have these names in this order; the report's own parameters may
 * follow.
 */
const FIELDS =
  'rs:Format,rs:Command,AX_PartitionKey,AX_RenderingCulture,AX_CompanyName,AX_ReportContext,AX_UserContext'
const PDF = { 'Content-Type': 'application/pdf' }
const NTLM_CHALLENGE = Buffer.from(
  'NTLMSSP\0\x02\0\0\0\0\0\0\0\0\0\0\0\x01\x02\0\0nonce123\0\0\0\0\0\0\0\0',
  'latin1',
)

/**
 * Looked up by the part of the item before its first dot, so "Missing.Report" selects Missing.
 * These run only after the request has passed the checks in render; a malformed one gets the error
 * page instead.
 */
const FAILURES = {
  Missing: (response) => sendErrorPage(response, "The item 'Missing' cannot be found. (rsItemNotFound)"),
  Denied: (response) => response.writeHead(401).end(),
  Redirect: (response) => response.writeHead(302, { Location: '/ReportServer/' }).end(),
  // Destroying the connection in the write callback lets the status and first bytes go out first,
  // so the client sees a 200 that breaks off.
  Broken: (response) => response.writeHead(200, PDF).write('%PDF-', () => response.destroy()),
  // 33 * 2 ** 20 is 34,603,008 bytes.
  Huge: (response) => response.writeHead(200, PDF).end(Buffer.alloc(33 * 2 ** 20)),
  // No answer is ever sent; "closed" appears once the connection ends, which shows that the client
  // gave up.
  Hang(response) {
    console.log('hanging')
    response.on('close', () => console.log('closed'))
  },
}

/**
 * render is synchronous, so what it throws is caught here and becomes an error page with status
 * 500.
 */
const server = createServer(async (request, response) => {
  try {
    const body = await text(request)
    if (request.method === 'GET' && request.url === '/ReportServer/') {
      response.end('<html>Microsoft SQL Server Reporting Services Version 15.0.1102.1002</html>')
    } else render(request, new URLSearchParams(body), response)
  } catch (error) {
    sendErrorPage(response, error.message)
  }
})
// Port 0 lets the system pick a free port, so the printed address has to come from the listening
// server.
server.listen(Number(process.argv[2] ?? 0), '127.0.0.1', () =>
  console.log(`http://127.0.0.1:${server.address().port}/ReportServer`),
)

function render({ method, url, headers }, form, response) {
  if (method !== 'POST' || !url.startsWith(ITEM_PREFIX)) throw new Error('Unexpected address.')
  const item = url.slice(ITEM_PREFIX.length)
  const [report] = item.split('.')
  // Comes before the content checks, so that handshake requests aren't refused for an incomplete
  // form.
  if (report === 'Ntlm' && challenge(headers.authorization, response)) return
  if (headers['content-type'] !== 'application/x-www-form-urlencoded')
    throw new Error('Unexpected content type.')
  if ([...form.keys()].slice(0, 7).join() !== FIELDS) throw new Error('Unexpected fields.')
  // hasOwn keeps a report called "toString" from matching an inherited function.
  if (Object.hasOwn(FAILURES, report)) return FAILURES[report](response)
  // Decoding happens before any header is sent, so a context that isn't valid JSON can still end
  // as an error page.
  const fields = [...form].map(([name, value]) => [
    name,
    /^AX_\w+Context$/.test(name) ? JSON.parse(Buffer.from(value, 'base64').toString('utf16le')) : value,
  ])
  // In latin1, \xff is a single byte that is invalid as UTF-8, so a client that treats the PDF as
  // text damages it.
  response.writeHead(200, PDF).write(Buffer.from('%PDF-\xff\0\r\n\r\n', 'latin1'))
  response.end(JSON.stringify({ item, ...Object.fromEntries(fields) }))
}

/** Sends the next step of the NTLM handshake. Returns false once it is complete; credentials are not verified. */
function challenge(authorization = '', response) {
  // Without a header the buffer is empty and the type undefined, which gets the bare "NTLM" offer;
  // type 1 gets the challenge.
  const messageType = Buffer.from(authorization.slice('NTLM '.length), 'base64')[8]
  if (messageType === 3) return false
  const header = messageType === 1 ? `NTLM ${NTLM_CHALLENGE.toString('base64')}` : 'NTLM'
  response.writeHead(401, { 'WWW-Authenticate': header }).end('Unauthorized')
  return true
}

/**
 * The message is escaped as numeric references, so 'Missing' arrives as &#39;Missing&#39;.
 */
function sendErrorPage(response, message) {
  response.writeHead(500, { 'Content-Type': 'text/html; charset=utf-8' }).end(`<html>
<head><title>SQL Server Reporting Services</title><style>BODY { font-size: 8pt }</style></head>
<body><h1>Reporting Services Error<hr></h1>
<ul><li>${message.replace(/[&<>']/g, (character) => `&#${character.charCodeAt(0)};`)} <a>Get Online Help</a></li></ul>
<span>SQL Server Reporting Services</span></body></html>`)
}
