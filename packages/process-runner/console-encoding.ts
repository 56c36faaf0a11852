import { spawnSync } from 'node:child_process'
import iconv, { type Encoding } from 'iconv-lite'
import { systemProgram } from './windows-command'

const CHCP_TIMEOUT_MS = 5000

let encoding: Encoding | undefined

/**
 * Returns the encoding in which console programs write on this machine. Windows is asked once, synchronously, so call
 * this only for output that isn't UTF-8.
 */
export function consoleEncoding(): Encoding {
  encoding ??= process.platform === 'win32' ? encodingOfCodePage(runChcp()) : 'utf8'
  return encoding
}

/** The text around the number is localised: "Active code page: 437", "Aktive Codepage: 850." */
export function encodingOfCodePage(chcpOutput: string): Encoding {
  const name = `cp${/\d+/.exec(chcpOutput)?.[0]}`
  return iconv.encodingExists(name) ? name : 'utf8'
}

/** Like every child process, `chcp` gets a hidden console of its own, so it reports the code page of those. */
function runChcp(): string {
  const { stdout } = spawnSync(systemProgram('chcp.com'), {
    windowsHide: true,
    encoding: 'latin1',
    timeout: CHCP_TIMEOUT_MS,
  })
  return stdout ?? ''
}
