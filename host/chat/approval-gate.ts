import type { ChatApprovalRequest } from './channels'

export interface ApprovalGate {
  /** Asks every window and waits, without a time limit, for the first response or `denyAll`. */
  approveTool(request: Omit<ChatApprovalRequest, 'approvalId'>): Promise<boolean>
  /** Returns false if the approval isn't pending. */
  resolve(approvalId: string, approved: boolean): boolean
  denyAll(): void
}

export function createApprovalGate(push: (request: ChatApprovalRequest) => void): ApprovalGate {
  const pending = new Map<string, (approved: boolean) => void>()
  let counter = 0

  function resolve(approvalId: string, approved: boolean): boolean {
    pending.get(approvalId)?.(approved)
    return pending.delete(approvalId)
  }

  return {
    approveTool: (request) =>
      new Promise((settle) => {
        const approvalId = `approval-${++counter}`
        pending.set(approvalId, settle)
        push({ approvalId, ...request })
      }),
    resolve,
    denyAll() {
      for (const approvalId of pending.keys()) resolve(approvalId, false)
    },
  }
}
