/** Whether the key types a character, and isn't a shortcut. On Windows, AltGr also counts as Ctrl and Alt. */
export function isCharacter(event: KeyboardEvent): boolean {
  const isChord = (event.ctrlKey || event.altKey || event.metaKey) && !event.getModifierState('AltGraph')
  return event.key.length === 1 && !isChord
}
