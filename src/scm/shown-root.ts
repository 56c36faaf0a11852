export type ShownRoot = ReturnType<typeof createShownRoot>

/**
 * The top folder of the repository that a panel shows. Pass `signal` to every question about that repository, and read
 * it before waiting for anything: the question closes when another repository is shown.
 */
export function createShownRoot() {
  let root = ''
  let controller = new AbortController()
  return {
    get root() {
      return root
    },
    get signal() {
      return controller.signal
    },
    show(newRoot: string) {
      if (newRoot === root) return
      root = newRoot
      controller.abort()
      controller = new AbortController()
    },
  }
}
