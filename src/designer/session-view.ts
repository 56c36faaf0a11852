import type { DesignerIssue } from '@tarn-forge/xml-metadata/designer/issues'
import { STRUCTURED_ROOT_NODE_ID } from '@tarn-forge/xml-metadata/designer/structured/documents'
import type { AddNodeIntent } from '../../host/designer/channels'
import { handleWhileFocused } from '../commands/focused-view'
import { claimFocus, type FocusClaim, focusedByUser } from '../dom/focus-claim'
import { h } from '../dom/h'
import { keepFocusIn } from '../dom/keep-focus-in'
import { isTextField } from '../dom/text-field'
import { showToast } from '../toast/toast'
import { createDesignerToolbar, type ToolbarHost } from './designer-toolbar'
import { isEditableNode, nameControl } from './form-node-display'
import { createFormView } from './form-view'
import { createInspectorView } from './inspector-view'
import { createIssueList } from './issue-list'
import { type DesignerPanelSession, type Outcome, stateOf } from './panel-session'
import { MAX_PATTERN_ENTRIES } from './pattern-panel'
import { createStructuredView } from './structured-view'
import { createUnrepeatedList } from './unrepeated-list'

export interface SessionView {
  readonly element: HTMLElement
  /** Updates the view in place from the session's snapshot. */
  draw(outcome?: Outcome): void
  drawToolbar(): void
  /** Sends the value that is still being typed. */
  commit(): void
  focus(): void
  revealSelected(): void
  selectedNodeId(): string | undefined
}

const MAX_ISSUES = 50

/** A refusal that is replaced sooner than this can't have been read. */
const READING_TIME_MS = 1000

