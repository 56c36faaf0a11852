import type { NodeOrigin } from './document'

export interface CanvasSearchQuery {
  /** In lower case. */
  text: string
  origin?: 'customization' | 'extension'
}

export interface CanvasSearchItem {
  name: string
  typeLabel: string
  origin?: NodeOrigin
}

/** The prefix "c:" limits a search to customized nodes, and "e:" to the nodes of extensions. */
export function parseCanvasSearchQuery(searchText: string): CanvasSearchQuery {
  const text = searchText.trim().toLowerCase()
  if (!/^[ce]:/.test(text)) return { text }
  return { text: text.slice(2).trim(), origin: text.startsWith('c') ? 'customization' : 'extension' }
}

export function matchesCanvasSearch({ text, origin }: CanvasSearchQuery, item: CanvasSearchItem): boolean {
  if (origin && origin !== item.origin) return false
  return item.name.toLowerCase().includes(text) || item.typeLabel.toLowerCase().includes(text)
}
