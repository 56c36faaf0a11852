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

export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error)
}
