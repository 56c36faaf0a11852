import { readFileSync } from 'node:fs'
import { dirname, resolve } from 'node:path'
import { rolldown } from 'rolldown'
import { projectRoot } from './project.mjs'

// Our own workspace packages are TypeScript sources and go into the bundle; everything from npm stays outside.
const isFromNpm = (id) =>
  !id.startsWith('.') && !id.startsWith('/') && !/^[a-z]:[\\/]/i.test(id) && !id.startsWith('@tarn-forge/')

/** Bundles Node programs into `outDir/<name>.mjs`. `entries` maps each name to its source file. */
export async function bundleForNode(entries, outDir) {
  const bundle = await rolldown({ input: entries, platform: 'node', external: isFromNpm, cwd: projectRoot })
  await bundle.write({
    dir: outDir,
    format: 'esm',
    sourcemap: true,
    entryFileNames: '[name].mjs',
    chunkFileNames: 'chunks/[name]-[hash].mjs',
  })
  await bundle.close()
}

/** Handles CSS imports: `?raw` gives the file's text, as in Vite. Plain imports are dropped; the page loads those. */
const styleSheets = {
  name: 'style-sheets',
  resolveId: (id, importer) => (id.endsWith('.css?raw') ? resolve(dirname(importer), id) : null),
  load(id) {
    if (id.endsWith('.css')) return { code: '', moduleType: 'js' }
    if (!id.endsWith('.css?raw')) return null
    return {
      code: `export default ${JSON.stringify(readFileSync(id.slice(0, -4), 'utf8'))}`,
      moduleType: 'js',
    }
  },
}

/**
 * Bundles one self-contained classic script (not a module) for injection into a page. With `name`, the script
 * declares a variable of that name that holds its exports.
 */
export async function bundleForPage(source, file, name) {
  const bundle = await rolldown({
    input: source,
    platform: 'browser',
    cwd: projectRoot,
    plugins: [styleSheets],
  })
  await bundle.write({ file, name, format: 'iife', minify: true })
  await bundle.close()
}
