/** What the server finds in one document; positions count from 0. */
export interface PublishedDiagnostics {
  uri: string
  diagnostics: {
    range: { start: TextPosition; end: TextPosition }
    message: string
    /** 1 error, 2 warning, 3 information, 4 hint. */
    severity?: number
    source?: string
    code?: string | number
  }[]
}

interface TextPosition {
  line: number
  character: number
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
