import { builtFile } from '../app-folder'
import { requireString } from '../bridge/arguments'
import type { HostContext } from '../host-context'
import { createLanguageClient, type LanguageClient } from './language-client'

/** Relays messages between the pages and the language server. */
export function startLanguageService(
  host: Pick<HostContext, 'shell' | 'router' | 'status'>,
  program = builtFile('language-server.mjs'),
): LanguageClient {
  const client = createLanguageClient(host, program)
  host.router.handle('xpp-lsp:request', (_from, method, params) =>
    client.request(requireString(method, 'a language server request needs its method'), params),
  )
  host.router.on('xpp-lsp:notify', (_from, method, params) => {
    if (typeof method === 'string') client.notify(method, params)
  })
  host.shell.onWillQuit(client.stopXppLanguageServer)
  return client
}
