// The language server holds one text per URI, while each window has its own copy. `window-documents.ts` gives the
// server the copies of the requesting window, has it ignore documents that only other windows have open, and sends
// diagnostics only to the window whose text they describe.
import { builtFile } from '../app-folder'
import { requireString } from '../bridge/arguments'
import type { HostContext } from '../host-context'
import { createLanguageClient, type LanguageClient } from './language-client'
import { createWindowDocuments } from './window-documents'

/** Relays messages between the pages and the language server. */
export function startLanguageService(
  host: Pick<HostContext, 'shell' | 'router' | 'status'>,
  program = builtFile('language-server.mjs'),
): LanguageClient {
  const client = createLanguageClient(host, program, {
    onDiagnostics({ version, ...published }) {
      if (version === undefined) return host.router.broadcast('xpp-lsp:publishDiagnostics', published)
      const owner = documents.ownerOf(published.uri, version)
      if (owner) host.router.push(owner, 'xpp-lsp:publishDiagnostics', published)
    },
    onCrash() {
      // Nothing updates the diagnostics while the text changes, so they would soon be wrong.
      for (const uri of documents.openUris())
        host.router.broadcast('xpp-lsp:publishDiagnostics', { uri, diagnostics: [] })
    },
  })
  const documents = createWindowDocuments(client.notify)
  host.router.handle('xpp-lsp:request', (from, method, params) => {
    documents.prepareRequest(from, params)
    return client.request(requireString(method, 'a language server request needs its method'), params)
  })
  host.router.on('xpp-lsp:notify', (from, method, params) => {
    if (typeof method === 'string') documents.notify(from, method, params)
  })
  host.shell.onWillQuit(client.stopXppLanguageServer)
  return client
}
