import { refuse } from '@tarn-forge/common/ipc-result'
import type { CanvasDocument } from '../document'
import { APPLIED, type DesignerResult } from '../result'
import { findNode, isInSubtree, OPAQUE_TYPE } from './form-nodes'
import { AX_FORM_WIDGETS, FORM_DESIGN_WIDGET, type FormWidget } from './form-widgets'

export interface WidgetRegistry {
  /** A widget with a known type key replaces the old one and keeps its position. */
  register(widget: FormWidget): void
  get(typeKey: string): FormWidget | undefined
  has(typeKey: string): boolean
  list(): FormWidget[]
}

export type DropIntent =
  | { kind: 'move' | 'resize'; nodeId: string }
  | { kind: 'palette-create'; widgetType: string; target: DropTarget }
  | { kind: 'reparent'; nodeId: string; target: DropTarget }

interface DropTarget {
  /** Null is the top level. */
  containerId: string | null
}

export function createWidgetRegistry(widgets: FormWidget[] = []): WidgetRegistry {
  const byType = new Map(widgets.map((widget) => [widget.typeKey, widget]))
  return {
    register: (widget) => void byType.set(widget.typeKey, widget),
    get: (typeKey) => byType.get(typeKey),
    has: (typeKey) => byType.has(typeKey),
    list: () => [...byType.values()],
  }
}

export function createFormDesignerRegistry(extraWidgets: FormWidget[] = []): WidgetRegistry {
  return createWidgetRegistry([...AX_FORM_WIDGETS, FORM_DESIGN_WIDGET, ...extraWidgets])
}

export function canContain({ container }: FormWidget, child: Pick<FormWidget, 'typeKey'>): boolean {
  const { acceptsChildren, accepts = 'any' } = container
  return acceptsChildren && (accepts === 'any' || accepts.includes(child.typeKey))
}

/** An opaque control fits only into the containers that accept every widget. */
export function containerAccepts(
  registry: WidgetRegistry,
  containerType: string,
  childType: string,
): boolean {
  const container = registry.get(containerType)
  const isKnownChild = childType === OPAQUE_TYPE || registry.has(childType)
  return container !== undefined && isKnownChild && canContain(container, { typeKey: childType })
}

/** Checks a drag gesture against the container rules alone. A session also applies its own rules to every edit. */
export function canDrop(
  intent: DropIntent,
  document: CanvasDocument,
  registry: WidgetRegistry,
): DesignerResult {
  const unknownNode = (id: string) => refuse(`Unknown node "${id}".`)
  const unknownType = (type: string) => refuse(`No widget registered for type "${type}".`)
  if (!('target' in intent)) return findNode(document, intent.nodeId) ? APPLIED : unknownNode(intent.nodeId)

  const { containerId } = intent.target
  const parent = findNode(document, containerId)
  if (containerId !== null && !parent) return refuse(`Unknown container "${containerId}".`)
  if (intent.kind === 'reparent' && !findNode(document, intent.nodeId)) return unknownNode(intent.nodeId)
  const type = intent.kind === 'reparent' ? document.nodes[intent.nodeId]!.type : intent.widgetType
  const widget = registry.get(type)
  if (!widget) return unknownType(type)
  if (!parent) return APPLIED

  const container = registry.get(parent.type)
  if (!container) return unknownType(parent.type)
  if (!canContain(container, widget))
    return refuse(`"${container.displayName}" does not accept "${widget.displayName}".`)
  if (intent.kind === 'reparent') {
    return isInSubtree(document, parent.id, intent.nodeId)
      ? refuse('Cannot drop a node into itself or one of its descendants.')
      : APPLIED
  }
  const { maxChildren = Number.POSITIVE_INFINITY } = container.container
  return parent.children.length < maxChildren
    ? APPLIED
    : refuse(`"${container.displayName}" already has the maximum of ${maxChildren} children.`)
}
