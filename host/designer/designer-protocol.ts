import type { EditState, ElementDesigner, ElementLookups } from './element-designer'
import type { ElementSource, OpenResult } from './open-designer'

export type DesignerMember = Exclude<keyof ElementDesigner, 'session'>

/** The requests of the host to the designer worker. */
export interface DesignerWorkerMethods {
  /** `lookups` identifies the element in each `LookupEvent`. */
  open: { args: ElementSource & { lookups: number }; result: OpenResult<number> }
  /** Calls a member of the designer with the number that "open" has returned. */
  call: {
    args: { designer: number; member: DesignerMember; args: unknown[] }
    /** `json` is the value. The host parses megabytes of text in half the time that it needs for a clone. */
    result: { json: string; state: EditState }
  }
  close: { args: { designer: number }; result: unknown }
  /** The response to a `LookupEvent`: a value, or the message of an error. */
  lookedUp: { args: { lookup: number; value?: unknown; error?: string }; result: unknown }
  shutdown: { args: object; result: unknown }
}

/** The worker asks for other elements, because only the host has the index. */
export interface LookupEvent {
  type: 'lookup'
  lookup: number
  find: keyof ElementLookups
  name: string
  lookups: number
}
