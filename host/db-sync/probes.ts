import { runPowerShell, runProcess, systemProgram } from '@tarn-forge/process-runner'

const HIGH_INTEGRITY_SID = 'S-1-16-12288'

/** Whether this process runs as administrator. False if `whoami` can't be started. */
export async function isElevated(signal?: AbortSignal): Promise<boolean> {
  // Git for Windows can put a Unix whoami, which rejects /groups, earlier on PATH.
  const whoami = process.platform === 'win32' ? systemProgram('whoami.exe') : 'whoami'
  const { stdout, stderr } = await runProcess(whoami, ['/groups'], { signal })
  return (stdout + stderr).includes(HIGH_INTEGRITY_SID)
}

/** Whether the PowerShell module d365fo.tools is installed. False if PowerShell can't be started. */
export async function hasD365Tools(signal?: AbortSignal): Promise<boolean> {
  const { exitCode, stdout, stderr } = await runPowerShell(
    "if (Get-Module -ListAvailable d365fo.tools) { 'yes' }",
    { signal },
  )
  return exitCode === 0 && (stdout + stderr).includes('yes')
}
