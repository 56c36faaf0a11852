// The rules that a new edit must obey. Undo and redo are exempt, since stored forms break them too.
import { refuse } from '@tarn-forge/common/ipc-result'
import type { CanvasNode } from '../document'
import { checkName, type IsNameTaken, uniqueName } from '../names'
import { APPLIED, type DesignerResult } from '../result'
import type { FormDesignerSession } from './form-designer-session'
import {
  controlsOf,
  DATA_SOURCE_TYPE,
  dataSourcesOf,
  FORM_DESIGN_NODE_ID,
  findNode,
  indexByName,
  isInSubtree,
  nodeLabel,
  OPAQUE_TYPE,
} from './form-nodes'
import { containerAccepts } from './widget-registry'

export const EXTENSION_READ_ONLY =
  'extension documents are read-only — edit the file as text or in Visual Studio'
export const DESIGN_NOT_REMOVABLE = 'the form design node is not removable'

export function checkEditable(session: FormDesignerSession, node?: CanvasNode): DesignerResult {
  if (session.extensionDocument) return refuse(EXTENSION_READ_ONLY)
  return node?.origin === 'extension' ? refuseExtensionNode(node, 'is read-only') : APPLIED
}

/** Checks that a new or existing node may go under a parent, or to the top level for null. */
export function checkFormDrop(
  session: FormDesignerSession,
  node: CanvasNode,
  parentId: string | null,
): DesignerResult {
  const { document, registry } = session
  if (node.type === DATA_SOURCE_TYPE) {
    return parentId === FORM_DESIGN_NODE_ID
      ? APPLIED
      : refuse('data sources live on the data-source plane (children of the form design)')
  }
  if (parentId === FORM_DESIGN_NODE_ID) return refuse('only Table data sources live on the data-source plane')
  if (isInSubtree(document, parentId, node.id))
    return refuse('cannot drop a node into itself or one of its descendants')
  if (parentId === null) return APPLIED

  const parent = findNode(document, parentId)
  if (!parent) return refuse(`unknown container "${parentId}"`)
  if (parent.origin === 'extension') return refuseExtensionNode(parent, 'accepts no new children')
  if (parent.type === OPAQUE_TYPE)
    return refuse('opaque containers do not accept new children (their content is raw XML)')
  // The catalogue lets a data source accept anything, but a control placed there would never be saved.
  if (parent.type === DATA_SOURCE_TYPE || !containerAccepts(registry, parent.type, node.type)) {
    const displayName = (type: string) => registry.get(type)?.displayName ?? type
    return refuse(`"${displayName(parent.type)}" does not accept "${displayName(node.type)}"`)
  }
  const maximum = registry.get(parent.type)?.container.maxChildren
  return maximum !== undefined && parent.children.filter((id) => id !== node.id).length >= maximum
    ? refuse(`"${parent.type}" already has the maximum of ${maximum} children`)
    : APPLIED
}

export function checkReparent(
  session: FormDesignerSession,
  node: CanvasNode,
  parentId: string | null,
): DesignerResult {
  if (node.id === FORM_DESIGN_NODE_ID) return refuse('the form design node cannot be reparented')
  // A control can always move among its siblings, even if its stored parent is one that refuses new controls.
  return parentId === node.parentId ? APPLIED : checkFormDrop(session, node, parentId)
}

/** Checks the requested name, or picks a free one if there is none. */
export function nameForNewNode(
  session: FormDesignerSession,
  type: string,
  requested: unknown,
): DesignerResult<string> {
  const isTaken = takenNames(session, type)
  return checkName(
    requested ?? uniqueName(type === DATA_SOURCE_TYPE ? 'NewDataSource' : `New${type}`, isTaken),
    isTaken,
  )
}

/** Controls and data sources have separate names. The node `exceptId` doesn't count. */
export function takenNames({ document }: FormDesignerSession, type: string, exceptId?: string): IsNameTaken {
  const nodes = type === DATA_SOURCE_TYPE ? dataSourcesOf(document) : controlsOf(document)
  const names = indexByName(nodes.filter(({ id }) => id !== exceptId))
  return (name) => names.has(name)
}

function refuseExtensionNode(node: CanvasNode, restriction: string) {
  const source = node.sourceExtension ? ` from ${node.sourceExtension}` : ''
  return refuse(
    `"${nodeLabel(node)}" comes from a form extension${source} and ${restriction} here — open the extension itself to edit it`,
  )
}
