import { failedWith } from '@tarn-forge/common/ipc-result'

/** Turns a rejected request into a refusal, so that the caller reports both the same way. */
export function orRefusal<T>(request: Promise<T>): Promise<T | { ok: false; error: string }> {
  return request.catch(failedWith)
}
