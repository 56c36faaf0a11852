/**
 * Returns page script that declares `painted`, `pause`, `until` and `timed`. `until` checks its condition whenever
 * something changes inside the element that the selector finds.
 */
export const pageTimers = (selector: string) => `
  const painted = () => new Promise((resolve) => requestAnimationFrame(() => {
    const { port1, port2 } = new MessageChannel()
    port1.onmessage = resolve
    port2.postMessage(null)
  }))
  const pause = (ms) => new Promise((resolve) => setTimeout(resolve, ms))
  const until = (condition) => new Promise((resolve, reject) => {
    const check = () => condition() && (observer.disconnect(), resolve())
    const observer = new MutationObserver(check)
    observer.observe(document.querySelector('${selector}'), { subtree: true, childList: true, characterData: true })
    setTimeout(reject, 20_000, new Error('timed out waiting for: ' + condition))
    check()
  })
  const timed = async (work) => {
    // A real click happens at a random point between two frames.
    await pause(100 + Math.random() * 16)
    const start = performance.now()
    await work()
    await painted()
    return performance.now() - start
  }
`
