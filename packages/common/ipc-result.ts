/** The result of a request handler: data, a refusal with its reason, or a dialog the user dismissed. */
export type IpcResult<T = unknown> =
  | ({ ok: true; already?: true; warning?: string } & T)
  | { ok: false; reason: string; canceled?: undefined }
  | { ok: false; canceled: true; reason?: undefined }

/** Like `IpcResult`, for channels that report the reason in `error`. */
export type ErrorResult<T = unknown> =
  | ({ ok: true } & T)
  | { ok: false; error: string; canceled?: undefined }
  | { ok: false; canceled: true; error?: undefined }

export function refuse(reason: string): { ok: false; reason: string } {
  return { ok: false, reason }
}

/** Runs the work and returns its result, or what it throws as a refusal. */
export async function refuseOnError<R extends { ok: boolean }>(
  work: () => R | Promise<R>,
): Promise<R | ReturnType<typeof refuse>> {
  try {
    return await work()
  } catch (error) {
    return refuse(messageOf(error))
  }
}

export function failedWith(error: unknown): { ok: false; error: string } {
  return { ok: false, error: messageOf(error) }
}

/** Runs the work and returns its fields as a success, or what it throws as a failure. */
export async function toErrorResult<T>(work: () => T | Promise<T>): Promise<ErrorResult<T>> {
  try {
    return { ok: true, ...(await work()) }
  } catch (error) {
    return failedWith(error)
  }
}

export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error)
}
