import { listen } from './listen'

const otherWindows = new BroadcastChannel('tarn-forge.focused-window')
let isLast = true

listen(window, 'focus', claim)
otherWindows.onmessage = () => {
  isLast = false
}
claim()

function claim() {
  isLast = true
  otherWindows.postMessage(null)
}

/** Whether this window has the focus or, while another program has it, was the last one of ours to have it. */
export const wasFocusedLast = () => isLast
