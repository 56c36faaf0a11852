// Lets the view that has the focus handle a menu row, such as Undo, in place of the code editor.

/** The actions of one view, by menu channel. Returning false leaves the row to its usual handler. */
export type ViewCommands = Readonly<Record<string, () => unknown>>

const commandsByView = new WeakMap<Element, ViewCommands>()

/** The actions apply while the focus is in `view`, for the keys as well as for the menu. */
export function handleWhileFocused(view: HTMLElement, commands: ViewCommands): void {
  commandsByView.set(view, commands)
}

/** Returns whether the innermost focused view that has an action for this menu channel ran it. */
export function runInFocusedView(channel: string): boolean {
  for (let element = document.activeElement; element; element = element.parentElement) {
    const command = commandsByView.get(element)?.[channel]
    if (command) return command() !== false
  }
  return false
}
