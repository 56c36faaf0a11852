// The X++ language server for any client: node scripts/language-server.mjs --stdio
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { bundleForNode } from './bundle.mjs'
import { projectRoot } from './project.mjs'

// PowerShell keeps the "--" to itself, and npm then takes the arguments behind it for its own.
if (process.argv.length === 2) process.argv.push('--stdio')

// Standard output belongs to the protocol.
console.log = console.error

// A folder of its own: editors start several servers at once, and none may read what another has half written.
const outDir = join(projectRoot, 'dist', 'language-server', String(process.pid))
try {
  await bundleForNode({ 'language-server': 'language-server/main.ts' }, outDir)
  await import(pathToFileURL(join(outDir, 'language-server.mjs')).href)
} finally {
  // On Windows a virus scanner may still be reading what is new.
  rmSync(outDir, { recursive: true, force: true, maxRetries: 10 })
}
