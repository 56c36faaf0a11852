// The X++ language server for any client: node scripts/language-server.mjs --stdio
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { removeLeftoverSync } from '../packages/common/remove-path.mjs'
import { ensurePackages } from './prepare.mjs'
import { projectRoot } from './project.mjs'

// PowerShell strips the "--" in "npm run … -- --stdio", so npm consumes the argument. Default to it.
if (process.argv.length === 2) process.argv.push('--stdio')

// Standard output is reserved for protocol messages.
console.log = console.error

await ensurePackages()
const { bundleForNode } = await import('./bundle.mjs')
// Build into a folder per process, because editors may start several servers at once.
const outDir = join(projectRoot, 'dist', 'language-server', String(process.pid))
try {
  await bundleForNode({ 'language-server': 'language-server/main.ts' }, outDir)
  await import(pathToFileURL(join(outDir, 'language-server.mjs')).href)
} finally {
  removeLeftoverSync(outDir, console.error)
}
