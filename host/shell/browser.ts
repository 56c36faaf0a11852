import { spawn, spawnSync } from 'node:child_process'
import { readlinkSync, rmSync } from 'node:fs'
import { hostname } from 'node:os'
import { join } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { connectDevtools, type Devtools } from './devtools'

interface BrowserOptions {
  program: string
  profileFolder: string
  /** The page's origin by name, and where its server listens. */
  host: string
  port: number
  headless: boolean
  /** Address and size of the window that the browser opens at its start. */
  address: string
  width: number
  height: number
  moreArguments: string[]
}

export interface Browser {
  readonly devtools: Devtools
  /** Completes when the process is gone, with its exit code or the signal that ended it. */
  readonly ended: Promise<string>
  /** Asks the browser to end and ends it when it doesn't. */
  close(): Promise<void>
  /** Ends the browser and its children at once; safe to call from an exit handler. */
  kill(): void
}

const START_TIMEOUT_MS = 30_000
const CLOSE_TIMEOUT_MS = 3_000
const LAST_WORDS = 2_000

export async function startBrowser(options: BrowserOptions): Promise<Browser> {
  removeForeignLock(options.profileFolder)
  const child = spawn(options.program, browserArguments(options), {
    // Its own process group: Ctrl+C in the terminal reaches the host alone, and the whole group can be ended.
    detached: process.platform !== 'win32',
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
  })
  let lastWords = ''
  child.stderr?.on('data', (text: Buffer) => {
    lastWords = (lastWords + text).slice(-LAST_WORDS)
  })
  const ended = new Promise<string>((resolve) => {
    child.on('error', (error) => resolve(error.message))
    child.on('exit', (code, signal) => {
      kill() // helpers that outlive the browser's main process
      resolve(signal ?? `exit code ${code}`)
    })
  })

  function kill() {
    if (child.pid === undefined) return
    if (process.platform === 'win32') {
      if (child.exitCode !== null) return
      const tree = ['/pid', String(child.pid), '/T', '/F']
      const { status } = spawnSync('taskkill', tree, { windowsHide: true, stdio: 'ignore' })
      if (status !== 0) child.kill() // its children then end by themselves
      return
    }
    try {
      process.kill(-child.pid, 'SIGKILL')
    } catch {
      // The whole group has gone.
    }
  }

  const devtools = connectDevtools(child.stdio[3] as Writable, child.stdio[4] as Readable)
  let isTooLate = false
  const limit = setTimeout(() => {
    isTooLate = true
    kill()
  }, START_TIMEOUT_MS)
  try {
    await devtools.send('Browser.getVersion') // any answer means that it is up
    return {
      devtools,
      ended,
      kill,
      async close() {
        const overdue = setTimeout(kill, CLOSE_TIMEOUT_MS)
        devtools.send('Browser.close').catch(() => {
          // It has ended already.
        })
        devtools.fallSilent()
        await ended
        clearTimeout(overdue)
      },
    }
  } catch (error) {
    const how = await ended
    const reason = isTooLate ? `no answer within ${START_TIMEOUT_MS / 1000} seconds` : how
    throw new Error(`The browser ${options.program} did not start: ${reason}\n${lastWords}`.trim(), {
      cause: error,
    })
  } finally {
    clearTimeout(limit)
  }
}

/**
 * The browser takes a lock that an earlier run left under another name of this machine for that of another machine,
 * and doesn't start. The profile lies in the data folder, which is ours alone by now.
 */
function removeForeignLock(profileFolder: string) {
  const lock = join(profileFolder, 'SingletonLock')
  try {
    if (!readlinkSync(lock).startsWith(`${hostname()}-`)) rmSync(lock)
  } catch {
    // There is none, as always on Windows.
  }
}

function browserArguments(options: BrowserOptions): string[] {
  return [
    '--remote-debugging-pipe',
    `--user-data-dir=${options.profileFolder}`,
    `--app=${options.address}`,
    `--window-size=${options.width},${options.height}`,
    // The page's origin is the same whatever the port, and no other host can be reached from a window.
    `--host-resolver-rules=MAP ${options.host} 127.0.0.1:${options.port}, MAP * ~NOTFOUND, EXCLUDE localhost, EXCLUDE 127.0.0.1`,
    '--no-proxy-server',
    // Else a bar above the first page warns of these flags.
    '--test-type',
    // Lets this pipe, and nothing else, bring in the extension that sets the zoom.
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
    // In Windows, browsers like to start themselves anew: Edge for compatibility settings, all when an administrator
    // starts them. The new process wouldn't have our pipe.
    '--edge-skip-compat-layer-relaunch',
    '--do-not-de-elevate',
    // Windows behind others go on saving and listening at full speed.
    '--disable-background-timer-throttling',
    '--disable-backgrounding-occluded-windows',
    '--disable-renderer-backgrounding',
    // The profile holds no passwords, so the system's keyring need not ask for its own.
    '--password-store=basic',
    '--use-mock-keychain',
    ...(options.headless ? ['--headless=new', '--screen-info={1920x1080}'] : []),
    // The browser refuses to run as root with its sandbox.
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    ...options.moreArguments,
  ]
}
