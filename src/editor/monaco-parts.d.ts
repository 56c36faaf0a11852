// Declarations for Monaco modules that ship without types.

declare module 'monaco-editor/base/common/uri.js' {
  export { Uri as URI } from 'monaco-editor/editor.js'
}

/**
 * Re-exports the public class, so that a `Selection` from this path has the same type as one from
 * the main entry.
 */
declare module 'monaco-editor/editor/common/core/selection.js' {
  export { Selection } from 'monaco-editor/editor.js'
}

declare module 'monaco-editor/languages/definitions/xml/xml.js' {
  import type { languages } from 'monaco-editor/editor.js'

  // Goes to `setLanguageConfiguration`, while `language` goes to `setMonarchTokensProvider`.
  export const conf: languages.LanguageConfiguration
  export const language: languages.IMonarchLanguage
}

declare module 'monaco-editor/languages/features/json/tokenization.js' {
  import type { languages } from 'monaco-editor/editor.js'

  // Without `supportComments`, comments in the JSON don't get comment tokens.
  export function createTokenizationSupport(supportComments: boolean): languages.TokensProvider
}

declare module 'monaco-editor/editor/standalone/browser/standaloneServices.js' {
  import type { ServiceId } from 'monaco-editor/editor/common/services/resolverService.js'

  // Returns the instance that the editors of the page share. T is inferred from the identifier.
  export const StandaloneServices: { get<T>(id: ServiceId<T>): T }
}

declare module 'monaco-editor/platform/keybinding/common/keybinding.js' {
  import type { ServiceId } from 'monaco-editor/editor/common/services/resolverService.js'

  interface ResolvedKeybinding {
    /** For example "Ctrl+K Ctrl+C". */
    getLabel(): string | null
  }
  export const IKeybindingService: ServiceId<{
    /**
     * Undefined for a command that has no keys.
     */
    lookupKeybinding(commandId: string): ResolvedKeybinding | undefined
    /**
     * An entry can lack its resolved keys, so callers have to check before they ask for a label.
     */
    getKeybindings(): readonly { resolvedKeybinding?: ResolvedKeybinding }[]
  }>
}

declare module 'monaco-editor/platform/label/common/label.js' {
  import type { ServiceId } from 'monaco-editor/editor/common/services/resolverService.js'
  import type { Uri } from 'monaco-editor/editor.js'

  export const ILabelService: ServiceId<{ getUriLabel(resource: Uri): string }>
}

declare module 'monaco-editor/platform/storage/common/storage.js' {
  import type { ServiceId } from 'monaco-editor/editor/common/services/resolverService.js'

  export const IStorageService: ServiceId<{
    /**
     * `scope` and `target` are values of Monaco's numeric enums `StorageScope` and
     * `StorageTarget`. They are plain numbers here, so the compiler doesn't notice if the two are
     * swapped.
     */
    store(key: string, value: string, scope: number, target: number): void
  }>
}

declare module 'monaco-editor/editor/common/services/resolverService.js' {
  import type { editor, Uri } from 'monaco-editor/editor.js'

  /** Identifies one of Monaco's internal services. */
  export interface ServiceId<T> {
    /**
     * Ties the identifier to its service. Without a member that uses T, all identifiers would have
     * the same structure, and T could not be inferred from them.
     */
    type: T
  }
  export interface TextModelReference {
    object: { textEditorModel: editor.ITextModel | null }
    /**
     * Whoever requested the reference has to call this when the model is no longer needed.
     */
    dispose(): void
  }
  export const ITextModelService: ServiceId<{
    createModelReference(resource: Uri): Promise<TextModelReference>
  }>
}

declare module 'monaco-editor/editor/contrib/find/browser/findModel.js' {
  import type { editor, IRange } from 'monaco-editor/editor.js'

  export class FindModelBoundToEditorModel {
    /**
     * Names with an underscore are internal to Monaco. The compiler checks uses only against this
     * declaration, so a member that a Monaco update renames still compiles and is missing at run
     * time.
     */
    _editor: editor.ICodeEditor
    /**
     * Searches the whole text if `findScopes` is null. `captureMatches` adds the groups of a
     * regular expression to each match, and `limit` is the highest number of matches returned.
     */
    _findMatches(findScopes: IRange[] | null, captureMatches: boolean, limit: number): editor.FindMatch[]
    /**
     * Takes no scopes, because it replaces in the text as a whole instead of match by match.
     */
    _largeReplaceAll(): void
    _regularReplaceAll(findScopes: IRange[] | null): void
    selectAllMatches(): void
  }
}

declare module 'monaco-editor/editor/common/model/indentationGuesser.js' {
  /** Lines are numbered from 1. */
  interface Lines {
    getLineCount(): number
    getLineLength(line: number): number
    getLineContent(line: number): string
    /**
     * `index` counts from 0, unlike `line`.
     */
    getLineCharCode(line: number, index: number): number
  }

