import { createDebounce } from '@tarn-forge/common/debounce'

const STORAGE_KEY = 'tarn-forge.scm.height'
const SAVE_DELAY_MS = 500

/**
 * Gives the section the height that it had before the page was loaded, so that it doesn't push the view above it when
 * its content arrives. Returns a function that releases the height.
 */
export function reserveLastHeight(section: HTMLDetailsElement): () => void {
  let isReserved = true
  section.style.minHeight = `min(${Number(readStored())}px, 45%)`
  const save = createDebounce(() => {
    if (section.open && section.offsetHeight > 0) store(section.offsetHeight)
  }, SAVE_DELAY_MS)
  new ResizeObserver(() => isReserved || save.schedule()).observe(section)
  return () => {
    isReserved = false
    section.style.minHeight = ''
  }
}

function readStored() {
  try {
    return localStorage.getItem(STORAGE_KEY)
  } catch {
    return null
  }
}

function store(height: number) {
  try {
    localStorage.setItem(STORAGE_KEY, `${height}`)
  } catch {
    // Storage is full or disabled, so the section grows after the next start.
  }
}
