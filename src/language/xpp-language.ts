import type * as Monaco from 'monaco-editor/editor.js'
import { tokenizeXppLine, XppLineState } from './xpp-tokens'

const BRACKETS: [string, string][] = [
  ['{', '}'],
  ['[', ']'],
  ['(', ')'],
]
const brackets = BRACKETS.map(([open, close]) => ({ open, close }))
const quotes = [`"`, `'`].map((quote) => ({ open: quote, close: quote }))

/** Monaco's own limit for other languages. */
const MAX_COLORED_LINE = 20_000

/** The characters that are closed automatically or around a selection. */
export const xppPairs: Monaco.languages.LanguageConfiguration = {
  brackets: BRACKETS,
  autoClosingPairs: [...brackets, ...quotes].map((pair) => ({
    ...pair,
    notIn: ['string', 'comment', 'regex'],
  })),
  surroundingPairs: [...brackets, ...quotes],
}

/** Registers X++ with the code editor; needed before the first document opens. */
export function registerXppLanguage({ languages }: typeof Monaco): void {
  languages.register({ id: 'xpp', aliases: ['X++'], extensions: ['.xpp', '.xpo'] })
  languages.setTokensProvider('xpp', {
    getInitialState: () => new XppLineState(),
    tokenize: (line, state) =>
      line.length > MAX_COLORED_LINE
        ? { tokens: [{ startIndex: 0, scopes: '' }], endState: state }
        : tokenizeXppLine(line, state as XppLineState),
  })

  languages.setLanguageConfiguration('xpp', {
    ...xppPairs,
    comments: { lineComment: '//', blockComment: ['/*', '*/'] },
    onEnterRules: [
      {
        // Continue a documentation comment on the next line.
        beforeText: /^\s*\/\/\/.*$/,
        action: { indentAction: languages.IndentAction.None, appendText: '/// ' },
      },
      {
        beforeText: /^\s*(?:case\b.*|default\s*):\s*$/i,
        action: { indentAction: languages.IndentAction.Indent },
      },
    ],
  })
}
