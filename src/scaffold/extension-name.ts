import { createDebounce } from '@tarn-forge/common/debounce'
import { createLatest } from '@tarn-forge/common/latest'
import type { ScaffoldKind } from '@tarn-forge/scaffolding/extension-kinds'
import { bridge } from '../bridge'

const DEBOUNCE_MS = 200

/** Fills in the first free name for the target, unless there is a name already. */
export function proposeExtensionName(kind: ScaffoldKind, target: HTMLInputElement, name: HTMLInputElement) {
  let proposed = ''
  const latest = createLatest()
  const debounce = createDebounce(() => void propose(), DEBOUNCE_MS)
  target.addEventListener('input', () => {
    // A name for the previous target must not be used.
    if (isShown()) name.value = ''
    debounce.schedule()
  })
  name.addEventListener('focus', selectProposal)
  name.addEventListener('mousedown', (event) => {
    if (document.activeElement === name || !isShown()) return
    // The press would otherwise replace the selection by a caret.
    event.preventDefault()
    name.focus()
  })
  void propose()
  return { isShown }

  /** What the user types must replace the proposal instead of being added to it. */
  function selectProposal() {
    if (isShown()) name.select()
  }

  function isShown() {
    return name.value === proposed
  }

  async function propose() {
    const isCurrent = latest.begin()
    const targetName = target.value.trim()
    // Without a proposal the host chooses the name.
    const found = targetName ? await bridge.scaffold.proposeName(kind, targetName).catch(() => '') : ''
    if (!isCurrent() || name.value !== '') return
    name.value = proposed = found
    if (document.activeElement === name) selectProposal()
  }
}
