import { refuse } from '@tarn-forge/common/ipc-result'

/** The designers report a refusal as a value, with a reason for the user, and leave their state unchanged. */
export type DesignerResult<T = true> = { ok: true; value: T } | { ok: false; reason: string }

export const APPLIED: DesignerResult = { ok: true, value: true }

export function accept<T>(value: T): DesignerResult<T> {
  return { ok: true, value }
}

export function refuseUnknownNode(nodeId: string) {
  return refuse(`unknown node "${nodeId}"`)
}
