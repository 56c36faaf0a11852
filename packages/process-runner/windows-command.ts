import { win32 } from 'node:path'
import { findProgram } from './find-program'

export interface Command {
  file: string
  args: readonly string[]
  /** The arguments are already quoted; Node must pass them on unchanged. */
  verbatim?: boolean
}

/** cmd.exe interprets these characters even between quotes, and has no reliable way to escape them. */
const UNSAFE_FOR_CMD = /["%\r\n]/

/**
 * Returns what to spawn on Windows. The program is resolved here because Windows would look in the working folder
 * first, which may be a cloned repository. Batch files run through cmd.exe with every argument quoted.
 */
export function windowsCommand(program: string, args: readonly string[], env: NodeJS.ProcessEnv): Command {
  const file = findProgram(program, env, 'win32')
  if (!file) throw Object.assign(new Error('the program was not found'), { code: 'ENOENT' })
  if (!/\.(cmd|bat)$/i.test(file)) return { file, args }

  const words = [file, ...args]
  if (words.some((word) => UNSAFE_FOR_CMD.test(word))) {
    throw Object.assign(new Error('an argument cannot be passed to a batch file'), { code: 'EINVAL' })
  }
  // Trailing backslashes are doubled so that they don't escape the closing quote.
  const line = words.map((word) => `"${word.replace(/\\+$/, '$&$&')}"`).join(' ')
  return { file: systemProgram('cmd.exe'), args: ['/d', '/v:off', '/s', '/c', `"${line}"`], verbatim: true }
}

/** Returns the absolute path of a program that ships with Windows. */
export function systemProgram(name: string): string {
  return win32.join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', name)
}
