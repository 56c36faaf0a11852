import type { Diagnostic } from 'vscode-languageserver'

/** What the server finds in one document; positions count from 0. */
export interface PublishedDiagnostics {
  uri: string
  diagnostics: XppDiagnostic[]
}

/** Its severity is that of an error unless given. */
export interface XppDiagnostic extends Pick<Diagnostic, 'range' | 'severity' | 'source' | 'code'> {
  message: string
}

// Methods, parameters and answers are those of the Language Server Protocol.
export interface LanguageRequests {
  'xpp-lsp:request': (method: string, params: object) => unknown
}
export interface LanguageSends {
  'xpp-lsp:notify': (method: string, params: object) => void
}
export interface LanguagePushes {
  'xpp-lsp:publishDiagnostics': (params: PublishedDiagnostics) => void
  /** The server is a new one, which knows none of the documents that are open. */
  'xpp-lsp:restarted': () => void
}
