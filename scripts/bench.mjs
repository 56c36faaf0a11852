import { spawnSync } from 'node:child_process'
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { bundleForNode, projectRoot } from './bundle.mjs'

const folder = join(projectRoot, 'bench')
const entries = { main: join(folder, 'main.ts') }
for (const file of readdirSync(folder)) {
  if (file.endsWith('.bench.ts')) entries[file.slice(0, -'.ts'.length)] = join(folder, file)
}
const outDir = join(projectRoot, 'dist', 'bench')
await bundleForNode(entries, outDir)
const { status } = spawnSync(
  process.execPath,
  ['--expose-gc', join(outDir, 'main.mjs'), ...process.argv.slice(2)],
  {
    stdio: 'inherit',
    cwd: projectRoot,
  },
)
process.exit(status ?? 1)
