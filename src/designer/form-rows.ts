/*
 * Turns the state of a form into the flat list of rows that a node list shows: the whole tree, or
 * the matches of a search. Nesting is expressed only by `level`, so the order in which rows are
 * pushed is the order on screen. The content of a row is a function, which puts off the work for
 * labels and actions until it is called. Changes go to the session; nothing here alters the
 * document.
 */
import { matchesCanvasSearch, parseCanvasSearchQuery } from '@tarn-forge/xml-metadata/designer/canvas-search'
import type { CanvasNode } from '@tarn-forge/xml-metadata/designer/document'
import {
  childIdsOf,
  DATA_SOURCE_TYPE,
  FORM_DESIGN_NODE_ID,
  OPAQUE_TYPE,
} from '@tarn-forge/xml-metadata/designer/form/form-nodes'
import addIcon from '@vscode/codicons/src/icons/add.svg?raw'
import type { DesignerFormState } from '../../host/designer/channels'
import { displayNameOf, isEditableNode, opaqueTypeOf, provenanceBadge } from './form-node-display'
import { type NodeRow, nodeActions } from './node-list'
import type { DesignerPanelSession } from './panel-session'

interface FormRowsHost {
  session: DesignerPanelSession
  togglePalette(): void
}

/** Returns the control tree or, with a search text, the flat list of matches. */
export function formRows(
  formState: DesignerFormState,
  searchText: string,
  { session, togglePalette }: FormRowsHost,
): NodeRow[] {
  const { document, nodeIds, readOnly } = formState
  const { nodes, rootIds } = document
  const displayNames = new Map(session.palette.map(({ typeKey, displayName }) => [typeKey, displayName]))
  const rows: NodeRow[] = []
  // A search text of blanks counts as none. Both functions push into the shared `rows`.
  if (searchText.trim()) addMatches()
  else addTree()
  return rows

  function addMatches() {
    const query = parseCanvasSearchQuery(searchText)
    // Matches keep the order of `nodeIds`, and an id without a node is skipped.
    const matches = nodeIds.filter((id) => {
      const node = nodes[id]
      return (
        node &&
        matchesCanvasSearch(query, {
          name: displayNameOf(node),
          typeLabel: typeLabel(node),
          origin: node.origin,
        })
      )
    })
    addHeading('matches', `Matches (${matches.length})`)
    // Matches are flat, because the parent of a match may not be in the list.
    for (const id of matches) addNode(id, 0)
    if (matches.length > 0) return
    const label = 'No nodes match — try a name, a type, c: or e:.'
    rows.push({ key: 'no matches', kind: 'message', level: 0, content: () => ({ label }) })
  }

  function addTree() {
    addNode(FORM_DESIGN_NODE_ID, 0)
    addHeading('data-sources', 'Data sources', {
      tooltip: 'Add a data source (Table)',
      run: () => session.send({ kind: 'add-node', widgetType: DATA_SOURCE_TYPE }),
    })
    // The children of the design node are the data sources; the controls hang from `rootIds`
    // instead.
    addSubtrees(nodes[FORM_DESIGN_NODE_ID]?.children ?? [], 1)
    addHeading('controls', 'Controls', { tooltip: 'Add a control from the palette', run: togglePalette })
    addSubtrees(rootIds, 1)
  }

  function addHeading(key: string, label: string, add?: { tooltip: string; run(): void }) {
    // A read-only form keeps its headings but loses their add buttons.
    const actions = add && !readOnly ? [{ icon: { svg: addIcon }, ...add }] : []
    rows.push({ key: `heading ${key}`, kind: 'heading', level: 0, content: () => ({ label, actions }) })
  }

  // Goes depth first, so a node is followed directly by its subtree: a control at level 1 with one
  // child gives rows at levels 1 and 2.
  function addSubtrees(ids: string[], level: number) {
    for (const id of ids) {
      addNode(id, level)
      addSubtrees(nodes[id]?.children ?? [], level + 1)
    }
  }

  function addNode(id: string, level: number) {
    const node = nodes[id]
    if (node) rows.push({ key: id, kind: 'node', level, content: () => contentOf(node) })
  }

  function contentOf(node: CanvasNode) {
    // The siblings are looked up when the content is requested, for the actions of an editable
    // node.
    const siblingIds = childIdsOf(document, node.parentId) ?? []
    return {
      icon: provenanceBadge(node),
      label: displayNameOf(node),
      detail: typeLabel(node),
      actions: isEditableNode(formState, node)
        ? nodeActions(node.id, siblingIds, 'Delete this node (subtree)', session)
        : [],
    }
  }

  // The search matches this same text, so a node can be found by the type its row shows.
  function typeLabel(node: CanvasNode) {
    if (node.id === FORM_DESIGN_NODE_ID) return 'design'
    if (node.type === OPAQUE_TYPE) return opaqueTypeOf(node)
    if (node.type === DATA_SOURCE_TYPE) return 'data source'
    // A type that the palette doesn't list is shown by its raw key.
    return displayNames.get(node.type) ?? node.type
  }
}
