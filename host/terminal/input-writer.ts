import type { EventEmitter } from 'node:events'
import { writeSync } from 'node:fs'
import type { IPty } from '@lydell/node-pty'
import { errorCode } from '@tarn-forge/common/error-code'

const RETRY_DELAY_MS = 2

/** What the module's Unix terminal has beyond its declared type. */
type UnixPty = IPty & Pick<EventEmitter, 'on'> & { fd: number }

/**
 * Returns a function that sends input to the terminal without blocking. On Unix the module's own `write` spins until
 * all input is accepted, so a large paste into a program that echoes it would deadlock the host.
 */
export function createInputWriter(pty: IPty): (data: string) => void {
  if (!isUnixPty(pty)) return (data) => pty.write(data)
  const { fd } = pty
  let pending = Buffer.alloc(0)
  let retry: NodeJS.Timeout | undefined
  // The descriptor's number may be reused for another file once it is closed.
  let isClosed = false
  pty.on('close', () => {
    isClosed = true
  })

  return (data) => {
    pending = Buffer.concat([pending, Buffer.from(data)])
    if (!retry) writePending()
  }

  function writePending() {
    retry = undefined
    try {
      while (pending.length > 0 && !isClosed) pending = pending.subarray(writeSync(fd, pending))
    } catch (error) {
      // Any other error means that the terminal is closing, which its exit event reports.
      if (errorCode(error) === 'EAGAIN') retry = setTimeout(writePending, RETRY_DELAY_MS)
    }
  }
}

function isUnixPty(pty: IPty): pty is UnixPty {
  return process.platform !== 'win32' && 'fd' in pty
}
