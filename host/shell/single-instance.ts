import { createHash } from 'node:crypto'
import { renameSync } from 'node:fs'
import { connect, createServer, type Socket } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { errorCode } from '@tarn-forge/common/error-code'
import { isMissing } from '@tarn-forge/common/is-missing'
import { removePathSync } from '@tarn-forge/common/remove-path'

const isWindows = process.platform === 'win32'
/** Unix socket paths are limited to about this length. */
const MAX_SOCKET_PATH_LENGTH = 100

interface Holder {
  onSecondStart(): void
  /** While true, a second start waits until this process releases the lock or exits. */
  isQuitting(): boolean
}

/** What became of the notification when another process holds the lock; "denied" if that one runs as administrator. */
type Held = 'notified' | 'denied'
type Release = () => void

/**
 * Locks the data folder for this process and returns a function that releases it. If another process holds the lock,
 * notifies that process. The lock is a socket; connecting to it is the notification.
 */
export async function claimDataFolder(dataFolder: string, holder: Holder): Promise<Release | Held> {
  const [address = '', elsewhere] = addressesOf(dataFolder)
  return claim(address, holder).catch((error: unknown) => {
    if (!elsewhere) throw error
    return claim(elsewhere, holder)
  })
}

/** Notifies the process that holds the data folder, like a second start. Returns null if there is none. */
export async function notifyHolder(dataFolder: string): Promise<Held | null> {
  for (const address of addressesOf(dataFolder)) {
    const held = await notify(address)
    if (held) return held
  }
  return null
}

/** The second address is for drives that can't hold sockets, such as FAT volumes and network shares. */
function addressesOf(dataFolder: string): string[] {
  const identity = isWindows ? dataFolder.toLowerCase() : dataFolder
  const name = `tarn-forge-${createHash('sha256').update(identity).digest('hex').slice(0, 16)}`
  if (isWindows) return [`\\\\.\\pipe\\${name}`]
  const path = join(dataFolder, 'running.sock')
  const elsewhere = join(tmpdir(), `${name}.sock`)
  return path.length > MAX_SOCKET_PATH_LENGTH ? [elsewhere] : [path, elsewhere]
}

async function claim(address: string, holder: Holder): Promise<Release | Held> {
  for (;;) {
    const release = await listen(address, holder)
    if (release) return release
    const held = await notify(address)
    if (held) return held
    // A Windows named pipe disappears with its process, so it is never stale.
    if (!isWindows) await removeStaleSocket(address)
  }
}

function listen(address: string, { onSecondStart, isQuitting }: Holder): Promise<Release | null> {
  return new Promise((resolve, reject) => {
    const waiting = new Set<Socket>()
    const server = createServer((socket) => {
      socket.on('error', () => {})
      if (isQuitting()) {
        waiting.add(socket)
        socket.write('quitting')
        return
      }
      socket.end()
      onSecondStart()
    })
    const release = () => {
      server.close()
      for (const socket of waiting) socket.destroy()
    }
    server.on('error', (error) => (errorCode(error) === 'EADDRINUSE' ? resolve(null) : reject(error)))
    server.listen(address, () => {
      server.unref()
      resolve(release)
    })
  })
}

/** Returns null if no process is listening on the address. If one is quitting, waits until it has gone. */
function notify(address: string): Promise<Held | null> {
  return new Promise((resolve) => {
    const socket = connect(address)
    let isQuitting = false
    socket.on('data', () => {
      isQuitting = true
    })
    socket.on('end', () => resolve(isQuitting ? null : 'notified'))
    socket.on('error', (error) => {
      const isInUse = isWindows ? !isMissing(error) : errorCode(error) === 'EACCES'
      resolve(isInUse && !isQuitting ? 'denied' : null)
    })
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
  if (await notify(renamed)) renameSync(renamed, address)
  else removePathSync(renamed)
}
