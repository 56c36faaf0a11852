/**
 * Shows the state that the host has now, and then every one that it pushes; `isNews` tells them apart. A response that
 * arrives after a push is older than that, and is dropped. Resolves when the first state is shown.
 */
export async function followState<State>(
  read: () => Promise<State>,
  onChange: (listener: (state: State) => void) => unknown,
  show: (state: State, isNews: boolean) => void,
): Promise<void> {
  let hasNews = false
  onChange((state) => {
    hasNews = true
    show(state, true)
  })
  const state = await read()
  if (!hasNews) show(state, false)
}
