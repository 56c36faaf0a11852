import type * as Monaco from 'monaco-editor/editor.js'
import { tokenizeXppLine, XppLineState } from './xpp-tokens'

/** Registers X++ with the code editor; needed before the first document opens. */
export function registerXppLanguage({ languages }: typeof Monaco): void {
  languages.register({ id: 'xpp', aliases: ['X++'], extensions: ['.xpp', '.xpo'] })
  languages.setTokensProvider('xpp', {
    getInitialState: () => new XppLineState(),
    tokenize: (line, state) => tokenizeXppLine(line, state as XppLineState),
  })

  const notInText = ['string', 'comment']
  const brackets: [string, string][] = [
    ['{', '}'],
    ['[', ']'],
    ['(', ')'],
  ]
  const quotes = [`"`, `'`].map((quote) => ({ open: quote, close: quote }))
  languages.setLanguageConfiguration('xpp', {
    comments: { lineComment: '//', blockComment: ['/*', '*/'] },
    brackets,
    autoClosingPairs: [
      ...brackets.map(([open, close]) => ({ open, close })),
      ...quotes.map((pair) => ({ ...pair, notIn: notInText })),
    ],
    surroundingPairs: [...brackets.map(([open, close]) => ({ open, close })), ...quotes],
    onEnterRules: [
      {
        // Continue a documentation comment on the next line.
        beforeText: /^\s*\/\/\/.*$/,
        action: { indentAction: languages.IndentAction.None, appendText: '/// ' },
      },
    ],
  })
}
