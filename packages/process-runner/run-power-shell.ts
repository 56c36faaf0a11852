import { type ProcessResult, type RunOptions, runProcess } from './run-process'

/** Windows PowerShell writes in the console's code page otherwise. Some machines' policies forbid the assignment. */
const WRITE_UTF8 = 'try { [Console]::OutputEncoding = [Text.UTF8Encoding]::new($false) } catch {}'

/** Runs a command with Windows PowerShell. Pass outside text in an environment variable, to avoid injection. */
export function runPowerShell(command: string, options?: RunOptions): Promise<ProcessResult> {
  return runProcess('powershell', ['-NoProfile', '-Command', `${WRITE_UTF8}; ${command}`], options)
}
