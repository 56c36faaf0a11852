import { parseJson } from '@tarn-forge/common/parse-json'
import { fieldsOf, isNonEmptyString, isRecord, optionalString } from '@tarn-forge/common/type-guards'
import type { DebugAdapterSpec } from './channels'

export type ResolvedAdapter = DebugAdapterSpec & { args: string[] }

/** Returns the adapter that the unchecked `spec` names, else the one that the environment names, else null. */
export function resolveAdapterSpec(spec: unknown, environment: NodeJS.ProcessEnv): ResolvedAdapter | null {
  const { command, args, cwd, env } = fieldsOf(spec)
  if (isNonEmptyString(command)) {
    return {
      command,
      args: stringsIn(args),
      cwd: optionalString(cwd),
      env: isRecord(env) ? Object.fromEntries(Object.entries(env).filter(hasStringValue)) : undefined,
    }
  }
  const { XPP_DAP_ADAPTER, XPP_DAP_ADAPTER_ARGS = null } = environment
  return XPP_DAP_ADAPTER
    ? { command: XPP_DAP_ADAPTER, args: stringsIn(parseJson(XPP_DAP_ADAPTER_ARGS)) }
    : null
}

function stringsIn(list: unknown): string[] {
  return Array.isArray(list) ? list.filter((item) => typeof item === 'string') : []
}

function hasStringValue(entry: [string, unknown]): entry is [string, string] {
  return typeof entry[1] === 'string'
}
