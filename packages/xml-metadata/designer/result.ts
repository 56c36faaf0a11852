import { type Result, refuse } from '@tarn-forge/common/ipc-result'

/** The designers report a refusal as a value, with a reason for the user, and leave their state unchanged. */
export type DesignerResult<T = true> = Result<{ value: T }>

export const APPLIED: DesignerResult = { ok: true, value: true }

export function accept<T>(value: T): DesignerResult<T> {
  return { ok: true, value }
}

export function refuseUnknownNode(nodeId: string) {
  return refuse(`unknown node "${nodeId}"`)
}
