import { createHash } from 'node:crypto'
import { renameSync, rmSync } from 'node:fs'
import { connect, createServer, type Server } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { errorCode } from '@tarn-forge/common/error-code'
import { isMissing } from '@tarn-forge/common/is-missing'

const isWindows = process.platform === 'win32'
/** Unix socket paths are limited to about this length. */
const MAX_SOCKET_PATH_LENGTH = 100

/**
 * Locks the data folder for this process and returns a function that releases it. If another process holds the lock,
 * notifies that process and returns null. The lock is a socket; connecting to it is the notification.
 */
export async function claimDataFolder(
  dataFolder: string,
  onSecondStart: () => void,
): Promise<(() => void) | null> {
  const address = socketAddress(dataFolder)
  for (;;) {
    const server = await listen(address, onSecondStart)
    if (server) return () => void server.close()
    if (await canConnect(address)) return null
    // A Windows named pipe disappears with its process, so it is never stale.
    if (!isWindows) await removeStaleSocket(address)
  }
}

function socketAddress(dataFolder: string): string {
  const identity = isWindows ? dataFolder.toLowerCase() : dataFolder
  const hash = createHash('sha256').update(identity).digest('hex').slice(0, 16)
  if (isWindows) return `\\\\.\\pipe\\tarn-forge-${hash}`
  const path = join(dataFolder, 'running.sock')
  return path.length <= MAX_SOCKET_PATH_LENGTH ? path : join(tmpdir(), `tarn-forge-${hash}.sock`)
}

function listen(address: string, onConnection: () => void): Promise<Server | null> {
  return new Promise((resolve, reject) => {
    const server = createServer((socket) => {
      socket.on('error', () => {}).end()
      onConnection()
    })
    server.on('error', (error) => (errorCode(error) === 'EADDRINUSE' ? resolve(null) : reject(error)))
    server.listen(address, () => resolve(server.unref()))
  })
}

/** Returns true when a process is listening on the address. */
function canConnect(address: string): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(address, () => {
      socket.end()
      resolve(true)
    })
    // On Windows, a pipe created by an elevated process denies access to others, but it is still in use.
    socket.on('error', (error) => resolve(isWindows && !isMissing(error)))
  })
}

/**
 * Removes the socket of a killed process. It is renamed and checked again first, because a concurrent start may have
 * replaced it with a live one.
 */
async function removeStaleSocket(address: string) {
  const renamed = `${address}.${process.pid}`
  try {
    renameSync(address, renamed)
  } catch (error) {
    if (isMissing(error)) return
    throw error
  }
  if (await canConnect(renamed)) renameSync(renamed, address)
  else rmSync(renamed)
}
