import { pathFromEnvValue } from '@tarn-forge/common/typed-path'
import { runPowerShell } from '@tarn-forge/process-runner'

/** The drives that may hold the package store of a development VM, as "K:". */
export interface VmDrives {
  /** Those known so far. At first only the drives that Windows names, which are always local. */
  known(): readonly string[]
  /** Asks Windows for all fixed drives, at the first call only. Returns whether there are more than before. */
  findFixed(): Promise<boolean>
}

/** Cloud-hosted VMs use K: or J:, and the downloadable VM uses C:. */
const USUAL_DRIVES = ['K:', 'C:', 'J:', 'I:']
/** DriveType 3 is a fixed drive. A folder of a disconnected network drive blocks its reader for up to a minute. */
const LIST_FIXED = "Get-CimInstance Win32_LogicalDisk -Filter 'DriveType=3' | ForEach-Object DeviceID"

export function createVmDrives(
  listFixed = async () => (await runPowerShell(LIST_FIXED)).stdout,
  { ServiceDrive, SystemDrive }: NodeJS.ProcessEnv = process.env,
  platform = process.platform,
): VmDrives {
  let drives = [ServiceDrive, SystemDrive].flatMap((drive) => pathFromEnvValue(drive) || [])
  let search: Promise<boolean> | undefined

  async function addFixed() {
    if (platform !== 'win32') return false
    const fixed: string[] = (await listFixed()).match(/\b[A-Z]:/g) ?? []
    const ordered = [...USUAL_DRIVES.filter((drive) => fixed.includes(drive)), ...fixed]
    const all = [...new Set([...drives, ...ordered])]
    const hasMore = all.length > drives.length
    drives = all
    return hasMore
  }

  return {
    known: () => drives,
    findFixed: () => (search ??= addFixed()),
  }
}
