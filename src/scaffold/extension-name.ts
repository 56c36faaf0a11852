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
  void propose()
  return { isShown }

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
  }
}
