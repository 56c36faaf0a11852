/** Returns a function that requests `run` before the next paint; any number of calls within a frame run it once. */
export function oncePerFrame(run: () => void): () => void {
  let isRequested = false
  return () => {
    if (isRequested) return
    isRequested = true
    requestAnimationFrame(() => {
      isRequested = false
      run()
    })
  }
}
