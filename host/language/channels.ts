import type { Diagnostic } from 'vscode-languageserver'

/** The diagnostics of one document; positions are zero-based. */
export interface PublishedDiagnostics {
  uri: string
  diagnostics: XppDiagnostic[]
}

/** The severity defaults to error. */
export interface XppDiagnostic extends Pick<Diagnostic, 'range' | 'severity' | 'source' | 'code'> {
  message: string
}

// Methods, parameters and results are those of the Language Server Protocol.
export interface LanguageRequests {
  'xpp-lsp:request': (method: string, params: object) => unknown
}
export interface LanguageSends {
  'xpp-lsp:notify': (method: string, params: object) => void
}
export interface LanguagePushes {
  'xpp-lsp:publishDiagnostics': (params: PublishedDiagnostics) => void
  /** The server was restarted; pages must send their open documents again. */
  'xpp-lsp:restarted': () => void
}