export function createSessionView(
  session: DesignerPanelSession,
  { close, folder }: Pick<ToolbarHost, 'close' | 'folder'>,
  /** The node to select; the first one if it doesn't exist. */
  initialNodeId?: string,
): SessionView {
  let { nodeIds } = stateOf(session.snapshot())
  let selectedNodeId = nodeIds.find((id) => id === initialNodeId) ?? nodeIds[0]
  let refusal: { reason: string; shownAt: number } | undefined
  /** The selected node if it has just been added, and the button that added it. */
  let added: { nodeId: string; button: Element | null } | undefined

  /** Holds the focus for the name of a node that is being added. */
  let nameClaim: FocusClaim | undefined

  const inspector = createInspectorView(session)
  const toolbar = createDesignerToolbar(session, { beforeAction: inspector.commit, close, folder })
  const createBody = session.kind === 'form' ? createFormView : createStructuredView
  const body = createBody(session, inspector.element, select, add)
  const unrepeatedList = createUnrepeatedList(session)
  const issueList = createIssueList('Issues', showIssue)
  issueList.element.classList.add('designer-issues')
  const element = h(
    'div',
    { className: 'designer-session', tabIndex: -1, onkeydown: handleKey },
    toolbar.element,
    ...body.elements,
    unrepeatedList.element,
    issueList.element,
  )

  handleWhileFocused(element, {
    'menu:edit-undo': () => stepThroughHistory('undo'),
    'menu:edit-redo': () => stepThroughHistory('redo'),
    'menu:save': toolbar.save,
  })

  return {
    element,
    draw: (outcome) => keepFocusIn(element, () => draw(outcome)),
    drawToolbar: toolbar.draw,
    commit: inspector.commit,
    focus: body.focus,
    revealSelected: body.revealSelected,
    selectedNodeId: () => selectedNodeId,
  }

  /** Returns false for text that is still being typed, which has a history of its own. */
  function stepThroughHistory(step: 'undo' | 'redo') {
    if (isTextField(document.activeElement) && !inspector.isCommitted(document.activeElement)) return false
    session[step]()
    return true
  }

  function handleKey(event: KeyboardEvent) {
    const { key, ctrlKey, shiftKey, altKey, metaKey, isComposing, defaultPrevented } = event
    if (ctrlKey || shiftKey || altKey || metaKey || isComposing || defaultPrevented) return
    const target = event.target as HTMLElement
    if (key === 'Enter' && inspector.element.contains(target) && isTextField(target)) returnToAdding(event)
    if (key !== 'Delete' || !target.matches('[role="treeitem"]')) return
    event.preventDefault()
    // The row or region with the focus isn't always the selected node, which the list may not show.
    removeNode(target.dataset.key ?? target.dataset.nodeId)
  }

  /** After the last property of a new node, the next node is one key away. */
  function returnToAdding(event: KeyboardEvent) {
    if (!(added?.button instanceof HTMLElement) || !added.button.isConnected) return
    // The key would also press the button.
    event.preventDefault()
    added.button.dataset.quickPress = ''
    added.button.focus()
  }

  function removeNode(nodeId = '') {
    const { formState } = session.snapshot()
    const node = formState?.document.nodes[nodeId]
    const isRemovable = formState
      ? node && isEditableNode(formState, node)
      : nodeId !== STRUCTURED_ROOT_NODE_ID
    if (isRemovable) session.send({ kind: 'remove-node', nodeId })
  }

  function add(intent: AddNodeIntent) {
    const claim = claimFocus()
    nameClaim?.cancel()
    nameClaim = claim
    session.send(intent)
    // It is still there if the node couldn't be added.
    void session.whenIdle().then(() => nameClaim === claim && claim.cancel())
  }

  function showIssue(nodeId: string, propertyKey?: string) {
    if (propertyKey !== undefined) inspector.edit(nodeId, propertyKey)
    select(nodeId)
  }

  function select(nodeId: string) {
    selectedNodeId = nodeId
    draw()
    body.revealSelected()
  }

  function draw({
    issues = stateOf(session.snapshot()).issues,
    failure,
    addedNodeId,
    restoredNodeId,
  }: Outcome = {}) {
    // A click on Save or on a row first commits the typed value, and would then wipe out its refusal unread.
    const isStillShown = session.refusedValues().some(({ message }) => message === refusal?.reason)
    if (refusal && !isStillShown && performance.now() - refusal.shownAt < READING_TIME_MS)
      showToast(refusal.reason, 'error')
    refusal = failure?.request === 'edit' ? { reason: failure.reason, shownAt: performance.now() } : undefined

    const previousIds = nodeIds
    nodeIds = stateOf(session.snapshot()).nodeIds
    if (addedNodeId !== undefined) {
      selectedNodeId = addedNodeId
      added = { nodeId: addedNodeId, button: focusedByUser() }
      inspector.edit(addedNodeId, 'Name', nameClaim)
      nameClaim = undefined
    }
    if (restoredNodeId !== undefined) selectedNodeId = restoredNodeId
    // The next node takes the place of a removed one.
    if (selectedNodeId === undefined || !nodeIds.includes(selectedNodeId))
      selectedNodeId = nodeIds[previousIds.indexOf(selectedNodeId ?? '')] ?? nodeIds.at(-1)
    if (added?.nodeId !== selectedNodeId) added = undefined
    // The name can be refused after Enter has left it.
    if (added && failure?.request === 'edit' && document.activeElement === added.button)
      inspector.edit(added.nodeId, 'Name')

    inspector.show(selectedNodeId)
    toolbar.draw()
    unrepeatedList.show(stateOf(session.snapshot()).unrepeated)
    const { conflict } = session
    const conflicts: DesignerIssue[] =
      conflict && failure?.reason !== conflict
        ? [{ severity: 'warning', code: 'conflict', message: conflict }]
        : []
    const refusedValues = session.refusedValues().filter(({ message }) => message !== failure?.reason)
    // Few lines are visible, and a failure is what the user waits for.
    const messages = issues
      .filter((issue) => !isInPatternPanel(issue))
      .map(withControlName)
      .toSpliced(failure ? 1 : 0, 0, ...conflicts, ...refusedValues)
    issueList.show(messages.slice(0, MAX_ISSUES))
    if (failure) issueList.element.scrollTop = 0
    body.draw(selectedNodeId)
    if (addedNodeId !== undefined || restoredNodeId !== undefined) body.revealSelected()
    // Otherwise the arrow keys would start from the row that was selected before.
    if (restoredNodeId !== undefined && document.activeElement?.matches('[role="treeitem"]')) body.focus()
  }

  function isInPatternPanel({ code, message }: DesignerIssue): boolean {
    const entries = session.snapshot().formState?.pattern.entries.slice(0, MAX_PATTERN_ENTRIES) ?? []
    return entries.some((entry) => entry.code === code && entry.message === message)
  }

  function withControlName(issue: DesignerIssue): DesignerIssue {
    const node = session.snapshot().formState?.document.nodes[issue.nodeId ?? '']
    return node ? { ...issue, message: nameControl(issue.message, node) } : issue
  }
}
