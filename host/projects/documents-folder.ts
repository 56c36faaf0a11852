import { homedir } from 'node:os'
import { join } from 'node:path'
import { isWholePath } from '@tarn-forge/common/typed-path'
import { runPowerShell } from '@tarn-forge/process-runner'

let onWindows: Promise<string> | undefined

/** Returns the user's documents folder. Windows knows where it is: often in OneDrive, or on another drive. */
export async function documentsFolder(): Promise<string> {
  const usual = join(homedir(), 'Documents')
  if (process.platform !== 'win32') return usual
  onWindows ??= runPowerShell("[Environment]::GetFolderPath('MyDocuments')").then(({ stdout }) =>
    stdout.trim(),
  )
  const folder = await onWindows
  return isWholePath(folder) ? folder : usual
}
