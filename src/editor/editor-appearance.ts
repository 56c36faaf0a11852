import './command-list.css'
import type * as Monaco from 'monaco-editor/editor.js'
import type { CodeEditor } from './editor-types'

type EditorOptions = Monaco.editor.IEditorOptions & Monaco.editor.IGlobalEditorOptions
/** An option that Monaco's types lack. It widens the list to its longest entry. */
type SuggestWidth = { suggest: { fitWidthToDetails: boolean } }

export const baseEditorOptions: EditorOptions & SuggestWidth = {
  fontFamily: "'Cascadia Code', Consolas, 'Courier New', monospace",
  fontSize: 14,
  padding: { top: 8 },
  renderLineHighlight: 'all',
  renderWhitespace: 'none',
  bracketPairColorization: { enabled: true },
  guides: { bracketPairs: true, indentation: true },
  minimap: { enabled: true, showSlider: 'mouseover', renderCharacters: true, maxColumn: 120 },
  stickyScroll: { enabled: true },
  smoothScrolling: true,
  cursorSmoothCaretAnimation: 'on',
  scrollBeyondLastLine: false,
  // Leaves more room for code in a narrow editor.
  lineNumbersMinChars: 3,
  overviewRulerBorder: false,
  // Dropped text isn't inserted, so no caret must announce it, such as while a tab is dragged over the editor.
  dropIntoEditor: { enabled: false },
  scrollbar: { horizontalScrollbarSize: 10 },
  // Jump to the best match; pressing F12 again goes to the next one.
  gotoLocation: { multipleDefinitions: 'goto' },
  // Otherwise arbitrary words from the document would be mixed into member completions.
  wordBasedSuggestions: 'off',
  // Long class names often differ only at their end.
  suggest: { fitWidthToDetails: true },
}

const TOKEN_COLORS: [scopes: string[], dark: string, light: string][] = [
  [['keyword', 'keyword.directive'], '569cd6', '0000ff'],
  [['type', 'type.identifier'], '4ec9b0', '267f99'],
  [['string', 'string.quote', 'string.escape', 'string.invalid'], 'ce9178', 'a31515'],
  [['number', 'number.float', 'number.date'], 'b5cea8', '098658'],
  [['comment', 'comment.quote'], '6a9955', '008000'],
  [['identifier', 'operator', 'delimiter', 'white'], 'd4d4d4', '1f1f1f'],
  [['delimiter.curly', 'delimiter.bracket', 'delimiter.parenthesis'], 'd4d4d4', '1f1f1f'],
  [['identifier.function'], 'dcdcaa', '795e26'],
  // XML markup is muted so that the embedded X++ code stands out.
  [['delimiter.xml', 'delimiter.cdata', 'metatag.xml'], '909090', '6e6e6e'],
  [['tag', 'attribute.name'], '7f9fb8', '4a6b85'],
  [['attribute.value.xml'], 'ce9178', 'a31515'],
]

