import type { spawn } from '@lydell/node-pty'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { PTY_MODULE } from '@tarn-forge/common/pty-module'

export type SpawnPty = typeof spawn

/** Returns null when the native module is missing or can't be loaded on this machine. */
export async function loadPty(): Promise<SpawnPty | null> {
  try {
    return (await import('@lydell/node-pty')).spawn ?? null
  } catch (error) {
    console.log(`[terminal] ${PTY_MODULE} unavailable: ${messageOf(error)}`)
    return null
  }
}
