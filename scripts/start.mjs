// npm start: runs the built application. npm run dev: the same, with the page served by Vite.
import { spawn } from 'node:child_process'
import { Console } from 'node:console'
import { join } from 'node:path'
import { PassThrough } from 'node:stream'
import { networkEnvironment } from './network-environment.mjs'
import { prepare } from './prepare.mjs'
import { printOutput } from './print-output.mjs'
import { projectRoot } from './project.mjs'

const development = process.argv.includes('--dev')
await prepare(development ? { page: false } : undefined)

const environment = networkEnvironment()
// By default, four file operations that a lost network drive doesn't respond to would block all others.
environment.UV_THREADPOOL_SIZE ??= '16'
const viteOutput = new PassThrough()
if (development) {
  const { createLogger, createServer } = await import('vite')
  // Vite runs in this process, and a write to a stopped terminal would block it, the page and the application.
  const customLogger = createLogger('info', { allowClearScreen: false, console: new Console(viteOutput) })
  const server = await createServer({ customLogger })
  await server.listen()
  environment.XPP_DEV_SERVER = server.resolvedUrls.local[0]
}
if (process.platform === 'linux' && !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY)
  console.log('There is no display, so the application runs without a window.')
const host = spawn(process.execPath, [join(projectRoot, 'dist', 'app', 'main.mjs')], {
  stdio: ['inherit', 'pipe', 'pipe'],
  env: environment,
})
const output = printOutput([host.stdout, host.stderr, viteOutput])
// Forward signals so that the host shuts down cleanly. Windows sends them to every process of the console anyway,
// and `kill` would terminate the host there without a clean shutdown.
const isWindows = process.platform === 'win32'
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => isWindows || host.kill(signal))
// npm forwards signals only to its shell, which exits without passing them on. Detect that by the changed parent
// process id. This doesn't apply to Windows, where the id never changes.
const shellPid = process.ppid
if (process.env.npm_lifecycle_event && !isWindows) {
  setInterval(() => process.ppid === shellPid || host.kill('SIGTERM'), 500)
}
host.on('exit', async (code) => {
  viteOutput.end()
  await output.end()
  process.exit(code ?? 1)
})
