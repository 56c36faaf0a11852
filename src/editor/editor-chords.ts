import { matchesChord } from '@tarn-forge/common/chord'
import { StandaloneServices } from 'monaco-editor/editor/standalone/browser/standaloneServices.js'
import { IKeybindingService } from 'monaco-editor/platform/keybinding/common/keybinding.js'

/** Whether the code editor has a two-key shortcut that begins with Ctrl+K and ends with this key. */
export function endsEditorChord(event: KeyboardEvent): boolean {
  const keybindings = StandaloneServices.get(IKeybindingService).getKeybindings()
  return keybindings.some(({ resolvedKeybinding }) => {
    const [first, second] = resolvedKeybinding?.getLabel()?.split(' ') ?? []
    return first === 'Ctrl+K' && second !== undefined && matchesChord(event, second)
  })
}
