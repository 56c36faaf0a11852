/*
 * Turns a tree of form preview nodes into boxes drawn inside one another, either as a scrolling
 * list with a selection or as a plain nested `ul`. For the list, the tree is flattened into
 * regions with pixel positions, which the virtual list draws as siblings. A pick leaves through
 * `anchors.select`, and the selection comes back through `show`, which has to find the region
 * again by its node id and the remembered key.
 */
import './wireframe.css'
import type { FormPreviewNode } from '@tarn-forge/xml-metadata/designer/form-records'
import { classNames } from '../dom/class-names'
import { h } from '../dom/h'
import { createVirtualList, ROW_HEIGHT, type VirtualItem } from './virtual-list'

/** Links regions to the caller's nodes. */
export interface WireframeAnchors {
  /**
   * Without an id, the region is drawn but can't be selected.
   */
  nodeIdOf(nodeName: string): string | undefined
  select(nodeId: string): void
}

export interface Wireframe {
  readonly element: HTMLElement
  show(preview: FormPreviewNode, selectedNodeId?: string): void
  revealSelected(): void
}

interface Region extends VirtualItem {
  box: FormPreviewNode
  depth: number
  nodeId: string | undefined
}

const BORDERS = 2
const GAP = 4
const TALL_REGION = 1000

/** Draws a form as nested, labelled regions. It scrolls, so the caller must limit its height. */
export function createWireframe(anchors: WireframeAnchors): Wireframe {
  let shownPreview: FormPreviewNode | undefined
  let regions: Region[] = []
  /** Several regions can have one name; this is the one that the user picked last. */
  let pickedKey: string | undefined

  const list = createVirtualList<Region>({
    label: 'Form preview',
    render(element, { box, depth, height, nodeId }) {
      const label = element.firstElementChild ?? element.appendChild(h('div', { className: 'row' }))
      // The two spans together hold exactly the label, so an equal text means that they can stay.
      if (label.textContent !== box.label) label.replaceChildren(...labelParts(box))
      label.setAttribute('title', box.label)
      // This drops the `pinned` and `selected` classes too; the virtual list sets them again after
      // each `render`.
      element.className = classNames(
        'wireframe-region',
        box.children.length === 0 && 'leaf',
        height > TALL_REGION && 'tall',
      )
      element.dataset.kind = box.kind
      element.dataset.nodeId = nodeId ?? ''
      element.ariaLevel = `${depth + 1}`
      element.style.setProperty('--depth', `${depth}`)
    },
    activate: pick,
    onClick(region, target, element) {
      // Only the row inside the box picks it, not the box's own empty area.
      if (target !== element) pick(region)
    },
  })
  list.element.classList.add('wireframe')

  return {
    element: list.element,
    show(preview, selectedNodeId) {
      // Compared by identity: a preview changed in place keeps its old regions, and node ids are
      // asked for only here.
      if (preview !== shownPreview) regions = layOut(preview, anchors)
      shownPreview = preview
      // Without the first condition, having no selection would match every region that has no id.
      const matches = regions.filter(({ nodeId }) => nodeId !== undefined && nodeId === selectedNodeId)
      const selected = matches.find(({ key }) => key === pickedKey) ?? matches.at(-1)
      list.show(regions, regions[0]!.height, selected?.key)
    },
    revealSelected: list.revealSelected,
  }

  function pick({ key, nodeId }: Region) {
    if (nodeId === undefined) return
    // Set before `select`, which may lead straight to a `show` that reads it.
    pickedKey = key
    anchors.select(nodeId)
  }
}

/** Splits a label such as "Grid (MainGrid)" before the name. */
function labelParts({ label, nodeName }: FormPreviewNode): HTMLElement[] {
  // "Grid (MainGrid)" gives "Grid " and "(MainGrid)"; a label without that ending goes whole into
  // the second span.
  const name = `(${nodeName})`
  const type = label.endsWith(name) ? label.slice(0, -name.length) : ''
  return [
    h('span', { className: 'row-text' }, type),
    h('span', { className: 'row-text' }, label.slice(type.length)),
  ]
}

/** Draws a few regions as nested lists that take the height they need. */
export function createWireframePicture(boxes: FormPreviewNode[]): HTMLElement {
  const items = boxes.map(({ kind, label, children }) => {
    const isLeaf = children.length === 0
    const item = h(
      'li',
      { className: classNames('wireframe-region', isLeaf && 'leaf') },
      h('div', { className: 'row', title: label }, h('span', { className: 'row-text' }, label)),
      ...(isLeaf ? [] : [createWireframePicture(children)]),
    )
    item.dataset.kind = kind
    return item
  })
  return h('ul', { className: 'wireframe-picture' }, ...items)
}

/** Returns the regions depth-first, so that children are drawn over their parent. */
function layOut(preview: FormPreviewNode, anchors: WireframeAnchors): Region[] {
  const regions: Region[] = []
  const place = (box: FormPreviewNode, depth: number, top: number) => {
    const nodeId = box.nodeName === undefined ? undefined : anchors.nodeIdOf(box.nodeName)
    const height = ROW_HEIGHT + BORDERS
    const region = {
      key: `${regions.length}`,
      top,
      height,
      selectable: nodeId !== undefined,
      box,
      depth,
      nodeId,
    }
    regions.push(region)
    // The region is already in the list and grows as its children are placed. With two leaves it
    // starts at 24, puts them at offsets 24 and 52, and ends at 80 + 4 = 84.
    for (const child of box.children) region.height += place(child, depth + 1, top + region.height) + GAP
    if (box.children.length > 0) region.height += GAP
    return region.height
  }
  place(preview, 0, 0)
  return regions
}
