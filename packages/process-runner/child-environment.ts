/** Holds a service principal's secret, which only the sign-in of `pac` receives, as an argument. */
export const CLIENT_SECRET_VARIABLE = 'XPP_UDE_CLIENT_SECRET'

const WINDOWS_POWERSHELL = /(^|[\\/])powershell(\.exe)?$/i

/**
 * The variables that a child process inherits. The secret is left out, since shells and tools can print or log them.
 * Windows PowerShell gets no PSModulePath: the one of PowerShell 7, from which this application may have been started,
 * leads to modules that it can't load. Without the variable it uses its own default.
 */
export function childEnvironment(program: string): NodeJS.ProcessEnv {
  const omitted = [CLIENT_SECRET_VARIABLE]
  if (WINDOWS_POWERSHELL.test(program)) omitted.push('PSMODULEPATH')
  // Windows ignores the case of variable names.
  return Object.fromEntries(
    Object.entries(process.env).filter(([name]) => !omitted.includes(name.toUpperCase())),
  )
}
