/*
 * Turns the actions of the focused editor into palette commands. The result describes the editor
 * at the moment of the call, so it must be built again after the focus or the document changes.
 */
import { StandaloneServices } from 'monaco-editor/editor/standalone/browser/standaloneServices.js'
import { IKeybindingService } from 'monaco-editor/platform/keybinding/common/keybinding.js'
import type { CommandSpec } from '../commands/command-registry'
import type { EditorGroups } from '../editor/editor-groups'
import { EDITOR_CATEGORY } from './rank-commands'

export const PALETTE_TITLE = 'Command Palette'

/** Returns the actions that the focused editor supports now, except those that are also registered as commands. */
export function listEditorCommands(
  editorGroups: Pick<EditorGroups, 'focusedEditor' | 'runAction'>,
  registered: readonly CommandSpec[],
): CommandSpec[] {
  const editor = editorGroups.focusedEditor()
  if (!editor.getModel()) return []
  const keybindings = StandaloneServices.get(IKeybindingService)
  // Both sides are compared without the prefix, so a registered "X++: Format" hides an action
  // labelled "Format". The palette's own title is included so that the palette doesn't offer
  // itself.
  const known = new Set([PALETTE_TITLE, ...registered.map(({ title }) => withoutPrefix(title))])
  return editor.getSupportedActions().flatMap(({ id, label }) =>
    known.has(withoutPrefix(label))
      ? []
      : {
          id,
          title: label,
          category: EDITOR_CATEGORY,
          keybinding: keybindings.lookupKeybinding(id)?.getLabel() ?? undefined,
          run: () => editorGroups.runAction(id),
        },
  )
}

const withoutPrefix = (title: string) => title.replace(/^X\+\+: /, '')
