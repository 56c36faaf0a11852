// Parts of the code-editor package that it ships without types.

declare module 'monaco-editor/base/common/uri.js' {
  export { Uri as URI } from 'monaco-editor/editor.js'
}

declare module 'monaco-editor/languages/definitions/xml/xml.js' {
  import type { languages } from 'monaco-editor/editor.js'

  export const conf: languages.LanguageConfiguration
  export const language: languages.IMonarchLanguage
}

declare module 'monaco-editor/languages/features/json/tokenization.js' {
  import type { languages } from 'monaco-editor/editor.js'

  export function createTokenizationSupport(supportComments: boolean): languages.TokensProvider
}
