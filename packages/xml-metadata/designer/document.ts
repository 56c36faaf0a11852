import type { XmlNode } from '../object-tree'

/** Identifies the element that a document edits. */
export interface DesignerMeta {
  targetKind: 'table' | 'enum' | 'edt' | 'form'
  targetElementName: string
  model: string
  module: string
}

/** What the caller knows of an element before its file is read. The name in the file takes precedence. */
export type OpenMeta = Omit<DesignerMeta, 'targetKind'>

export type PropertyValue = string | number | boolean

/** Property values by XML element name. A missing key is an unset property. */
export type PropertyBag = Record<string, PropertyValue>
/** New values of some properties; those that are undefined are removed. */
export type PropertyChanges = Record<string, PropertyValue | undefined>

export type DockStyle = 'none' | 'fill' | 'top' | 'bottom' | 'left' | 'right'

export interface NodeAnchor {
  top: boolean
  right: boolean
  bottom: boolean
  left: boolean
}

export interface NodeBounds {
  x: number
  y: number
  width: number
  height: number
}

export type NodeGeometry =
  { mode: 'docked'; dock: DockStyle; anchor: NodeAnchor } | { mode: 'absolute'; bounds: NodeBounds }

/** "customization" is a base node that was edited in the open session. */
export type NodeOrigin = 'base' | 'customization' | 'extension'

export interface CanvasNode {
  id: string
  /** A widget's type key, or "opaque" for an element that no widget models. */
  type: string
  parentId: string | null
  children: string[]
  geometry: NodeGeometry
  zIndex: number
  properties: PropertyBag
  /**
   * The XML that `properties` doesn't model, kept so that a save writes it back unchanged. `order` has the tags of all
   * children, if there are some whose place only the file shows, such as properties of a newer version.
   */
  opaque?: { originalType: string; raw: XmlNode; order?: string[] }
  /** Defaults to "base". */
  origin?: NodeOrigin
  /** The name of the extension that added the node. */
  sourceExtension?: string
  /** The keys of the properties that an extension set on a base node. */
  extensionProperties?: string[]
}

export interface CanvasDocument {
  schemaVersion: 1
  meta: DesignerMeta
  nodes: Record<string, CanvasNode>
  rootIds: string[]
}

const NEUTRAL_ANCHOR: NodeAnchor = Object.freeze({
  top: false,
  right: false,
  bottom: false,
  left: false,
})

/** The geometry of every node that isn't placed absolutely. Shared: replace a geometry, never modify it. */
export const NEUTRAL_GEOMETRY: NodeGeometry = Object.freeze({
  mode: 'docked',
  dock: 'none',
  anchor: NEUTRAL_ANCHOR,
})

/** The property keys that an absolute geometry owns. */
export const BOUNDS_KEYS = { Left: 'x', Top: 'y', Width: 'width', Height: 'height' } as const

/** The key of the data sources among a form design's properties. */
export const DATA_SOURCES_KEY = 'DataSources'

export function createEmptyDocument(meta: DesignerMeta): CanvasDocument {
  return { schemaVersion: 1, meta, nodes: {}, rootIds: [] }
}
