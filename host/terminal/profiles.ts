import type { TerminalProfile } from './channels'

/** The id of each shell is also its command. */
const SHELLS = [
  { id: 'pwsh', label: 'PowerShell (pwsh)' },
  { id: 'powershell', label: 'Windows PowerShell' },
  { id: 'cmd', label: 'Command Prompt' },
] as const

/** Returns the profiles whose programs are installed. The first is the default. */
export function detectProfiles(
  resolveOnPath: (command: string) => string | undefined,
  platform: NodeJS.Platform = process.platform,
): TerminalProfile[] {
  const profiles: TerminalProfile[] = []
  for (const shell of SHELLS) {
    const fallback = shell.id === 'cmd' && platform === 'win32' ? 'cmd.exe' : undefined
    const program = resolveOnPath(shell.id) ?? fallback
    if (program) profiles.push({ ...shell, ...commandFor(program) })
  }
  const kimi = resolveOnPath('kimi')
  if (kimi) profiles.push({ id: 'kimi-cli', label: 'Kimi CLI', ...commandFor(kimi) })
  return profiles
}

/**
 * A batch file can't be spawned directly. Without "call", cmd.exe would remove the quotes around some paths, such as
 * those in "Program Files (x86)".
 */
function commandFor(program: string): Pick<TerminalProfile, 'program' | 'args'> {
  return /\.(cmd|bat)$/i.test(program)
    ? { program: 'cmd.exe', args: ['/c', 'call', program] }
    : { program, args: [] }
}
