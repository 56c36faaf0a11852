import { appendFileSync, existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { parseJson } from '@tarn-forge/common/parse-json'
import { removePathSync } from '@tarn-forge/common/remove-path'
import { fieldsOf, isNonEmptyString } from '@tarn-forge/common/type-guards'

/** Appends one event to the proof log as a JSON line. */
export type ProofLog = (event: string, details?: object) => void

/**
 * Returns the log of the update-proof mode, or null if the mode is off. A release test turns the mode on to follow
 * an update from the check to the relaunch.
 */
export function openProofLog(dataFolder: string, env: NodeJS.ProcessEnv): ProofLog | null {
  const logPath = resolveLogPath(dataFolder, env)
  if (!logPath) return null
  return (event, details) => {
    const line = JSON.stringify({ ts: new Date().toISOString(), event, ...details })
    bestEffort(() => appendFileSync(logPath, `${line}\n`))
  }
}

function resolveLogPath(dataFolder: string, env: NodeJS.ProcessEnv): string | null {
  const defaultLog = join(dataFolder, 'canary-update-proof.log')
  const marker = join(dataFolder, 'canary-update-proof.json')

  if (env.XPP_CANARY_UPDATE_PROOF === '1') {
    const log = env.XPP_CANARY_UPDATE_PROOF_LOG || defaultLog
    // The installer relaunches the application without these variables; the marker keeps the mode on for that run.
    bestEffort(() => writeFileSync(marker, JSON.stringify({ log })))
    return log
  }
  const override = env.XPP_CANARY_UPDATE_PROOF_FILE
  if (override && existsSync(override)) return readCanaryMarker(override) ?? defaultLog
  if (!existsSync(marker)) return null
  const log = readCanaryMarker(marker) ?? defaultLog
  bestEffort(() => removePathSync(marker))
  return log
}

function readCanaryMarker(path: string): string | null {
  const { log } = fieldsOf(parseJson(bestEffort(() => readFileSync(path, 'utf8'))))
  return isNonEmptyString(log) ? log : null
}

/** The mode only observes, so its file errors must not disturb an update. */
function bestEffort<T>(action: () => T): T | null {
  try {
    return action()
  } catch {
    return null
  }
}
