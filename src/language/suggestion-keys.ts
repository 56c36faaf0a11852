import {
  type SuggestController as Controller,
  SuggestController,
} from 'monaco-editor/editor/contrib/suggest/browser/suggestController.js'
import type * as Monaco from 'monaco-editor/editor.js'
import { tokenizeXppLine, XppLineState } from './xpp-tokens'

interface TypedWord {
  /** The line up to the word. */
  before: string
  word: string
  /** The suggestions, in lower case and with the best one first. */
  names: string[]
  /** The server shortens long lists. This one was made for fewer letters. */
  isOutdated: boolean
}

/**
 * Lets Enter and Tab insert a suggestion only in place of an incomplete word, or if the user has selected it with the
 * arrow keys. Otherwise they type a line break or white space. By default they always insert.
 */
export function limitSuggestionKeys({ editor, KeyCode, KeyMod }: typeof Monaco): void {
  addKey(KeyCode.Enter, completesWord, {
    insert: (suggestions) => suggestions.acceptSelectedSuggestion(true, false),
    type: (focused) => focused.trigger('keyboard', 'type', { text: '\n' }),
  })
  addKey(KeyCode.Tab, replacesIncompleteWord, {
    insert: (suggestions) => suggestions.acceptSelectedSuggestion(true, false),
    type: (focused) => focused.trigger('keyboard', 'tab', null),
  })
  addKey(KeyMod.Shift | KeyCode.Tab, replacesIncompleteWord, {
    insert: (suggestions) => suggestions.acceptSelectedSuggestion(false, true),
    type: (focused) => focused.trigger('keyboard', 'outdent', null),
  })

  function addKey(
    keybinding: number,
    inserts: (typed: TypedWord) => boolean,
    actions: { insert(suggestions: Controller): void; type(focused: Monaco.editor.ICodeEditor): void },
  ) {
    const command = `xpp.keyWithSuggestions.${keybinding}`
    editor.registerCommand(command, () => {
      const focused = editor.getEditors().find((candidate) => candidate.hasTextFocus())
      const suggestions = focused && SuggestController.get(focused)
      const selected = suggestions?.widget.value.getFocusedItem()
      if (!focused || !suggestions || !selected) return
      const { item, index, model } = selected
      const { lineNumber, column } = focused.getPosition()!
      const line = focused.getModel()!.getLineContent(lineNumber)
      const typed = {
        before: line.slice(0, item.editStart.column - 1),
        word: line.slice(item.editStart.column - 1, column - 1).toLowerCase(),
        names: model.items.map(({ textLabel }) => textLabel.toLowerCase()),
        isOutdated: item.container.incomplete === true && item.position.column !== column,
      }
      if (index > 0 || inserts(typed)) {
        actions.insert(suggestions)
      } else {
        suggestions.cancelSuggestWidget()
        actions.type(focused)
      }
    })
    editor.addKeybindingRule({
      keybinding,
      command,
      when: 'textInputFocus && suggestWidgetVisible && suggestWidgetHasFocusedSuggestion',
    })
  }
}

/** New classes and macros are complete without being suggested. */
const BEFORE_UNKNOWN_NAME = /#\w+\.$|\b(?:class|interface)\s+$/i
/** Types of the platform's kernel, which have no element file and so are never suggested. */
const BUILT_IN_TYPES = new Set(
  `args array asciiio binary binaryio bindata clrinterop clrobject codeaccesspermission com comvariant comma7io commaio
  commatextio common connection containerclass dataentitydatasourceruntimecontext dataentityruntimecontext datetimeutil
  dictclass dictconfigurationkey dictenum dictfield dictfieldgroup dictindex dictlicensecode dictmap dictmethod
  dictrelation dictsecuritykey dicttable dicttablecollection dicttype dictview form formbuilddatasource formbuilddesign
  formdataobject formdatasource formdesign formlistcolumn formlistitem formobjectset formrun formtreeitem image imagelist
  interoppermission io list listenumerator listiterator map mapenumerator mapiterator menufunction object objectrun
  odbcconnection query querybuilddatasource querybuilddynalink querybuildfieldlist querybuildlink querybuildrange
  queryfilter querygroupbyfield queryhavingfilter queryorderbyfield queryrun random recordinsertlist recordlinklist
  recordsortedlist recordviewcache resultset runaspermission session set setenumerator setiterator
  sqlstatementexecutepermission sqlsystem statement struct textbuffer textio thread treenode treenodeiterator
  userconnection xapplication xargs xclassfactory xcompany xdataarea xglobal xinfo xmenufunction xppprepostargs xrecord
  xreftypes xsession xsyslastvalue xuserinfo
  accessright accesstype classid concurrencymodel dataareaid exception extendedtypeid fetchmode fieldid indexid joinmode
  menuitemtype rangestatus recid savedatapercompany sortorder tablegroup tableid tabletype timezone typeid types
  utilelementtype`.split(/\s+/),
)
/** The many classes for the controls of a form and for the arguments of its events. */
const BUILT_IN_CLASS = /^form(?:build)?\w*control$|eventargs$/
const MODIFIERS =
  'abstract|byref|const|delegate|display|edit|final|internal|private|protected|public|readonly|static'
const TYPES =
  '[A-Z]\\w*(?:\\.\\w+)*|anytype|boolean|container|date|guid|int|int64|real|str(?:\\s+\\d+)?|utcdatetime|var|void'
/** A type where a variable, parameter or method can be declared; the new name follows. Keywords are in lower case. */
const TYPE = `\\s*(?:(?:${MODIFIERS})\\s+)*(?:${TYPES})\\s+`
/** A declaration of several variables has the type only once, at the beginning of the line. */
const BEFORE_DECLARED_NAME = new RegExp(`(?:^|[(,])${TYPE}$|^${TYPE}(?:\\w+(?:\\s*=[^,()]*)?\\s*,\\s*)+$`)

/** Whether the word is incomplete and the best suggestion, which is the first one, continues it. */
function completesWord(typed: TypedWord): boolean {
  // A directive isn't suggested after the "#", only macros are.
  return !typed.isOutdated && continuesWord(typed) && !typed.before.endsWith('#') && !isComplete(typed)
}

/** Whether the word is incomplete. The best suggestion can be one that it abbreviates. */
function replacesIncompleteWord(typed: TypedWord): boolean {
  // A list for fewer letters has names that the word no longer stands for.
  return (!typed.isOutdated || continuesWord(typed)) && !isComplete(typed)
}

const continuesWord = ({ word, names }: TypedWord) => names[0]!.startsWith(word)

/** Whether the word is a known name, a keyword, a built-in type or a new name. */
function isComplete({ before, word, names }: TypedWord): boolean {
  if (names.includes(word) || BEFORE_UNKNOWN_NAME.test(before) || BEFORE_DECLARED_NAME.test(before))
    return true
  if (/(?:\.|::)\s*$/.test(before)) return false
  // Some words are keywords only in a query, whose beginning can be on an earlier line.
  const [token] = tokenizeXppLine(word, new XppLineState('code', 0)).tokens
  return (
    BUILT_IN_TYPES.has(word) ||
    BUILT_IN_CLASS.test(word) ||
    token?.scopes === 'keyword' ||
    token?.scopes === 'type'
  )
}
