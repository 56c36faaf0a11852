import { messageOf } from '@tarn-forge/common/ipc-result'
import { BuilderError } from '@tarn-forge/scaffolding/builders/params'

/** An expected reason to refuse a request; its message is shown as it is. */
export class RefusalError extends Error {}

export function errorText(error: unknown): string {
  return error instanceof BuilderError ? error.reason : messageOf(error)
}

/** Runs a check whose failure is a message for the user. */
export async function refuseUnless(check: () => Promise<unknown>): Promise<void> {
  try {
    await check()
  } catch (cause) {
    throw new RefusalError(`refused: ${messageOf(cause)}. No file was written.`, { cause })
  }
}

/** Runs one step of a plan, and turns its failure into a refusal that begins with `prefix`. */
export async function attempt<T>(prefix: string, step: () => T | Promise<T>): Promise<T> {
  try {
    return await step()
  } catch (cause) {
    throw new RefusalError(`${prefix}: ${errorText(cause)}`, { cause })
  }
}
