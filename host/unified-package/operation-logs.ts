import { messageOf } from '@tarn-forge/common/ipc-result'
import { fieldsOf, optionalString } from '@tarn-forge/common/type-guards'

export interface OperationLogDeps<Profile> {
  /** Returns an access token for the profile's Dataverse endpoint. */
  acquireToken?(profile: Profile): Promise<string | null | undefined>
  fetchJson?(url: string, token: string): Promise<unknown>
}

export interface OperationLogEntry {
  operationId?: string
  status?: string
  startTime?: string
  endTime?: string
  raw: unknown
}

type FailureReason = 'token-unavailable' | 'retrieval-unverified' | 'query-failed'

export type OperationLogResult =
  | { ok: true; correlationId: string; source: 'dataverse'; entries: OperationLogEntry[] }
  | { ok: false; reason: FailureReason; detail: string }

const OPERATION_LOG_RETRIEVAL_UNVERIFIED =
  "Track the operation in the environment's Operation history with the correlation ID; logs are downloadable from the Package Manager app."

/** Looks up a server operation in a UDE's history. It has no caller yet, because only pac holds a token. */
export async function retrieveOperationLogs<Profile extends { dataverseUrl: string }>(
  profile: Profile,
  correlationId: string,
  { acquireToken, fetchJson }: OperationLogDeps<Profile> = {},
): Promise<OperationLogResult> {
  if (!acquireToken) {
    return failure('token-unavailable', "Tarnforge can't sign in to Dataverse itself. ")
  }
  try {
    const token = await acquireToken(profile)
    if (!token)
      return failure('token-unavailable', `token acquisition returned no token for ${profile.dataverseUrl}. `)
    if (!fetchJson) return failure('retrieval-unverified')

    const filter = encodeURIComponent(`msprov_correlationid eq '${correlationId.replaceAll("'", "''")}'`)
    const url = `${profile.dataverseUrl.replace(/\/+$/, '')}/api/data/v9.2/msprov_operationhistories?$filter=${filter}`
    const { value } = fieldsOf(await fetchJson(url, token))
    return {
      ok: true,
      correlationId,
      source: 'dataverse',
      entries: Array.isArray(value) ? value.map(toEntry) : [],
    }
  } catch (error) {
    return failure('query-failed', `operation log retrieval failed: ${messageOf(error)}. `)
  }
}

function failure(reason: FailureReason, explanation = ''): OperationLogResult {
  return { ok: false, reason, detail: explanation + OPERATION_LOG_RETRIEVAL_UNVERIFIED }
}

function toEntry(raw: unknown): OperationLogEntry {
  const fields = fieldsOf(raw)
  return {
    operationId: optionalString(fields.msprov_operationhistoryid),
    status: optionalString(fields.msprov_status),
    startTime: optionalString(fields.msprov_starttime),
    endTime: optionalString(fields.msprov_endtime),
    raw,
  }
}
