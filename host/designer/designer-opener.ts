/*
 * Opens the text of an element file and gives the caller one kind of handle, whether the designer
 * runs in this thread or in a worker. The path, or a first refused attempt, tells whether the
 * element is a form, whose extensions are then read and opened with it. The total length decides
 * the thread. A designer in the worker can't query the index itself, so its lookups come back as
 * events, are run here in the context captured at open, and are answered by number. Edit state
 * travels with each response, so it can be read here without waiting.
 */
import { setImmediate } from 'node:timers/promises'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { MemberKind, MemberUses } from '@tarn-forge/metadata-index/rows'
import { accept, type DesignerResult } from '@tarn-forge/xml-metadata/designer/result'
import type { IndexWorkerMethods } from '../aot/index-protocol'
import type { OpenContextStore } from '../environment/open-context'
import { createWorkerClient, type WorkerThread } from '../workers/worker-client'
import { findFieldsIfIndexed } from './data-source-fields'
import type { DesignerMember, DesignerWorkerMethods, LookupEvent } from './designer-protocol'
import { type EditState, type ElementDesigner, type ElementLookups, editStateOf } from './element-designer'
import { isFormDesignerPath, isFormExtensionPath, metaOf } from './element-paths'
import { type ElementSource, type OpenResult, openDesigner } from './open-designer'
import { findEdt, findMenuItemTypes, type MetadataAccess, readExtensions } from './related-elements'
import { findDataSourceElement } from './table-fields'

/** An open designer, in this thread or in the worker. */
export interface DesignerHandle {
  /**
   * Wraps the result in one promise, so that callers needn't know whether the member itself is
   * synchronous. Rejects once the designer is lost.
   */
  call<M extends DesignerMember>(
    member: M,
    ...args: Parameters<ElementDesigner[M]>
  ): Promise<Awaited<ReturnType<ElementDesigner[M]>>>
  /** After the last call. */
  editState(): EditState
  /** Whether the worker has crashed and lost the designer. */
  isLost(): boolean
  /**
   * Returns at once. The worker gets the request later, and its failure is reported, not thrown.
   */
  close(): void
}

export type MemberUseFinder = (
  member: IndexWorkerMethods['memberUses']['args'],
) => Promise<IndexWorkerMethods['memberUses']['result']>

export type DesignerOpener = (relPath: string, text: string) => Promise<DesignerResult<DesignerHandle>>

/** The worst element of this length blocks the host for less than 50 ms, and most real ones are shorter. */
const MAX_LENGTH_IN_HOST = 100_000

/** Returns a function that opens the text of an element file: in the worker if it is large, otherwise in this thread. */
export function createDesignerOpener(
  access: MetadataAccess,
  findUses: MemberUseFinder,
  captureContext: OpenContextStore['capture'],
  startThread: () => WorkerThread,
): DesignerOpener {
  /** A rename is possible without the index, so a failure is only logged. */
  async function findMemberUses(member: string): Promise<MemberUses> {
    // Splits at spaces and joins the rest again, so only the name may contain spaces: "a B c d"
    // gives the kind "a", the owner "B" and the name "c d".
    const [kind, owner = '', ...name] = member.split(' ')
    return findUses({ kind: kind as MemberKind, owner, name: name.join(' ') }).catch((error) => {
      access.log(`designer: cannot look up the uses of ${member}: ${messageOf(error)}`)
      return { uses: [], partial: true }
    })
  }
  const accessFrom = (relPath: string): MetadataAccess => ({ ...access, model: metaOf(relPath).module })
  /** The designer can stay open while the user works in another metadata root, with elements of the same names. */
  function lookupsFrom(relPath: string): ElementLookups {
    // Captured once, when the element is opened. Inside the functions below, it would be the
    // context of whoever triggers the lookup.
    const inContext = captureContext()
    return {
      findEdt: (name) => inContext(() => findEdt(accessFrom(relPath), name)),
      findMenuItemTypes: (name) => inContext(() => findMenuItemTypes(access, name)),
      findDataSourceFields: (table) => inContext(() => findFieldsIfIndexed(accessFrom(relPath), table)),
      findDataSourceElement: (name) => inContext(() => findDataSourceElement(accessFrom(relPath), name)),
      findMemberUses: (member) => inContext(() => findMemberUses(member)),
    }
  }
  const openInWorker = createWorkerOpener(startThread)

  async function open(element: ElementSource): Promise<OpenResult<DesignerHandle>> {
    const { text, formExtensions = [] } = element
    // Extensions count too: a form of 60,000 characters with two extensions of 25,000 each comes
    // to 110,000 and goes to the worker.
    const length = formExtensions.reduce((sum, { xml }) => sum + xml.length, text.length)
    const lookups = lookupsFrom(element.relPath)
    if (length > MAX_LENGTH_IN_HOST) return openInWorker(element, lookups)
    const opened = openDesigner(lookups, element)
    return opened.ok ? accept(handleHere(opened.value)) : opened
  }

  async function openForm(relPath: string, text: string) {
    const { targetElementName } = metaOf(relPath)
    // An extension opened by itself is shown alone, so none are read for it.
    const formExtensions = isFormExtensionPath(relPath)
      ? []
      : await readExtensions(accessFrom(relPath), 'AxFormExtension', targetElementName)
    return open({ relPath, text, formExtensions })
  }

  return async (relPath, text) => {
    if (isFormDesignerPath(relPath)) return openForm(relPath, text)
    const opened = await open({ relPath, text })
    // The path doesn't always reveal a form. The code "form" does, and the text is then opened a
    // second time with its extensions. Other refusals are returned as they are.
    return !opened.ok && opened.code === 'form' ? openForm(relPath, text) : opened
  }
}

