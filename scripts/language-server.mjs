// The X++ language server for any client: npm run --silent language-server -- --stdio
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { bundleForNode } from './bundle.mjs'
import { projectRoot } from './project.mjs'

// Standard output belongs to the protocol.
console.log = console.error

// A folder of its own: editors start several servers at once, and none may read what another has half written.
const outDir = join(projectRoot, 'dist', 'language-server', String(process.pid))
try {
  await bundleForNode({ 'language-server': 'language-server/main.ts' }, outDir)
  await import(pathToFileURL(join(outDir, 'language-server.mjs')).href)
} finally {
  rmSync(outDir, { recursive: true, force: true })
}
