/*
 * Builds the view of a form session and keeps its tree, wireframe and pattern panel in step. A
 * selection made in one of them leaves through `select` and takes effect here when the caller
 * passes the node to `draw`. Drawing reads the current snapshot of the session, while typing in
 * the search redraws only the tree. The inspector is merely placed in the layout.
 */
import type { AddNodeIntent, DesignerExtensionSummary, DesignerFormState } from '../../host/designer/channels'
import { h } from '../dom/h'
import { textInput } from '../widgets/fields'
import { createWireframe } from '../widgets/wireframe'
import { createControlPalette } from './control-palette'
import { nodeIdsByName } from './form-node-display'
import { formRows } from './form-rows'
import { createNodeList } from './node-list'
import type { DesignerPanelSession } from './panel-session'
import { createPatternPanel } from './pattern-panel'
import type { SessionBody } from './session-body'

const READ_ONLY_BANNER =
  'Extension document — read-only view. Editing extension files is not supported; edit the XML as text or in Visual Studio.'

/** The control tree, the wireframe and the inspector of a form, with its extensions above and its pattern below. */
export function createFormView(
  session: DesignerPanelSession,
  inspector: HTMLElement,
  select: (nodeId: string) => void,
  add: (intent: AddNodeIntent) => void,
): SessionBody {
  // Needs a session that has a form state; the view reads it as soon as it is created.
  const formState = () => session.snapshot().formState!
  let drawnState: DesignerFormState | undefined
  let selectedNodeId: string | undefined
  let idsByName = new Map<string, string>()

  // The map is read at the time of the call, so names resolve against the latest drawn document.
  // Its keys are lower-case, hence `MainGrid` is looked up as `maingrid`.
  const anchors = { nodeIdOf: (name: string) => idsByName.get(name.toLowerCase()), select }
  const tree = createNodeList('Control tree', select)
  const wireframe = createWireframe(anchors)
  const patternPanel = createPatternPanel(anchors)
  // The selection is read when a control is picked, so the new one is anchored to the node
  // selected at that moment.
  const palette = createControlPalette(session.palette, (widgetType) =>
    add({ kind: 'add-node', widgetType, anchorNodeId: selectedNodeId }),
  )
  const search = textInput({
    className: 'designer-search',
    ariaLabel: 'Search the control tree',
    placeholder: 'Search (c: customized, e: extension)…',
    title:
      'Filter the control tree: free text matches names and types; c: shows only customizations made in this session, e: shows only extension-provided nodes.',
    oninput() {
      palette.close()
      // A changed filter starts at the top of the list. Once the search is empty, the selected
      // node is scrolled to instead.
      tree.element.scrollTop = 0
      drawTree()
      if (!search.value.trim()) tree.revealSelected()
    },
    onkeydown(event) {
      if (event.key !== 'ArrowDown') return
      event.preventDefault()
      // With a search, the selected node may be filtered out, so the focus goes to the first
      // match.
      if (search.value.trim()) tree.focusFirst()
      else tree.focus()
    },
  })
  const column = h('div', { className: 'designer-column' }, search, tree.element, palette.element)

  // Neither of these changes during a session.
  const { readOnly, extensions } = formState()
  const notes = h('div', { className: 'designer-notes' }, ...extensionStrip(extensions))
  if (readOnly) notes.prepend(h('p', { className: 'note text-warning' }, READ_ONLY_BANNER))

  return {
    elements: [
      notes,
      h('div', { className: 'designer-body form' }, column, wireframe.element, inspector),
      patternPanel.element,
    ],
    draw(nodeId) {
      const state = formState()
      selectedNodeId = nodeId
      // Compares by identity: a change of selection alone keeps the state object and skips the
      // name map and the pattern panel. The tree and the wireframe show the selection, so they are
      // drawn each time.
      if (state !== drawnState) {
        drawnState = state
        idsByName = nodeIdsByName(state.document)
        patternPanel.show(state.pattern)
      }
      drawTree()
      wireframe.show(state.preview, selectedNodeId)
    },
    revealSelected() {
      tree.revealSelected()
      wireframe.revealSelected()
    },
    focus: tree.focus,
  }

  function drawTree() {
    const host = { session, togglePalette: palette.toggle }
    // The rows are built with the current search text, so a filter survives a redraw after an
    // edit.
    tree.show(formRows(formState(), search.value, host), selectedNodeId)
  }
}

/**
 * Sums up the merged extensions: two that add 2 and 1 nodes and modify 0 and 3 give "2 extensions
 * merged (3 added, 3 modified)". Their names go into the tooltip, and each skipped item gets its
 * own note below.
 */
function extensionStrip(extensions: DesignerExtensionSummary[]): HTMLElement[] {
  const count = extensions.length
  if (count === 0) return []
  const added = extensions.reduce((sum, { addedNodes }) => sum + addedNodes, 0)
  const modified = extensions.reduce((sum, { modifiedNodes }) => sum + modifiedNodes, 0)
  return [
    h(
      'p',
      { className: 'note', title: extensions.map(({ name }) => name).join('\n') },
      `⊕ ${count} ${count === 1 ? 'extension' : 'extensions'} merged (${added} added, ${modified} modified)`,
    ),
    ...extensions.flatMap(({ skipped }) => skipped).map((note) => h('p', { className: 'note' }, `ℹ ${note}`)),
  ]
}
