import { pathToFileURL } from 'node:url'

/** What the language server is told first: the metadata root as its one folder, and where its index is. */
export function buildInitializeParams(root: string, indexDbPath: string) {
  const uri = pathToFileURL(root).href
  return {
    processId: process.pid,
    rootUri: uri,
    capabilities: {},
    workspaceFolders: [{ uri, name: 'aot' }],
    ...(indexDbPath && { initializationOptions: { indexDbPath } }),
  }
}