const ROLE_COLORS: Record<string, [dark: string, light: string]> = {
  'editor.background': ['#1e1e1e', '#ffffff'],
  'editor.foreground': ['#d4d4d4', '#1f1f1f'],
  'editor.lineHighlightBackground': ['#ffffff0a', '#0000000a'],
  'editor.lineHighlightBorder': ['#00000000', '#00000000'],
  'editor.selectionBackground': ['#264f78', '#add6ff'],
  'editor.inactiveSelectionBackground': ['#3a3d41', '#e5ebf1'],
  'editor.rangeHighlightBackground': ['#ffffff12', '#0000000f'],
  'editor.findMatchBackground': ['#613214', '#ffdf5d'],
  'editorCursor.foreground': ['#d4d4d4', '#1f1f1f'],
  'editorWhitespace.foreground': ['#ffffff29', '#00000033'],
  'editorGutter.background': ['#1e1e1e', '#ffffff'],
  'editorLineNumber.foreground': ['#868686', '#6e6e6e'],
  // The number of an empty last line.
  'editorLineNumber.dimmedForeground': ['#868686', '#6e6e6e'],
  'editorLineNumber.activeForeground': ['#d0d0d0', '#333333'],
  'editorCodeLens.foreground': ['#999999', '#6e6e6e'],
  'editorIndentGuide.background1': ['#ffffff14', '#00000014'],
  'editorIndentGuide.activeBackground1': ['#ffffff3d', '#0000003d'],
  'editorRuler.foreground': ['#2f2f31', '#e0e0e0'],
  'editorBracketMatch.background': ['#ffffff14', '#00000014'],
  'editorBracketMatch.border': ['#808080', '#a0a0a0'],
  'scrollbarSlider.background': ['#ffffff1f', '#00000024'],
  'scrollbarSlider.hoverBackground': ['#ffffff33', '#0000003d'],
  'scrollbarSlider.activeBackground': ['#ffffff47', '#00000052'],
  'minimap.background': ['#1e1e1e', '#ffffff'],
  'editorStickyScroll.background': ['#1e1e1e', '#ffffff'],
  'editorWidget.background': ['#252526', '#ffffff'],
  'editorWidget.border': ['#3c3c3f', '#d0d0d0'],
  'editorSuggestWidget.selectedBackground': ['#094771', '#cce4f7'],
  'editorSuggestWidget.selectedForeground': ['#f2f2f2', '#111111'],
  'list.activeSelectionBackground': ['#094771', '#cce4f7'],
  'list.activeSelectionForeground': ['#f2f2f2', '#111111'],
  'editorHoverWidget.background': ['#252526', '#ffffff'],
  'editorHoverWidget.border': ['#3c3c3f', '#d0d0d0'],
  'peekView.border': ['#3794ff', '#005fb8'],
  'peekViewEditor.background': ['#242425', '#f8f8f8'],
  'peekViewEditorGutter.background': ['#242425', '#f8f8f8'],
  'peekViewEditorStickyScroll.background': ['#242425', '#f8f8f8'],
  'peekViewEditor.matchHighlightBackground': ['#613214', '#ffdf5d'],
  'peekViewTitle.background': ['#2d2d30', '#eeeeee'],
  'peekViewResult.background': ['#1b1b1c', '#f2f2f2'],
  'peekViewResult.selectionBackground': ['#094771', '#cce4f7'],
  'peekViewResult.selectionForeground': ['#f2f2f2', '#111111'],
  'peekViewResult.matchHighlightBackground': ['#613214', '#ffdf5d'],
  'editorError.foreground': ['#f48771', '#e51400'],
  'editorWarning.foreground': ['#cca700', '#bf8803'],
  'menu.background': ['#252526', '#ffffff'],
  'menu.foreground': ['#d0d0d0', '#333333'],
  'menu.border': ['#3c3c3f', '#d0d0d0'],
  'menu.selectionBackground': ['#094771', '#cce4f7'],
  'menu.selectionForeground': ['#f2f2f2', '#111111'],
  focusBorder: ['#3794ff', '#005fb8'],
}

/** Defines the dark and light editor themes and applies our options. The theme is global to all editors. */
export function applyEditorAppearance(monaco: typeof Monaco, editor: CodeEditor): void {
  const isLight = document.documentElement.dataset.theme === 'light'
  monaco.editor.defineTheme('xpp-dark', themeData('vs-dark', 0))
  monaco.editor.defineTheme('xpp-light', themeData('vs', 1))
  monaco.editor.setTheme(isLight ? 'xpp-light' : 'xpp-dark')
  editor.updateOptions(baseEditorOptions)
}

function themeData(base: 'vs' | 'vs-dark', column: 0 | 1): Monaco.editor.IStandaloneThemeData {
  return {
    base,
    inherit: true,
    rules: TOKEN_COLORS.flatMap(([scopes, ...colors]) =>
      scopes.map((token) => ({ token, foreground: colors[column] })),
    ),
    colors: Object.fromEntries(Object.entries(ROLE_COLORS).map(([role, colors]) => [role, colors[column]])),
  }
}