function handleHere(designer: ElementDesigner): DesignerHandle {
  return {
    async call(member, ...args) {
      // The member is called without its object, so members of a designer must not rely on `this`.
      const run = designer[member] as (...args: unknown[]) => never
      return run(...args)
    },
    editState: () => editStateOf(designer),
    isLost: () => false,
    close() {},
  }
}

function createWorkerOpener(startThread: () => WorkerThread) {
  // Keyed by the number given out here, not by the designer number that the worker returns.
  const openElements = new Map<number, ElementLookups>()
  let lastNumber = 0
  // Tells handles from before a crash from later ones: one opened at count 1 is lost at count 2,
  // while one opened at count 2 is not.
  let crashes = 0
  const worker = createWorkerClient<DesignerWorkerMethods, LookupEvent>({
    name: 'designer worker',
    startThread,
    // The answer carries the same `lookup` number, by which the worker can match it. A failed
    // lookup is sent as its message; the last catch handles only a failure to deliver the answer.
    onEvent: ({ lookup, find, name, lookups }) => {
      openElements
        .get(lookups)!
        [find](name)
        .then(
          (value) => worker.request('lookedUp', { lookup, value }),
          (error) => worker.request('lookedUp', { lookup, error: messageOf(error) }),
        )
        .catch(reportUnexpected)
    },
    onFailure(error) {
      crashes++
      reportUnexpected(error)
    },
  })

  return async (element: ElementSource, lookups: ElementLookups): Promise<OpenResult<DesignerHandle>> => {
    const number = ++lastNumber
    // Registered before the request, because the worker may ask for lookups while it is still
    // opening the element.
    openElements.set(number, lookups)
    const opened = await worker.request('open', { ...element, lookups: number })
    if (!opened.ok) {
      openElements.delete(number)
      return opened
    }
    const designer = opened.value
    const crashesAtOpen = crashes
    const isLost = () => crashes > crashesAtOpen
    let state: EditState = { canUndo: false, canRedo: false, dirty: false, unrepeated: 0 }
    return accept<DesignerHandle>({
      async call(member, ...args) {
        if (isLost()) throw new Error('the designer has crashed; open the element again')
        const result = await worker.request('call', { designer, member, args })
        // Kept for `editState`, which is synchronous and so shows the state after the last call
        // that has finished.
        state = result.state
        const value = JSON.parse(result.json)
        // Writing the response for a large element blocks the host as long again.
        await setImmediate()
        return value
      },
      editState: () => state,
      isLost,
      close() {
        openElements.delete(number)
        // After a crash the worker no longer has the designer, so there is nothing to close.
        if (!isLost()) worker.request('close', { designer }).catch(reportUnexpected)
      },
    })
  }
}
