// The X++ language server for any client: node scripts/language-server.mjs --stdio
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { bundleForNode } from './bundle.mjs'
import { projectRoot } from './project.mjs'

// PowerShell strips the "--" in "npm run … -- --stdio", so npm consumes the argument. Default to it.
if (process.argv.length === 2) process.argv.push('--stdio')

// Standard output is reserved for protocol messages.
console.log = console.error

// Build into a folder per process, because editors may start several servers at once.
const outDir = join(projectRoot, 'dist', 'language-server', String(process.pid))
try {
  await bundleForNode({ 'language-server': 'language-server/main.ts' }, outDir)
  await import(pathToFileURL(join(outDir, 'language-server.mjs')).href)
} finally {
  // On Windows a virus scanner may still have the new files open.
  rmSync(outDir, { recursive: true, force: true, maxRetries: 10 })
}
