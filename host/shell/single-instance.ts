import { createHash } from 'node:crypto'
import { renameSync, rmSync } from 'node:fs'
import { connect, createServer, type Server } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { errorCode } from '@tarn-forge/common/error-code'
import { isMissing } from '@tarn-forge/common/is-missing'

const isWindows = process.platform === 'win32'
/** Longer paths can't name a socket. */
const LONGEST_SOCKET_PATH = 100

/**
 * Makes this process the one application of the data folder and answers the function that gives it up. Answers null
 * when another process has it; that one is told. The socket is a door bell: nothing is ever read from it.
 */
export async function claimDataFolder(
  dataFolder: string,
  onSecondStart: () => void,
): Promise<(() => void) | null> {
  const address = socketAddress(dataFolder)
  for (;;) {
    const server = await listen(address, onSecondStart)
    if (server) return () => void server.close()
    if (await ring(address)) return null
    // A pipe of Windows goes with its process.
    if (!isWindows) await removeStaleSocket(address)
  }
}

function socketAddress(dataFolder: string): string {
  const identity = isWindows ? dataFolder.toLowerCase() : dataFolder
  const hash = createHash('sha256').update(identity).digest('hex').slice(0, 16)
  if (isWindows) return `\\\\.\\pipe\\tarn-forge-${hash}`
  const path = join(dataFolder, 'running.sock')
  return path.length <= LONGEST_SOCKET_PATH ? path : join(tmpdir(), `tarn-forge-${hash}.sock`)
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

/** True when somebody is there. */
function ring(address: string): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(address, () => {
      socket.end()
      resolve(true)
    })
    // In Windows, a pipe that an administrator's process made is closed to others.
    socket.on('error', (error) => resolve(isWindows && !isMissing(error)))
  })
}

/** Left by a process that was killed. Taken aside first: another start may have put a live one there meanwhile. */
async function removeStaleSocket(address: string) {
  const aside = `${address}.${process.pid}`
  try {
    renameSync(address, aside)
  } catch (error) {
    if (isMissing(error)) return
    throw error
  }
  if (await ring(aside)) renameSync(aside, address)
  else rmSync(aside)
}
