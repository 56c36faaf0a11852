/*
 * Counts the events raised in the page for the Model menu and clicks entries of its title bar
 * version. The counters are kept on the window object, because they are installed by one probe and
 * read by another. Until they are installed, the reading probe returns null.
 */
import type { Probe } from '../probe-types'
import type { EventCounts, ModelMenuProbes } from '../records/model-menu'
import { queryAll } from './page-access'

declare global {
  interface Window {
    __modelMenuCounts?: EventCounts
  }
}

const MODEL_MENU = '.titlebar-menu-item[data-menu="model"]'

export const modelMenuTitleBar: Probe<ModelMenuProbes['modelMenuTitleBar']> = async (events) => {
  if (!document.querySelector(MODEL_MENU)) return { titlebarMenu: false }
  const counts: EventCounts = {}
  for (const name of events) {
    counts[name] = 0
    window.addEventListener(name, () => counts[name]!++)
  }
  window.__modelMenuCounts = counts
  return { titlebarMenu: true, labels: entryLabels().map(({ textContent }) => textContent) }
}

export const modelMenuClick: Probe<ModelMenuProbes['modelMenuClick']> = async (label) => {
  // The text is matched on the label, but the click goes to the entry around it.
  const entry = entryLabels()
    .find(({ textContent }) => textContent === label)
    ?.closest<HTMLElement>('.titlebar-menu-entry')
  entry?.click()
  return { clicked: Boolean(entry) }
}

export const modelMenuCounts: Probe<ModelMenuProbes['modelMenuCounts']> = async () => ({
  counts: window.__modelMenuCounts ?? null,
})

const entryLabels = () => queryAll(`${MODEL_MENU} .titlebar-menu-entry-label`)
