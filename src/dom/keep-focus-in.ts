/** Runs an update that may remove the focused element. The focus then moves to `element`, not to <body>. */
export function keepFocusIn(element: HTMLElement, update: () => void): void {
  const hadFocus = element.contains(document.activeElement)
  update()
  if (hadFocus && !element.contains(document.activeElement)) element.focus({ preventScroll: true })
}
