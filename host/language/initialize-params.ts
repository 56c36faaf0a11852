import { pathToFileURL } from 'node:url'

/** Builds the "initialize" parameters: the metadata root as the only workspace folder, and the path of the index. */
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
