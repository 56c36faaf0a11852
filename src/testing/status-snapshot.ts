import type { StatusSnapshot } from '../../host/status/channels'

/** A host status with a complete index and a language server that is down. */
export const statusSnapshot: StatusSnapshot = {
  aot: {
    root: 'C:/AOT',
    ready: true,
    indexing: false,
    elements: 4120,
    methods: 31877,
    cached: true,
    lastIndexedAt: '2025-01-02T03:04:05.000Z',
    progress: null,
    dbPath: 'index.db',
  },
  lsp: { state: 'down', retryCount: 0, dbAttached: null, lastError: 'no server', languageFeatures: null },
  compile: { xppcPath: null, packagesPath: null, lastCompile: null, building: null },
  aos: { baseUrl: null, reachable: null },
}
