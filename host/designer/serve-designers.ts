import { messageOf } from '@tarn-forge/common/ipc-result'
import { accept } from '@tarn-forge/xml-metadata/designer/result'
import type { WorkerReply } from '../workers/worker-messages'
import type { DesignerWorkerMethods, LookupEvent } from './designer-protocol'
import { type ElementDesigner, type ElementLookups, editStateOf } from './element-designer'
import { openDesigner } from './open-designer'

type Methods = {
  [M in Exclude<keyof DesignerWorkerMethods, 'shutdown'>]: (
    args: DesignerWorkerMethods[M]['args'],
  ) => Promise<DesignerWorkerMethods[M]['result']> | DesignerWorkerMethods[M]['result']
}

interface PendingLookup {
  resolve(value: never): void
  reject(error: Error): void
}

/** Holds the open designers. Returns the function that receives the host's requests. */
export function serveDesigners(post: (message: WorkerReply | LookupEvent) => void) {
  const designers = new Map<number, ElementDesigner>()
  const pending = new Map<number, PendingLookup>()
  let lastDesigner = 0
  let lastLookup = 0

  const askHost = (lookups: number, find: keyof ElementLookups) => (name: string) =>
    new Promise<never>((resolve, reject) => {
      pending.set(++lastLookup, { resolve, reject })
      post({ type: 'lookup', lookup: lastLookup, find, name, lookups })
    })

  const methods: Methods = {
    open({ lookups, ...element }) {
      const asking: ElementLookups = {
        findEdt: askHost(lookups, 'findEdt'),
        findMenuItemTypes: askHost(lookups, 'findMenuItemTypes'),
        findDataSourceFields: askHost(lookups, 'findDataSourceFields'),
        findDataSourceElement: askHost(lookups, 'findDataSourceElement'),
        findMemberUses: askHost(lookups, 'findMemberUses'),
      }
      const opened = openDesigner(asking, element)
      if (!opened.ok) return opened
      designers.set(++lastDesigner, opened.value)
      return accept(lastDesigner)
    },
    async call({ designer: number, member, args }) {
      const designer = designers.get(number)
      if (!designer) throw new Error('the designer was closed')
      const run = designer[member] as (...args: unknown[]) => unknown
      const json = JSON.stringify((await run(...args)) ?? null)
      return { json, state: editStateOf(designer) }
    },
    close: ({ designer }) => designers.delete(designer),
    lookedUp({ lookup, value, error }) {
      const { resolve, reject } = pending.get(lookup)!
      pending.delete(lookup)
      if (error === undefined) resolve(value as never)
      else reject(new Error(error))
    },
  }

  return async ({ id, method, ...args }: { id: number; method: keyof Methods }) => {
    try {
      post({ id, result: await methods[method](args as never) })
    } catch (error) {
      post({ id, error: messageOf(error) })
    }
  }
}
