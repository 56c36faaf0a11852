import { type IpcResult, messageOf, refuse } from '@tarn-forge/common/ipc-result'
import { createTaskQueue } from '@tarn-forge/common/task-queue'
import type { PropertyValue } from '@tarn-forge/xml-metadata/designer/document'
import { childIdsOf } from '@tarn-forge/xml-metadata/designer/form/form-nodes'
import type { DesignerIssue } from '@tarn-forge/xml-metadata/designer/issues'
import type {
  DesignerIntent,
  DesignerPaletteEntry,
  DesignerSaveResult,
  DesignerSnapshot,
  OpenedDesigner,
} from '../../host/designer/channels'
import { bridge } from '../bridge'
import { runWithReferences } from '../scaffold/model-reference-offer'

/** The page's side of one designer session. Its requests run one at a time, in the order they were made. */
export interface DesignerPanelSession {
  readonly sessionId: string
  readonly relPath: string
  readonly kind: OpenedDesigner['kind']
  readonly name: string
  readonly palette: DesignerPaletteEntry[]
  snapshot(): DesignerSnapshot
  /** Takes over what the host reports of the same element. Don't call it while a request is under way. */
  update(snapshot: DesignerSnapshot): void
  /** How often it has been taken over. */
  updates(): number
  /** Whether a request is queued or under way. */
  isBusy(): boolean
  /** Whether the session has unsaved edits or refused texts, or may have once its requests have finished. */
  isUnsaved(): boolean
  /** Why the file can't be written, for example because it was deleted. */
  conflict: string | undefined
  /** The property values that were refused and not corrected since. The inspector keeps them in their fields. */
  refusedValues(): readonly RefusedValue[]
  /** Shows the property's actual value again. */
  discardRefused(refused: RefusedValue): void
  /** Increases with every request. */
  version(): number
  whenIdle(): Promise<unknown>
  send(intent: DesignerIntent): void
  /** Moves a node by a number of places among its siblings. */
  move(nodeId: string, by: number): void
  undo(): void
  redo(): void
  /**
   * Resolves to whether the file was written. Without `mayAsk`, a file that needs the user's consent isn't. A deleted one
   * is created again only with `restoreFile`.
   */
  save(options?: { mayAsk?: boolean; restoreFile?: boolean }): Promise<boolean>
}

export interface RefusedValue extends DesignerIssue {
  nodeId: string
  propertyKey: string
  value: PropertyValue | undefined
}

/** What a request has to report beyond its snapshot. */
export interface Outcome {
  failure?: { request: 'edit' | 'save'; reason: string }
  /** The node that an "add-node" intent has created. */
  addedNodeId?: string
  /** The node that an undo or redo has brought back. */
  restoredNodeId?: string
  /** Shown in place of the snapshot's issues. */
  issues?: DesignerIssue[]
}

export interface SessionHost {
  /** Called right before a save. */
  beforeSave(): void
  /** Asks for the user's consent if the file needs it. */
  mayWrite(mayAsk: boolean): Promise<boolean>
  onSaved(): void
  /** Called after each request, when the snapshot is up to date. */
  onSettled(outcome: Outcome): void
}

