import { fileURLToPath } from 'node:url'
import { rolldown } from 'rolldown'

export const projectRoot = fileURLToPath(new URL('..', import.meta.url))

// Our own workspace packages are TypeScript sources and go into the bundle; everything from npm stays outside.
const isFromNpm = (id) =>
  !id.startsWith('.') && !id.startsWith('/') && !/^[a-z]:[\\/]/i.test(id) && !id.startsWith('@tarn-forge/')

/** Bundles Node programs: `entries` maps the name of each to its source file; they land in `outDir` as `<name>.mjs`. */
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

/** Bundles one script that a page runs as it stands, without modules. */
export async function bundleForPage(source, file) {
  const bundle = await rolldown({ input: source, platform: 'browser', cwd: projectRoot })
  await bundle.write({ file, format: 'iife', minify: true })
  await bundle.close()
}
