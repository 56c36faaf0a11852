import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { claimFocus } from '../dom/focus-claim'
import { h } from '../dom/h'
import { isLeaving } from '../dom/is-leaving'

interface InlineNameOptions {
  text: string
  ariaLabel: string
  className?: string
  /**
   * Stores the name, or tells the user why not and returns false. The field then stays open with what was typed, unless the
   * user has left it.
   */
  accept(name: string): Promise<boolean>
  /**
   * Replaces the field, which has ended with a stored name or with none. `byKey` means that the user expects the focus
   * there, and not where they have clicked.
   */
  onEnd(name: string | null, byKey: boolean): void
}

/**
 * A field in the place of a row's name. Enter stores the name, as does leaving the field; Escape, an empty and an
 * unchanged name end it. While another window is active, it stays as it is.
 */
export function createInlineNameField({ text, ariaLabel, className = '', accept, onEnd }: InlineNameOptions) {
  /** Whether a name is being stored, or the field has ended. */
  let isClosed = false
  const input = h('input', {
    className,
    value: text,
    spellcheck: false,
    ariaLabel,
    onblur: () => isLeaving(input) && void store(false).catch(reportUnexpected),
    onkeydown(event) {
      event.stopPropagation()
      if (event.isComposing || !['Enter', 'Escape'].includes(event.key)) return
      // Otherwise the key press would also act on the row that receives the focus.
      event.preventDefault()
      if (event.key === 'Enter') void store(true).catch(reportUnexpected)
      else end(null, true)
    },
  })
  return input

  async function store(byKey: boolean) {
    if (isClosed) return
    const name = input.value.trim()
    if (!name || name === text) return end(null, byKey)
    isClosed = true
    // What is typed next is meant for what the name is given to.
    const claim = byKey ? claimFocus() : undefined
    let isAccepted = false
    try {
      isAccepted = await accept(name)
    } finally {
      if (!isAccepted) {
        claim?.cancel()
        isClosed = !input.isConnected
        // The row may have moved away from under a field that the user has left.
        if (!byKey || isLeaving(input)) end(null, !isLeaving(input))
      }
    }
    if (!isAccepted) return
    if (claim) claim.give(() => onEnd(name, true))
    else onEnd(name, false)
  }

  function end(name: string | null, byKey: boolean) {
    if (isClosed) return
    isClosed = true
    onEnd(name, byKey)
  }
}