/** `knownRefusals` are the refused values of the session that this one replaces. */
export function createPanelSession(
  opened: OpenedDesigner,
  host: SessionHost,
  knownRefusals: readonly RefusedValue[] = [],
): DesignerPanelSession {
  const { sessionId, relPath, kind, name } = opened
  const context = bridge.currentContext()
  let snapshot: DesignerSnapshot = opened
  const runInOrder = createTaskQueue()
  let pending = 0
  let version = 0
  let updates = 0
  let refusedValues = knownRefusals

  const session: DesignerPanelSession = {
    sessionId,
    relPath,
    kind,
    name,
    palette: opened.kind === 'form' ? opened.palette : [],
    conflict: undefined,
    snapshot: () => snapshot,
    update(current) {
      snapshot = current
      updates++
    },
    updates: () => updates,
    isBusy: () => pending > 0,
    isUnsaved: () => pending > 0 || stateOf(snapshot).dirty || session.refusedValues().length > 0,
    refusedValues() {
      const { nodeIds } = stateOf(snapshot)
      return refusedValues.filter(({ nodeId }) => nodeIds.includes(nodeId))
    },
    discardRefused: ({ nodeId, propertyKey }) =>
      void enqueue(async () => {
        removeRefused(nodeId, propertyKey)
        return {}
      }),
    version: () => version,
    whenIdle: () => runInOrder(() => {}),
    send: (intent) => void enqueue(() => command(intent)),
    // A repeated click can be queued before the row has moved or the button is disabled.
    move: (nodeId, by) =>
      void enqueue(async () => {
        const siblings = siblingIds(snapshot, nodeId)
        const index = siblings.indexOf(nodeId) + by
        return siblings[index] === undefined ? {} : command({ kind: 'reorder', nodeId, index })
      }),
    undo: () =>
      void enqueue(async () =>
        stateOf(snapshot).canUndo ? restore(bridge.designer.undo({ sessionId })) : {},
      ),
    redo: () =>
      void enqueue(async () =>
        stateOf(snapshot).canRedo ? restore(bridge.designer.redo({ sessionId })) : {},
      ),
    save: async ({ mayAsk = true, restoreFile } = {}) =>
      (await host.mayWrite(mayAsk)) && !(await enqueue(() => save(restoreFile))).failure,
  }
  return session

  function enqueue(request: () => Promise<Outcome>): Promise<Outcome> {
    pending++
    version++
    return runInOrder(async () => {
      const outcome = await request().finally(() => pending--)
      host.onSettled(outcome)
      return outcome
    })
  }

  async function command(intent: DesignerIntent): Promise<Outcome> {
    const newNodeIds = trackNewNodes()
    const request = runWithReferences(
      context,
      () => bridge.designer.command({ sessionId, intent }).catch(asRefusal),
      (result) => ('missingReference' in result ? result.missingReference : undefined),
    )
    const outcome = await edit(request)
    if (intent.kind === 'set-property') {
      const { nodeId, key: propertyKey, value } = intent
      const message = outcome.failure?.reason
      removeRefused(nodeId, propertyKey)
      if (message)
        refusedValues = [
          ...refusedValues,
          { severity: 'error', code: 'edit', message, nodeId, propertyKey, value },
        ]
    }
    // A container that the node needs comes before it.
    return intent.kind === 'add-node' ? { ...outcome, addedNodeId: newNodeIds().at(-1) } : outcome
  }

  function removeRefused(nodeId: string, key: string) {
    refusedValues = refusedValues.filter((other) => other.nodeId !== nodeId || other.propertyKey !== key)
  }

  async function restore(request: Promise<IpcResult<DesignerSnapshot>>): Promise<Outcome> {
    const newNodeIds = trackNewNodes()
    return { ...(await edit(request)), restoredNodeId: newNodeIds()[0] }
  }

  /** Returns a function that lists the nodes added since, each before those that it contains. */
  function trackNewNodes() {
    const previousIds = new Set(stateOf(snapshot).nodeIds)
    return () => stateOf(snapshot).nodeIds.filter((id) => !previousIds.has(id))
  }

  async function edit(request: Promise<IpcResult<DesignerSnapshot>>): Promise<Outcome> {
    const result = await request.catch(asRefusal)
    if (!result.ok) return failed('edit', result.reason || 'command failed')
    snapshot = result
    return {}
  }

  async function save(restoreFile?: boolean): Promise<Outcome> {
    host.beforeSave()
    const result: DesignerSaveResult = await bridge.designer.save({ sessionId, restoreFile }).catch(asRefusal)
    if (!result.ok) {
      if (result.code === 'conflict') session.conflict = result.reason
      return failed('save', result.reason || 'save failed', result.issues)
    }
    snapshot = result
    session.conflict = undefined
    host.onSaved()
    if (!result.warning) return {}
    return { issues: [{ severity: 'warning', code: 'save', message: result.warning }, ...result.issues] }
  }
}

export function stateOf(snapshot: DesignerSnapshot) {
  return snapshot.formState ?? snapshot.state
}

/** Returns the ids of a node and its siblings, in order. */
export function siblingIds({ formState, state }: DesignerSnapshot, nodeId: string): string[] {
  if (formState) {
    const { document } = formState
    return childIdsOf(document, document.nodes[nodeId]?.parentId ?? null) ?? []
  }
  const { document } = state
  const nodes = 'fields' in document ? document.fields : 'elements' in document ? document.elements : []
  return nodes.map(({ id }) => id)
}

/** Turns a bridge call that failed outright into a refusal, so that its message is shown like any other. */
export function asRefusal(error: unknown) {
  return refuse(messageOf(error))
}

function failed(request: 'edit' | 'save', reason: string, issues: DesignerIssue[] = []): Outcome {
  return {
    failure: { request, reason },
    issues: [{ severity: 'error', code: request, message: reason }, ...issues],
  }
}
