import { spawn } from 'node:child_process'
import { readlinkSync } from 'node:fs'
import { hostname } from 'node:os'
import { join } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { removePathSync } from '@tarn-forge/common/remove-path'
import { childEnvironment, killProcessTreeSync } from '@tarn-forge/process-runner'
import { connectDevtools, DebuggingForbiddenError, type Devtools } from './devtools'

export interface BrowserOptions {
  program: string
  profileFolder: string
  /** The host name of the page's origin, and the loopback port that it is mapped to. */
  host: string
  port: number
  headless: boolean
  extraArguments: string[]
  /** Variables to set in addition to the inherited ones. */
  environment?: NodeJS.ProcessEnv
}

export interface Browser {
  readonly devtools: Devtools
  /** Product name and version, such as "Chrome/156.0.1.2". */
  readonly version: string
  /** Resolves when the process has exited, with a description of its exit code or signal. */
  readonly exited: Promise<string>
  /** Asks the browser to close, and kills it after a timeout. */
  close(): Promise<void>
  /** Kills the browser and its children synchronously; safe to call from an exit handler. */
  kill(): void
}

/** Printed instead of an answer. */
const FORBIDDEN_BY_POLICY = 'remote debugging is disallowed'
const START_TIMEOUT_MS = 30_000
const CLOSE_TIMEOUT_MS = 3_000
const STDERR_TAIL_LENGTH = 2_000

export async function startBrowser(options: BrowserOptions): Promise<Browser> {
  removeForeignLock(options.profileFolder)
  // Spawned directly, because the DevTools protocol needs two more pipes than `startProcess` provides.
  const child = spawn(options.program, browserArguments(options), {
    // A separate process group: Ctrl+C in the terminal reaches only the host, and the group can be killed as one.
    detached: process.platform !== 'win32',
    env: { ...childEnvironment(options.program), ...options.environment },
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
  })
  const kill = () => killProcessTreeSync(child)
  let stderrTail = ''
  let isForbidden = false
  child.stderr?.on('data', (text: Buffer) => {
    stderrTail = (stderrTail + text).slice(-STDERR_TAIL_LENGTH)
    if (isForbidden || !stderrTail.includes(FORBIDDEN_BY_POLICY)) return
    isForbidden = true
    kill()
  })
  // A browser that outlives the host would keep the next start from using its profile.
  process.on('exit', kill)
  const exited = new Promise<string>((resolve) => {
    child.on('error', (error) => resolve(error.message))
    child.on('exit', (code, signal) => {
      process.off('exit', kill)
      kill() // helpers that outlive the browser's main process
      resolve(signal ?? `exit code ${code}`)
    })
  })

  const devtools = connectDevtools(child.stdio[3] as Writable, child.stdio[4] as Readable)
  let timedOut = false
  const startTimer = setTimeout(() => {
    timedOut = true
    kill()
  }, START_TIMEOUT_MS)
  try {
    const { product } = await devtools.send('Browser.getVersion') // any response means that the browser is ready
    return {
      devtools,
      version: product,
      exited,
      kill,
      async close() {
        const killTimer = setTimeout(kill, CLOSE_TIMEOUT_MS)
        devtools.send('Browser.close').catch(() => {
          // The browser has already exited.
        })
        devtools.mute()
        await exited
        clearTimeout(killTimer)
      },
    }
  } catch (error) {
    const exitReason = await exited
    if (isForbidden) throw new DebuggingForbiddenError('RemoteDebuggingAllowed', options.program)
    const reason = timedOut ? `no answer within ${START_TIMEOUT_MS / 1000} seconds` : exitReason
    throw new Error(`The browser ${options.program} did not start: ${reason}\n${stderrTail}`.trim(), {
      cause: error,
    })
  } finally {
    clearTimeout(startTimer)
  }
}

/**
 * Removes a profile lock left under a previous host name. The browser would assume that another machine uses the
 * profile and refuse to start. This is safe because the data folder is already locked by this process.
 */
function removeForeignLock(profileFolder: string) {
  const lock = join(profileFolder, 'SingletonLock')
  try {
    if (!readlinkSync(lock).startsWith(`${hostname()}-`)) removePathSync(lock)
  } catch {
    // There is no lock; Windows never has one.
  }
}

function browserArguments(options: BrowserOptions): string[] {
  return [
    '--remote-debugging-pipe',
    `--user-data-dir=${options.profileFolder}`,
    // Keeps the page's origin independent of the port, and blocks every other host.
    `--host-resolver-rules=MAP ${options.host} 127.0.0.1:${options.port}, MAP * ~NOTFOUND, EXCLUDE localhost, EXCLUDE 127.0.0.1`,
    '--no-proxy-server',
    // Suppresses the warning bar about unsupported flags.
    '--test-type',
    // Allows loading the zoom extension, through the debugging pipe only.
    '--enable-unsafe-extension-debugging',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-default-apps',
    '--disable-sync',
    '--disable-features=Translate,MediaRouter,OptimizationHints,msForceBrowserSignIn',
    '--no-pings',
    '--no-first-run',
    '--no-default-browser-check',
    '--hide-crash-restore-bubble',
    // Otherwise keys skip a page until its first paint, and Escape would stop it from loading.
    '--allow-pre-commit-input',
    // On Windows, browsers may relaunch themselves (Edge for compatibility settings, all of them when elevated). The
    // new process would not inherit the debugging pipe.
    '--edge-skip-compat-layer-relaunch',
    '--do-not-de-elevate',
    // Background windows must keep running their timers, for example for auto-save.
    '--disable-background-timer-throttling',
    '--disable-backgrounding-occluded-windows',
    '--disable-renderer-backgrounding',
    // The profile stores no passwords, so avoid the system keyring's unlock prompt.
    '--password-store=basic',
    '--use-mock-keychain',
    ...(options.headless ? ['--headless=new', '--screen-info={1920x1080}'] : []),
    // The browser refuses to run as root with its sandbox.
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    ...options.extraArguments,
  ]
}
