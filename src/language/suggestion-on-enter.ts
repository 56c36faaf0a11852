import { SuggestController } from 'monaco-editor/editor/contrib/suggest/browser/suggestController.js'
import type * as Monaco from 'monaco-editor/editor.js'

/**
 * Makes Enter insert a suggestion only if it completes the typed word, or if the user has selected it with the arrow
 * keys. Otherwise Enter starts a new line. By default it always inserts, even in place of a complete word.
 */
export function limitSuggestionsOnEnter({ editor, KeyCode }: typeof Monaco): void {
  editor.registerCommand('xpp.enterWithSuggestions', () => {
    const focused = editor.getEditors().find((candidate) => candidate.hasTextFocus())
    const suggestions = focused && SuggestController.get(focused)
    const selected = suggestions?.widget.value.getFocusedItem()
    if (!focused || !suggestions || !selected) return
    const { item, index, model } = selected
    const { lineNumber, column } = focused.getPosition()!
    const beforeCursor = focused
      .getModel()!
      .getLineContent(lineNumber)
      .slice(0, column - 1)
    // The server shortens long lists. One that was made for fewer letters may lack the typed word.
    const isOutdated = item.container.incomplete && item.position.column !== column
    const names = model.items.map(({ textLabel }) => textLabel)
    if (index > 0 || (!isOutdated && completesWord(beforeCursor, item.editStart.column - 1, names))) {
      suggestions.acceptSelectedSuggestion(true, false)
    } else {
      suggestions.cancelSuggestWidget()
      focused.trigger('keyboard', 'type', { text: '\n' })
    }
  })
  editor.addKeybindingRule({
    keybinding: KeyCode.Enter,
    command: 'xpp.enterWithSuggestions',
    when: 'textInputFocus && suggestWidgetVisible && suggestWidgetHasFocusedSuggestion',
  })
}

/** New classes and macros are complete without being suggested. */
const BEFORE_UNKNOWN_NAME = /#(?:\w+\.)?$|\b(?:class|interface)\s+$/i
/** Built-in base classes, which have no element file and so are never suggested. */
const BUILT_IN_CLASSES = ['common', 'formrun', 'object', 'objectrun', 'queryrun']
const MODIFIERS =
  'abstract|byref|const|delegate|display|edit|final|internal|private|protected|public|readonly|static'
const TYPES = '[A-Z]\\w*|anytype|boolean|container|date|guid|int|int64|real|str|utcdatetime|var|void'
/** A type where a variable, parameter or method can be declared; the new name follows. Keywords are in lower case. */
const BEFORE_DECLARED_NAME = new RegExp(`(?:^|[(,])\\s*(?:(?:${MODIFIERS})\\s+)*(?:${TYPES})\\s+$`)

/** Whether the word is incomplete and the best suggestion, which is the first one, continues it. */
function completesWord(beforeCursor: string, wordStart: number, suggestions: string[]): boolean {
  const beforeWord = beforeCursor.slice(0, wordStart)
  if (BEFORE_UNKNOWN_NAME.test(beforeWord) || BEFORE_DECLARED_NAME.test(beforeWord)) return false
  const word = beforeCursor.slice(wordStart).toLowerCase()
  const names = suggestions.map((name) => name.toLowerCase())
  return names[0]!.startsWith(word) && !names.includes(word) && !BUILT_IN_CLASSES.includes(word)
}
