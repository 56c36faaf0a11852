// npm run bench [-- --files 100000] [name …]: see bench/main.ts
import { spawnSync } from 'node:child_process'
import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { prepare } from './prepare.mjs'
import { projectRoot } from './project.mjs'

await prepare()

const { bundleForNode } = await import('./bundle.mjs')
const folder = join(projectRoot, 'bench')
const outDir = join(projectRoot, 'dist', 'bench')
const programs = readdirSync(folder).filter((file) => file.endsWith('.ts'))
await bundleForNode(
  Object.fromEntries(programs.map((file) => [file.slice(0, -'.ts'.length), join(folder, file)])),
  outDir,
)
const options = ['--expose-gc', join(outDir, 'main.mjs'), ...process.argv.slice(2)]
const { status } = spawnSync(process.execPath, options, { stdio: 'inherit', cwd: projectRoot })
process.exit(status ?? 1)
