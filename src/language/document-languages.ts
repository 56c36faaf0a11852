import 'monaco-editor/languages/definitions/markdown/register.js'
import type * as Monaco from 'monaco-editor/editor.js'
import { xppPairs } from './xpp-language'

/** Registers XML, JSON and Markdown. Each grammar is loaded on first use. */
export function registerDocumentLanguages({ languages }: typeof Monaco): void {
  languages.register({ id: 'xml', aliases: ['XML'], extensions: ['.xml'] })
  languages.registerTokensProviderFactory('xml', { create: xmlWithXpp })
  languages.onLanguage('xml', async () => {
    const { conf } = await import('monaco-editor/languages/definitions/xml/xml.js')
    // Monaco takes these pairs from the document's language, also inside the X++ code of an element file. Of the
    // brackets it needs only "}", which reduces the indentation. The others would also match in "<![CDATA[".
    languages.setLanguageConfiguration('xml', { ...conf, ...xppPairs, brackets: [['{', '}']] })
  })

  languages.register({ id: 'json', aliases: ['JSON'], extensions: ['.json'] })
  languages.registerTokensProviderFactory('json', {
    async create() {
      const { createTokenizationSupport } = await import(
        'monaco-editor/languages/features/json/tokenization.js'
      )
      return createTokenizationSupport(true)
    },
  })
  languages.setLanguageConfiguration('json', {
    comments: { lineComment: '//', blockComment: ['/*', '*/'] },
    brackets: [
      ['{', '}'],
      ['[', ']'],
    ],
    autoClosingPairs: [
      { open: '{', close: '}' },
      { open: '[', close: ']' },
      { open: '"', close: '"', notIn: ['string'] },
    ],
  })
}

/** Returns the XML grammar with X++ embedded in CDATA sections, where element files keep their code. */
async function xmlWithXpp(): Promise<Monaco.languages.IMonarchLanguage> {
  const { language } = await import('monaco-editor/languages/definitions/xml/xml.js')
  const start = { token: 'delimiter.cdata', next: '@cdata', nextEmbedded: 'xpp' }
  const end = { token: 'delimiter.cdata', next: '@pop', nextEmbedded: '@pop' }
  return {
    ...language,
    tokenizer: {
      ...language.tokenizer,
      root: [[/<!\[CDATA\[/, start], ...language.tokenizer.root!],
      cdata: [[/\]\]>/, end]],
    },
  }
}
