import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import 'monaco-editor/languages/definitions/markdown/register.js'
import type * as Monaco from 'monaco-editor/editor.js'
import { conf, language } from 'monaco-editor/languages/definitions/xml/xml.js'
import { xppPairs } from './xpp-language'

/** Registers XML, JSON and Markdown. The grammar of XML is ready at once, so that an element file opens colored. */
export function registerDocumentLanguages({ editor, languages }: typeof Monaco): void {
  languages.register({ id: 'xml', aliases: ['XML'], extensions: ['.xml'] })
  languages.setMonarchTokensProvider('xml', xmlWithXpp())
  // Monaco takes these pairs from the document's language, also inside the X++ code of an element file. Of the
  // brackets it needs only "}", which reduces the indentation. The others would also match in "<![CDATA[".
  languages.setLanguageConfiguration('xml', { ...conf, ...xppPairs, brackets: [['{', '}']] })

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

  // Load the other grammars before the first file that needs them.
  requestIdleCallback(() => {
    for (const language of ['json', 'markdown']) editor.colorize('', language, {}).catch(reportUnexpected)
  })
}

/** Returns the XML grammar with X++ embedded in CDATA sections, where element files keep their code. */
function xmlWithXpp(): Monaco.languages.IMonarchLanguage {
  const start = { token: 'delimiter.cdata', next: '@cdata', nextEmbedded: 'xpp' }
  const end = { token: 'delimiter.cdata', next: '@pop', nextEmbedded: '@pop' }
  return {
    ...language,
    tokenizer: {
      ...language.tokenizer,
      // Monaco closes no brackets in "regex" tokens. It neither trims them nor indents after their braces, so spaces
      // and braces at the end aren't included: macro libraries have their code outside CDATA sections.
      root: [[/<!\[CDATA\[/, start], [/[^<&]*[^<&\s{}]/, 'regex'], ...language.tokenizer.root!],
      cdata: [[/\]\]>/, end]],
    },
  }
}
