import { runPowerShell } from '@tarn-forge/process-runner'
import type { Platform } from './manifest'

/** Loading the module takes some seconds, and a package must not wait for a PowerShell that hangs. */
const TIMEOUT_MS = 60_000

/** Reads the version and release of the installed platform through d365fo.tools. What it doesn't know is "". */
export async function readInstalledPlatform(signal?: AbortSignal): Promise<Platform> {
  const { stdout } = await runPowerShell('Get-D365ProductInformation | Format-List *', {
    timeoutMs: TIMEOUT_MS,
    signal,
  })
  // The values are recognised by their form, since the names of the cmdlet's properties aren't documented.
  return {
    version: /(?<![\w.-])7\.0\.\d+\.\d+(?![\w.-])/.exec(stdout)?.[0] ?? '',
    release: /(?<![\w.-])Update\d+(?![\w.-])/.exec(stdout)?.[0] ?? '',
  }
}
