import { join, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'

/** Bundles the programs that a benchmark starts, such as workers, and returns the path of each. */
export async function bundlePrograms<Name extends string>(
  benchmark: string,
  entries: Record<Name, string>,
): Promise<Record<Name, string>> {
  const bundler = pathToFileURL(resolve('scripts', 'bundle.mjs')).href
  const { bundleForNode } = (await import(bundler)) as {
    bundleForNode: (entries: Record<string, string>, outDir: string) => Promise<void>
  }
  const folder = resolve('dist', 'bench', benchmark)
  await bundleForNode(entries, folder)
  const paths = Object.keys(entries).map((name) => [name, join(folder, `${name}.mjs`)])
  return Object.fromEntries(paths)
}
