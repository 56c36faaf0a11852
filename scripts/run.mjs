// Runs a TypeScript program of this checkout: node scripts/run.mjs path/to/program.ts [arguments]
import { basename, join, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import { bundleForNode } from './bundle.mjs'
import { projectRoot } from './project.mjs'

const source = process.argv[2]
if (!source) {
  console.error('usage: node scripts/run.mjs path/to/program.ts [arguments]')
  process.exit(2)
}
const name = basename(source, '.ts')
const outDir = join(projectRoot, 'dist', 'run', name)
await bundleForNode({ [name]: resolve(source) }, outDir)
process.argv.splice(1, 2, resolve(source))
await import(pathToFileURL(join(outDir, `${name}.mjs`)).href)
