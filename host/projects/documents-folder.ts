import { homedir } from 'node:os'
import { join } from 'node:path'
import { isWholePath } from '@tarn-forge/common/typed-path'
import { runPowerShell } from '@tarn-forge/process-runner'

/** Where policies restrict scripts, PowerShell still reads the registry, but calls no methods of .NET. */
const READ_FOLDER =
  "(Get-ItemProperty 'HKCU:\\Software\\Microsoft\\Windows\\CurrentVersion\\Explorer\\User Shell Folders').Personal"
/** The New Project dialog waits for the answer. */
const TIMEOUT_MS = 10_000

let onWindows: Promise<string> | undefined

/** Returns the user's documents folder. On Windows it is often in OneDrive, or on another drive. */
export async function documentsFolder(): Promise<string> {
  const usual = join(homedir(), 'Documents')
  if (process.platform !== 'win32') return usual
  onWindows ??= runPowerShell(READ_FOLDER, { timeoutMs: TIMEOUT_MS }).then(({ stdout }) => stdout.trim())
  const folder = await onWindows
  return isWholePath(folder) ? folder : usual
}
