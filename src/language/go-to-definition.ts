import type * as Monaco from 'monaco-editor/editor.js'
import type { CodeEditor } from '../editor/editor-types'

/**
 * The workbench's name for the code editor's own action, which has the key F12, the row of the context menu, and
 * Ctrl with a click.
 */
export function installGoToDefinitionAction(editor: CodeEditor): void {
  editor.addAction({
    id: 'xpp.goToDefinition',
    label: 'Go to Definition',
    run: () => editor.trigger('xpp.goToDefinition', 'editor.action.revealDefinition', null),
  })
}

/** Where a link, a definition or a reference leads to: by itself the code editor stays in its document. */
export function setGoToDefinitionOpener(
  { editor, KeyCode, KeyMod }: typeof Monaco,
  openPlace: (uri: string, line: number, column: number) => Promise<void>,
): void {
  // Made for a browser's tab, where F12 is taken; the context menu would show it instead of F12.
  editor.addKeybindingRule({
    keybinding: KeyMod.CtrlCmd | KeyCode.F12,
    command: '-editor.action.revealDefinition',
  })
  editor.registerEditorOpener({
    async openCodeEditor(source, resource, place) {
      if (source.getModel()?.uri.toString() === resource.toString()) return false
      const { lineNumber, column } =
        place && 'startLineNumber' in place
          ? { lineNumber: place.startLineNumber, column: place.startColumn }
          : (place ?? { lineNumber: 1, column: 1 })
      await openPlace(resource.toString(), lineNumber, column)
      return true
    },
  })
}
