import { randomInt } from 'node:crypto'
import { appendFileSync, mkdirSync, renameSync, statSync } from 'node:fs'
import { hostname } from 'node:os'
import { join } from 'node:path'

export interface LogRecord {
  /** "info", "warn" or "error". */
  level: string
  channel: string
  msg: string
  opId?: string
}

/** The host's structured log: one JSON object per line, one file per day. Its methods never throw. */
export interface LogFile {
  record(record: LogRecord): void
  /** Returns a new operation id, made of a per-process counter and a random suffix. */
  newOpId(): string
}

const DEFAULT_MAX_BYTES = 5 * 1024 * 1024

/** The log files are in the "Logs" subfolder of the data folder. */
export function createLogFile(dataFolder: string, maxBytes = DEFAULT_MAX_BYTES): LogFile {
  const folder = join(dataFolder, 'Logs')
  const machine = hostname()
  let active: { path: string; bytes: number } | null = null
  let operations = 0

  function openToday() {
    const path = join(folder, logFileNameFor(new Date()))
    if (active?.path === path) return active
    mkdirSync(folder, { recursive: true })
    return (active = { path, bytes: statSync(path, { throwIfNoEntry: false })?.size ?? 0 })
  }

  return {
    record({ level, channel, msg, opId }) {
      try {
        const record = { ts: new Date().toISOString(), level, channel, msg, opId, machine, pid: process.pid }
        const line = `${JSON.stringify(record)}\n`
        const length = Buffer.byteLength(line)
        const file = openToday()
        if (file.bytes > 0 && file.bytes + length > maxBytes) {
          rotate(file.path)
          file.bytes = 0
        }
        appendFileSync(file.path, line)
        file.bytes += length
      } catch (error) {
        // Reopen the file for the next record: the folder may have been deleted, or a backup briefly locked.
        active = null
        console.warn(`[logger] file logging failed, falling back to console: ${error}`)
        console.warn(`[${channel}] ${msg}`)
      }
    },
    newOpId() {
      operations = (operations + 1) >>> 0
      const random = randomInt(36 ** 8)
      return `op-${operations.toString(36)}-${random.toString(36).padStart(8, '0')}`
    },
  }
}

/** Days change at midnight UTC. */
export function logFileNameFor(time: Date): string {
  return `tarn-forge-${time.toISOString().slice(0, 10)}.jsonl`
}

/** Keeps two backups per day; ".1" is the newer one. */
function rotate(path: string) {
  if (statSync(`${path}.1`, { throwIfNoEntry: false })) renameSync(`${path}.1`, `${path}.2`)
  renameSync(path, `${path}.1`)
}
