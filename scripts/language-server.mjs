// The X++ language server for any client: npm run --silent language-server -- --stdio
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { bundleForNode, projectRoot } from './bundle.mjs'

const outDir = join(projectRoot, 'dist', 'language-server')
await bundleForNode({ 'language-server': 'language-server/main.ts' }, outDir)
await import(pathToFileURL(join(outDir, 'language-server.mjs')).href)