  // The defaults are returned where the lines don't show a clear indentation. Any object with the
  // four methods of `Lines` will do, so no text model is needed.
  export function guessIndentation(
    lines: Lines,
    defaultTabSize: number,
    defaultInsertSpaces: boolean,
  ): { insertSpaces: boolean; tabSize: number }
}

declare module 'monaco-editor/editor/contrib/codelens/browser/codeLensCache.js' {
  import type { ServiceId } from 'monaco-editor/editor/common/services/resolverService.js'
  import type { editor, languages } from 'monaco-editor/editor.js'

  interface CodeLensModel {
    lenses: { symbol: languages.CodeLens }[]
  }

  /** The last known lenses of documents. An editor shows them until the provider has returned the current ones. */
  export const ICodeLensCache: ServiceId<{
    /**
     * Undefined if no lenses are known for the document.
     */
    get(model: editor.ITextModel): CodeLensModel | undefined
    put(model: editor.ITextModel, lenses: CodeLensModel): void
  }>
}

declare module 'monaco-editor/editor/contrib/codelens/browser/codelensWidget.js' {
  import type { editor } from 'monaco-editor/editor.js'

  export interface ViewZoneLayout {
    /**
     * Has to be called after `afterLineNumber` of a zone has changed, because the editor reads the
     * new place only then.
     */
    layoutZone(id: string): void
  }
  /** The lenses above one line. All of these methods are called for every lens of the document after each edit. */
  export class CodeLensWidget {
    /**
     * Makes `new CodeLensWidget()` a type error, as only Monaco creates widgets.
     */
    private constructor()
    _editor: editor.ICodeEditor
    _viewZone: { afterLineNumber: number }
    isValid(): boolean
    getLineNumber(): number
    update(viewZones: ViewZoneLayout): void
  }
}

declare module 'monaco-editor/editor/contrib/gotoSymbol/browser/referencesModel.js' {
  import type { languages } from 'monaco-editor/editor.js'

  /** What the references list shows. */
  export const ReferencesModel: {
    /**
     * Compares like a callback of `sort`: a negative result puts `a` first. It is a static method
     * of Monaco's class, hence the object type.
     */
    _compareReferences(a: languages.Location, b: languages.Location): number
  }
}

declare module 'monaco-editor/editor/contrib/suggest/browser/suggestController.js' {
  import type { editor, IPosition, languages } from 'monaco-editor/editor.js'

  interface CompletionItem {
    textLabel: string
    /** Where the list was requested. */
    position: IPosition
    /** Where the word begins that the suggestion replaces. */
    editStart: IPosition
    container: languages.CompletionList
  }

  export interface SuggestController {
    /**
     * Monaco creates the widget lazily, so reading `value` can be what creates it.
     */
    widget: {
      value: {
        /**
         * Undefined while no suggestion has the focus in the list.
         */
        getFocusedItem():
          | { item: CompletionItem; index: number; model: { items: CompletionItem[] } }
          | undefined
      }
    }
    /**
     * `alternativeOverwriteConfig` swaps inserting and replacing compared with the editor's
     * setting for suggestions.
     */
    acceptSelectedSuggestion(keepAlternativeSuggestions: boolean, alternativeOverwriteConfig: boolean): void
    cancelSuggestWidget(): void
  }
  // Shares its name with the interface above: one is the value, the other the type. The result is
  // null for an editor without this contribution.
  export const SuggestController: { get(editor: editor.ICodeEditor): SuggestController | null }
}

declare module 'monaco-editor/editor/browser/editorExtensions.js' {
  import type { editor } from 'monaco-editor/editor.js'

  interface EditorAction {
    readonly id: string
    /**
     * The accessor gives access to services only until the call returns, so an action can't use it
     * after an `await`.
     */
    run(accessor: unknown, editor: editor.ICodeEditor, args: unknown): void | Promise<void>
  }
  /** The actions that every editor has. */
  export const EditorExtensionsRegistry: { getEditorActions(): Iterable<EditorAction> }
}

declare module 'monaco-editor/editor/contrib/message/browser/messageController.js' {
  import type { editor, IPosition } from 'monaco-editor/editor.js'

  export const MessageController: {
    get(
      editor: editor.ICodeEditor,
    ): { showMessage(message: string, position: IPosition): void; closeMessage(): void } | null
  }
}

declare module 'monaco-editor/editor/browser/config/tabFocus.js' {
  /** Whether Tab moves the focus out of the editors. */
  export const TabFocus: {
    /**
     * One mode for all editors of the page, not an option of each.
     */
    getTabFocusMode(): boolean
    /**
     * Returns nothing by this declaration, so a listener can't be removed again and should be
     * added only once.
     */
    onDidChangeTabFocus(listener: (movesFocus: boolean) => void): void
  }
}

declare module 'monaco-editor/editor/contrib/gotoError/browser/gotoError.js' {
  import type { editor } from 'monaco-editor/editor.js'

  /** Shows the box with the message of a problem. */
  export const MarkerController: {
    /**
     * `focusEditor` tells whether the text gets the focus when the box closes.
     */
    get(editor: editor.ICodeEditor): { close(focusEditor: boolean): void } | null
  }
}
