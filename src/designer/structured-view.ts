/*
 * Shows a table, an enum or an EDT as a flat node list with the inspector beside it. Each `draw`
 * derives the rows anew from the session's snapshot, so the view keeps no copy of the document.
 * Selecting and adding go through the callbacks passed in, while the buttons in a row send their
 * edits straight to the session.
 */
import {
  type FieldType,
  type ListedNode,
  STRUCTURED_ROOT_NODE_ID,
  type StructuredDocument,
} from '@tarn-forge/xml-metadata/designer/structured/documents'
import type { AddNodeIntent } from '../../host/designer/channels'
import { h } from '../dom/h'
import { toolButton } from '../widgets/buttons'
import { createNodeList, type NodeRow, nodeActions } from './node-list'
import type { DesignerPanelSession } from './panel-session'
import type { SessionBody } from './session-body'

/** The node list of a table, an enum or an EDT, beside the inspector. */
export function createStructuredView(
  session: DesignerPanelSession,
  inspector: HTMLElement,
  select: (nodeId: string) => void,
  add: (intent: AddNodeIntent) => void,
): SessionBody {
  const list = createNodeList(session.name, select)
  const column = h('div', { className: 'designer-column' }, list.element)
  // An EDT has only its one element row, so there is nothing to add.
  if (session.kind !== 'edt')
    column.prepend(
      toolButton(session.kind === 'table' ? ' Add field' : ' Add element', {
        icon: { glyph: '＋', className: 'designer-add-sign' },
        title: 'Add a new node',
        onclick: () => add({ kind: 'add-node' }),
      }),
    )

  return {
    elements: [h('div', { className: 'designer-body' }, column, inspector)],
    // `state` must be set here, which is why the session view picks this view only for kinds other
    // than `form`.
    draw: (selectedNodeId) => list.show(rowsOf(session.snapshot().state!.document), selectedNodeId),
    revealSelected: list.revealSelected,
    focus: list.focus,
  }

  function rowsOf(document: StructuredDocument): NodeRow[] {
    // The document's shape decides, not `session.kind`. A table lists just its fields, without a
    // row for the table itself.
    if ('fields' in document) return listedRows(document.fields, ({ type }) => fieldTypeLabel(type))
    if (!('elements' in document)) return [elementRow(`extends ${document.baseType || '?'}`)]
    return [
      elementRow('properties'),
      ...listedRows(document.elements, ({ properties: { Value } }) =>
        typeof Value === 'number' ? `value ${Value}` : 'element',
      ),
    ]
  }

  function elementRow(detail: string): NodeRow {
    const label = `${session.name} (${session.kind})`
    // This row has no actions, and the session view sends no removal for its key.
    return { key: STRUCTURED_ROOT_NODE_ID, kind: 'node', level: 0, content: () => ({ label, detail }) }
  }

  function listedRows<Node extends ListedNode>(nodes: Node[], typeLabel: (node: Node) => string): NodeRow[] {
    // The order of these ids decides which moves are possible: of three nodes, the first can't
    // move up and the last can't move down.
    const ids = nodes.map(({ id }) => id)
    return nodes.map((node) => ({
      key: node.id,
      kind: 'node',
      level: 0,
      content: () => ({
        label: node.name,
        detail: typeLabel(node),
        actions: nodeActions(node.id, ids, 'Delete this node', session),
      }),
    }))
  }
}

function fieldTypeLabel(type: FieldType) {
  return type.kind === 'primitive' ? type.baseType : `${type.kind}: ${type.name}`
}
