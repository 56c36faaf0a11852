// npm start: the application as its users have it. npm run dev: the same, with the page from a development server.
import { spawn } from 'node:child_process'
import { join } from 'node:path'
import { ensureBrowser, ensureBuild, ensurePackages, projectRoot } from './prepare.mjs'

const development = process.argv.includes('--dev')
ensurePackages()
await ensureBuild(development ? { page: false } : { ifStale: true })
await ensureBrowser()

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
// The host ends itself in good order; this process only waits for it.
for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => host.kill(signal))
host.on('exit', (code) => process.exit(code ?? 1))
