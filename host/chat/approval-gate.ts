import type { ChatApprovalRequest } from './channels'

export interface ApprovalGate {
  /**
   * Asks every window and waits, without a time limit, for the first response or `denyAll`. Resolves with null if
   * `outdated` is aborted first; the next request then replaces this one.
   */
  approveTool(
    request: Omit<ChatApprovalRequest, 'approvalId' | 'replaces'>,
    outdated: AbortSignal,
  ): Promise<boolean | null>
  /** Returns false if the approval isn't pending. */
  resolve(approvalId: string, approved: boolean): boolean
  denyAll(): void
  /** The request that waits for a response, for a window that opens meanwhile. */
  pending(): ChatApprovalRequest | null
}

export function createApprovalGate(push: (request: ChatApprovalRequest) => void): ApprovalGate {
  const pending = new Map<
    string,
    { request: ChatApprovalRequest; settle: (approved: boolean | null) => void }
  >()
  let counter = 0
  let replaced: string | undefined

  function settle(approvalId: string, approved: boolean | null): boolean {
    pending.get(approvalId)?.settle(approved)
    return pending.delete(approvalId)
  }

  return {
    approveTool: (details, outdated) =>
      new Promise((settleRequest) => {
        const approvalId = `approval-${++counter}`
        const request = { approvalId, ...details, ...(replaced && { replaces: replaced }) }
        replaced = undefined
        pending.set(approvalId, { request, settle: settleRequest })
        outdated.addEventListener('abort', () => {
          if (settle(approvalId, null)) replaced = approvalId
        })
        push(request)
      }),
    resolve: settle,
    denyAll() {
      for (const approvalId of pending.keys()) settle(approvalId, false)
    },
    pending: () => [...pending.values()].at(-1)?.request ?? null,
  }
}
