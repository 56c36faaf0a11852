import { spawn } from 'node:child_process'
import { access } from 'node:fs/promises'
import { dirname, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import { childEnvironment, systemProgram } from '@tarn-forge/process-runner'

// On Windows the tools need a full path: a bare name would be looked up in the working folder first.

/** Shows a file in the system's file explorer. */
export async function reveal(path: string): Promise<void> {
  const file = resolve(path)
  await access(file)
  if (process.platform === 'win32') {
    // Explorer parses its own command line, quotes included; a Windows path can't contain a quote. It exits with code
    // 1 even on success.
    await startTool(systemProgram('..\\explorer.exe'), [`/select,"${file}"`], {
      verbatim: true,
      ignoreExitCode: true,
    })
  } else if (process.platform === 'darwin') {
    await startTool('open', ['-R', file])
  } else {
    const address = pathToFileURL(file).href.replaceAll(',', '%2C') // commas separate the items of an array
    await startTool('dbus-send', [
      '--session',
      '--print-reply',
      '--dest=org.freedesktop.FileManager1',
      '/org/freedesktop/FileManager1',
      'org.freedesktop.FileManager1.ShowItems',
      `array:string:${address}`,
      'string:',
    ]).catch(() => startTool('xdg-open', [dirname(file)]))
  }
}

/** Opens an address in the user's own browser. */
export async function openLink(address: string): Promise<void> {
  const url = URL.canParse(address) ? new URL(address) : undefined
  if (url?.protocol !== 'https:' && url?.protocol !== 'http:') {
    throw new Error(`only http: and https: addresses can be opened, not "${address}"`)
  }
  if (process.platform === 'win32')
    await startTool(systemProgram('rundll32.exe'), ['url.dll,FileProtocolHandler', url.href])
  else await startTool(process.platform === 'darwin' ? 'open' : 'xdg-open', [url.href])
}

/** Some launchers keep running as long as the program they start; after this time they count as successful. */
const STARTED_MS = 3_000

function startTool(
  program: string,
  args: string[],
  { verbatim = false, ignoreExitCode = false } = {},
): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, {
      env: childEnvironment(program),
      stdio: 'ignore',
      detached: true,
      windowsVerbatimArguments: verbatim,
    })
    const started = setTimeout(resolve, STARTED_MS)
    child.unref()
    child.on('error', (error) => {
      clearTimeout(started)
      reject(new Error(`${program} can't be started (${error.message})`))
    })
    child.on('exit', (code) => {
      clearTimeout(started)
      if (code === 0 || ignoreExitCode) resolve()
      else reject(new Error(`${program} ended with exit code ${code}`))
    })
  })
}
