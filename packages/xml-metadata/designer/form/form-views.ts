// What the designer shows of a form session.
import { type FormStructureNode, ownText } from '../../form-structure'
import { isNode } from '../../object-tree'
import { membersOf } from '../commands'
import { rawToBagValue } from '../designer-values'
import type { CanvasDocument, CanvasNode, PropertyValue } from '../document'
import type { FormPreviewNode, PatternDiagnostic } from '../form-records'
import { buildInspector, type DesignerInspector, type PropertyDescriptor } from '../inspector'
import { canvasToFormStructure, nodeTexts } from './canvas-serializer'
import { hasControlProperty, valuesOf } from './control-types'
import type { FormDesignerSession } from './form-designer-session'
import { collectSubtrees, designNodeOf, FORM_DESIGN_NODE_ID, findNode } from './form-nodes'
import { type FormPattern, getFormPattern } from './form-patterns'
import { buildFormPreview } from './form-preview'
import { descriptorsByKey } from './form-widgets'
import {
  buildPatternDiagnosticsViewModel,
  filterInspectorForPattern,
  hiddenPropertyKeys,
  type PatternDiagnosticsViewModel,
} from './pattern-checks'

export interface FormPatternState {
  patternId?: string
  /** Missing, like `viewModel`, when the id isn't in the catalogue. */
  pattern?: FormPattern
  diagnostics: PatternDiagnostic[]
  viewModel?: PatternDiagnosticsViewModel
}

export function formPatternState(session: FormDesignerSession): FormPatternState {
  const patternId = patternIdOf(session)
  const pattern = getFormPattern(patternId)
  if (!pattern) return { patternId, diagnostics: [] }
  const viewModel = buildPatternDiagnosticsViewModel(pattern, structureOf(session))
  return { patternId, pattern, diagnostics: viewModel.entries, viewModel }
}

export function buildFormPreviewVM(session: FormDesignerSession): FormPreviewNode {
  return buildFormPreview(structureOf(session), getFormPattern(patternIdOf(session)))
}

/** Returns null for an unknown node, and no sections for an opaque one. */
export function buildFormInspector(session: FormDesignerSession, nodeId: string): DesignerInspector | null {
  const node = findNode(session.document, nodeId)
  if (!node) return null
  const widget = session.registry.get(node.type)
  const descriptors = widget ? [...descriptorsByKey(widget).values()] : []
  const offered = descriptors.filter(
    (property) => explicitValue(node, property) !== undefined || hasControlProperty(node, property.key),
  )
  const described = offered.map((property) => ({ ...property, values: valuesOf(node, property) }))
  const inspector = buildInspector(nodeId, described, (property) => explicitValue(node, property))
  const pattern = getFormPattern(patternIdOf(session))
  if (!pattern) return inspector
  if (nodeId !== FORM_DESIGN_NODE_ID)
    return filterInspectorForPattern(inspector, hiddenPropertyKeys(pattern, node.type))
  // A style that contradicts the pattern stays visible, so that it can be corrected.
  const hasStyle = nodeTexts(node, session.registry).Style === pattern.style
  const hidden = hiddenPropertyKeys(pattern, 'design').filter((key) => key !== 'Style' || hasStyle)
  return filterInspectorForPattern(inspector, hidden)
}

/** Returns the design, the data sources, then the controls depth-first. */
export function formDesignerNodeIds({ document }: FormDesignerSession): string[] {
  return collectSubtrees(document, [FORM_DESIGN_NODE_ID, ...document.rootIds]).map(({ id }) => id)
}

/** Returns the ids of the nodes that the commands on the undo stack touch, including removed ones. */
function customizedFormNodeIds({ undoStack }: FormDesignerSession): Set<string> {
  return new Set(
    undoStack.flatMap(membersOf).map((command) => ('node' in command ? command.node.id : command.nodeId)),
  )
}

/** Returns the document with the edited nodes marked as customizations. It shares all other nodes with the session. */
export function formProvenanceView(session: FormDesignerSession): CanvasDocument {
  const { document } = session
  const ids = customizedFormNodeIds(session)
  if (ids.size === 0) return document
  const nodes: CanvasDocument['nodes'] = {}
  for (const [id, node] of Object.entries(document.nodes)) {
    nodes[id] = ids.has(id) ? { ...node, origin: 'customization' } : node
  }
  return { ...document, nodes }
}

function structureOf(session: FormDesignerSession): FormStructureNode {
  return (session.cachedStructure ??= canvasToFormStructure(session.document, session.registry))
}

function patternIdOf({ document, registry }: FormDesignerSession): string | undefined {
  return nodeTexts(designNodeOf(document), registry).Pattern || undefined
}

/** An element with attributes, as every stored design property is, stays outside the bag until it is edited. */
export function explicitValue(node: CanvasNode, property: PropertyDescriptor): PropertyValue | undefined {
  const stored = node.opaque?.raw[property.key]
  const text = isNode(stored) ? ownText(stored) : undefined
  return node.properties[property.key] ?? (text === undefined ? undefined : rawToBagValue(text, property))
}
