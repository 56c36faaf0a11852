import { createDebounce } from '@tarn-forge/common/debounce'
import { readStored, writeStored } from '../dom/local-storage'

const STORAGE_KEY = 'tarn-forge.scm.height'
const SAVE_DELAY_MS = 500

/**
 * Gives the section the height that it had before the page was loaded, so that it doesn't push the view above it when
 * its content arrives. Returns a function that releases the height.
 */
export function reserveLastHeight(section: HTMLDetailsElement): () => void {
  let isReserved = true
  section.style.minHeight = `min(${Number(readStored(STORAGE_KEY))}px, 45%)`
  const save = createDebounce(() => {
    if (section.open && section.offsetHeight > 0) writeStored(STORAGE_KEY, `${section.offsetHeight}`)
  }, SAVE_DELAY_MS)
  new ResizeObserver(() => isReserved || save.schedule()).observe(section)
  return () => {
    isReserved = false
    section.style.minHeight = ''
  }
}
