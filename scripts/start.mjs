// npm start: the application as its users have it. npm run dev: the same, with the page from a development server.
import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { prepare } from './prepare.mjs'
import { projectRoot } from './project.mjs'

const development = process.argv.includes('--dev')
await prepare(development ? { page: false } : undefined)

const environment = { ...process.env }
if (development) {
  const { createServer } = await import('vite')
  const server = await createServer()
  await server.listen()
  environment.XPP_DEV_SERVER = server.resolvedUrls.local[0]
}
const host = spawn(process.execPath, [join(projectRoot, 'dist', 'app', 'main.mjs')], {
  stdio: 'inherit',
  env: environment,
})
// The host ends itself in good order; this process only waits for it. Windows tells every process of a console
// by itself, and `kill` would end the host there without a word.
const isWindows = process.platform === 'win32'
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => isWindows || host.kill(signal))
// npm passes a signal on to its shell alone, which ends without a word to this process. In Windows there are no
// such signals, and a process keeps the number of its parent.
const shell = process.ppid
if (process.env.npm_lifecycle_event && !isWindows) {
  setInterval(() => process.ppid === shell || host.kill('SIGTERM'), 500)
}
host.on('exit', (code) => process.exit(code ?? 1))
