import type { ChatApprovalRequest } from './channels'

export interface ApprovalGate {
  /** Asks every window and waits, without a time limit, for the first response or `denyAll`. */
  approveTool(request: Omit<ChatApprovalRequest, 'approvalId'>): Promise<boolean>
  /** Returns false if the approval isn't pending. */
  resolve(approvalId: string, approved: boolean): boolean
  denyAll(): void
  /** The request that waits for a response, for a window that opens meanwhile. */
  pending(): ChatApprovalRequest | null
}

export function createApprovalGate(push: (request: ChatApprovalRequest) => void): ApprovalGate {
  const pending = new Map<string, { request: ChatApprovalRequest; settle: (approved: boolean) => void }>()
  let counter = 0

  function resolve(approvalId: string, approved: boolean): boolean {
    pending.get(approvalId)?.settle(approved)
    return pending.delete(approvalId)
  }

  return {
    approveTool: (details) =>
      new Promise((settle) => {
        const request = { approvalId: `approval-${++counter}`, ...details }
        pending.set(request.approvalId, { request, settle })
        push(request)
      }),
    resolve,
    denyAll() {
      for (const approvalId of pending.keys()) resolve(approvalId, false)
    },
    pending: () => [...pending.values()].at(-1)?.request ?? null,
  }
}
