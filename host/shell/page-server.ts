import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { extname, join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { isInside } from '../disk/inside'
import { APP_ICON_SVG } from './app-icon'

/** The host name that the browser maps to the server. It stays the same although the port changes at every start. */
export const PAGE_HOST = 'tarnforge.localhost'
/** The origin of the pages, except in an isolated web app (see web-app.ts), which loads them through this one. */
export const SERVER_ORIGIN = `http://${PAGE_HOST}`

interface PageServer {
  readonly port: number
  /** Serves files from memory. Pages must declare their own content security policy. */
  publish(files: Record<string, string>): void
  close(): void
}

const CONTENT_TYPES: Record<string, string> = {
  '.css': 'text/css; charset=utf-8',
  '.gif': 'image/gif',
  '.html': 'text/html; charset=utf-8',
  '.ico': 'image/x-icon',
  '.jpg': 'image/jpeg',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.map': 'application/json; charset=utf-8',
  '.md': 'text/markdown; charset=utf-8',
  '.png': 'image/png',
  '.svg': 'image/svg+xml; charset=utf-8',
  '.ttf': 'font/ttf',
  '.wasm': 'application/wasm',
  '.webmanifest': 'application/manifest+json',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
}

// The editor and the views need inline styles; everything else must come from this server.
const CONTENT_SECURITY_POLICY = [
  "default-src 'none'",
  "script-src 'self'",
  "worker-src 'self'",
  "style-src 'self' 'unsafe-inline'",
  "img-src 'self' data: blob:",
  "font-src 'self' data:",
  "connect-src 'self'",
  "manifest-src 'self'",
  "base-uri 'none'",
  "form-action 'none'",
  "frame-ancestors 'none'",
].join('; ')

/** The build puts a content hash in these file names, so the browser may cache them indefinitely. */
const HASHED_NAME = /-[\w-]{8}\.\w+$/

/** The URL of a blank page with the given background, which a window shows until its real page loads. */
export const emptyPageUrl = (origin: string, background: string) =>
  `${origin}/empty?${encodeURIComponent(background)}`
export const isEmptyPage = (address: string) => /^[\w-]+:\/\/[^/]+\/empty\?/.test(address)
/** The page that a plain window shows while the web app is being installed. */
export const INSTALLING_PAGE = 'installing.html'

const MANIFEST_PATH = '/manifest.json'
/** The path at which a browser expects the manifest of an isolated web app. */
const ISOLATED_MANIFEST_PATH = '/.well-known/manifest.webmanifest'
const ICON_PATH = '/app-icon.svg'
const MANIFEST = {
  id: '/',
  name: 'Tarnforge',
  scope: '/',
  start_url: '/empty',
  display: 'standalone',
  display_override: ['window-controls-overlay'],
  background_color: '#1e1e1e',
  theme_color: '#1e1e1e',
  icons: [{ src: ICON_PATH, sizes: 'any', type: 'image/svg+xml' }],
}
const ISOLATED_MANIFEST = {
  ...MANIFEST,
  version: '1.0.0',
  display_override: ['unframed'],
  permissions_policy: Object.fromEntries(
    ['window-management', 'cross-origin-isolated', 'clipboard-read', 'clipboard-write'].map((feature) => [
      feature,
      ['self'],
    ]),
  ),
}

/** Serves the files of one folder on this machine's loopback address, to our own windows. */
export async function startPageServer(folder: string): Promise<PageServer> {
  /** The content that is served from memory, by path. */
  const generated = new Map([
    [MANIFEST_PATH, JSON.stringify(MANIFEST)],
    [ISOLATED_MANIFEST_PATH, JSON.stringify(ISOLATED_MANIFEST)],
    [ICON_PATH, APP_ICON_SVG],
  ])
  const server = createServer((request, response) => {
    serveRequest(folder, generated, request, response).catch(() => response.destroy())
  })
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject)
    server.listen(0, '127.0.0.1', resolve)
  })
  return {
    port: (server.address() as AddressInfo).port,
    publish(files) {
      for (const [name, text] of Object.entries(files)) generated.set(`/${name}`, text)
    },
    close() {
      server.close()
      server.closeAllConnections()
    },
  }
}

async function serveRequest(
  folder: string,
  generated: ReadonlyMap<string, string>,
  request: IncomingMessage,
  response: ServerResponse,
) {
  const endWith = (status: number) => response.writeHead(status).end()
  if (request.headers.host !== PAGE_HOST) return endWith(403)
  if (request.method !== 'GET' && request.method !== 'HEAD') return endWith(405)

  const { pathname, search } = new URL(request.url ?? '/', SERVER_ORIGIN)
  response.setHeader('X-Content-Type-Options', 'nosniff')
  const content = generated.get(pathname)
  if (content !== undefined) {
    response.writeHead(200, { 'Content-Type': CONTENT_TYPES[extname(pathname)], 'Cache-Control': 'no-store' })
    response.end(content)
    return
  }

  response.setHeader('Content-Security-Policy', CONTENT_SECURITY_POLICY)
  if (pathname === '/empty') {
    const colour = decodeURIComponent(search.slice(1)).replace(/[^#\w]/g, '')
    response.writeHead(200, { 'Content-Type': CONTENT_TYPES['.html'], 'Cache-Control': 'max-age=86400' })
    response.end(`<!doctype html><title>Tarnforge</title><link rel="manifest" href="${MANIFEST_PATH}">
      <meta name="theme-color" content="${colour}"><style>html{background:${colour}}</style>`)
    return
  }

  const path = resolveFile(folder, pathname)
  const stats = path ? await stat(path).catch(() => undefined) : undefined
  if (!path || !stats?.isFile()) return endWith(404)
  const version = `"${stats.size.toString(36)}-${stats.mtimeMs.toString(36)}"`
  response.setHeader('ETag', version)
  response.setHeader(
    'Cache-Control',
    HASHED_NAME.test(path) ? 'public, max-age=31536000, immutable' : 'no-cache',
  )
  if (request.headers['if-none-match'] === version) return endWith(304)
  response.writeHead(200, {
    'Content-Type': CONTENT_TYPES[extname(path).toLowerCase()] ?? 'application/octet-stream',
    'Content-Length': stats.size,
  })
  if (request.method === 'HEAD') response.end()
  else await pipeline(createReadStream(path), response)
}

/** Resolves a URL path to a file, or returns undefined if it points outside the folder. */
function resolveFile(folder: string, pathname: string): string | undefined {
  try {
    const path = join(folder, decodeURIComponent(pathname === '/' ? '/index.html' : pathname))
    return isInside(folder, path) && !path.includes('\0') ? path : undefined
  } catch {
    // The path has malformed percent-encoding.
    return undefined
  }
}
