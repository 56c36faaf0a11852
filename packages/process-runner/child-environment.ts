/** Holds a service principal's secret, which only the sign-in of `pac` receives, as an argument. */
export const CLIENT_SECRET_VARIABLE = 'XPP_UDE_CLIENT_SECRET'

/** The variables that a child process inherits. The secret is left out, since shells and tools can print or log them. */
export function childEnvironment(): NodeJS.ProcessEnv {
  // Windows ignores the case of variable names.
  return Object.fromEntries(
    Object.entries(process.env).filter(([name]) => name.toUpperCase() !== CLIENT_SECRET_VARIABLE),
  )
}
