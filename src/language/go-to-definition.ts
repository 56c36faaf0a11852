import type * as Monaco from 'monaco-editor/editor.js'
import type { EditorGroups } from '../editor/editor-groups'
import { isUnopenedLink, showUnopenedEnvironment } from './unopened-environment'

/**
 * Adds "xpp.goToDefinition" as an alias of Monaco's built-in action, which already provides F12, the context
 * menu item and Ctrl+click.
 */
export function installGoToDefinitionAction(editorGroups: Pick<EditorGroups, 'addEditorAction'>): void {
  editorGroups.addEditorAction({
    id: 'xpp.goToDefinition',
    label: 'Go to Definition',
    run: (editor) => editor.trigger('xpp.goToDefinition', 'editor.action.revealDefinition', null),
  })
}

/** Opens definitions and references that are in other files. By default Monaco stays in the current document. */
export function setGoToDefinitionOpener(
  { editor, KeyCode, KeyMod }: typeof Monaco,
  openLocation: (uri: string, line: number, column: number) => Promise<void>,
): void {
  // Monaco adds Ctrl+F12 for browsers that reserve F12. Remove it so that the context menu shows F12.
  editor.addKeybindingRule({
    keybinding: KeyMod.CtrlCmd | KeyCode.F12,
    command: '-editor.action.revealDefinition',
  })
  // After a name with several definitions, Monaco would use F12 for the next of them, even on another name, and
  // Escape to end that mode.
  editor.addKeybindingRules([
    { keybinding: KeyCode.F12, command: '-editor.gotoNextSymbolFromResult' },
    { keybinding: KeyCode.Escape, command: '-editor.gotoNextSymbolFromResult.cancel' },
  ])
  editor.registerEditorOpener({
    async openCodeEditor(source, resource, target) {
      if (source.getModel()?.uri.toString() === resource.toString()) return false
      if (isUnopenedLink(resource)) {
        showUnopenedEnvironment(resource)
        return true
      }
      const { lineNumber, column } =
        target && 'startLineNumber' in target
          ? { lineNumber: target.startLineNumber, column: target.startColumn }
          : (target ?? { lineNumber: 1, column: 1 })
      await openLocation(resource.toString(), lineNumber, column)
      return true
    },
  })
}
