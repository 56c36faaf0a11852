/*
 * Holds the widgets of the form designer by type key and decides which control may go into which
 * container. A registry is a closure over one `Map`, so its entries change only through
 * `register`, and `list` hands out a new array.
 */
import { OPAQUE_TYPE } from './form-nodes'
import { AX_FORM_WIDGETS, FORM_DESIGN_WIDGET, type FormWidget } from './form-widgets'

export interface WidgetRegistry {
  /** A widget with a known type key replaces the old one and keeps its position. */
  register(widget: FormWidget): void
  get(typeKey: string): FormWidget | undefined
  has(typeKey: string): boolean
  list(): FormWidget[]
}

function createWidgetRegistry(widgets: FormWidget[] = []): WidgetRegistry {
  const byType = new Map(widgets.map((widget) => [widget.typeKey, widget]))
  return {
    register: (widget) => void byType.set(widget.typeKey, widget),
    get: (typeKey) => byType.get(typeKey),
    has: (typeKey) => byType.has(typeKey),
    list: () => [...byType.values()],
  }
}

export function createFormDesignerRegistry(extraWidgets: FormWidget[] = []): WidgetRegistry {
  // The extra widgets come last so that one with a built-in type key wins.
  return createWidgetRegistry([...AX_FORM_WIDGETS, FORM_DESIGN_WIDGET, ...extraWidgets])
}

function canContain({ container }: FormWidget, child: Pick<FormWidget, 'typeKey'>): boolean {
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
  // An unregistered type is refused even by a container that accepts any widget; only the opaque
  // type is exempt from registration.
  const isKnownChild = childType === OPAQUE_TYPE || registry.has(childType)
  return container !== undefined && isKnownChild && canContain(container, { typeKey: childType })
}
