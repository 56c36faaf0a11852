import { readdirSync, rmSync, statSync, utimesSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { bundleForNode, bundleForPage } from './bundle.mjs'
import { projectRoot, withLock } from './project.mjs'

const outDir = join(projectRoot, 'dist', 'app')
const stamp = join(outDir, '.built')

const programs = {
  main: 'host/main.ts',
  'find-browser': 'host/shell/find-browser.ts',
  'index-worker': 'host/aot/index-worker.ts',
  'language-server': 'language-server/main.ts',
}

/** Builds into `dist/app`. With `ifStale`, only when a source is newer than the last build. */
export async function build({ ifStale = false, page = true } = {}) {
  const isDone = () => ifStale && isFresh()
  if (!isDone()) await withLock('building', async () => isDone() || buildAll(page))
}

async function buildAll(page) {
  console.log('Building…')
  const started = new Date()
  rmSync(stamp, { force: true })
  const vite = page ? import('vite').then(({ build }) => build({ logLevel: 'warn' })) : undefined
  await Promise.all([
    bundleForNode(programs, outDir),
    bundleForPage('host/bridge/page/bridge-script.ts', join(outDir, 'bridge-script.js')),
    bundleForPage('host/shell/page/overlay.ts', join(outDir, 'shell-overlay.js')),
    vite,
  ])
  if (!page) return
  writeFileSync(stamp, '')
  // What changes during a build may have been read before.
  utimesSync(stamp, started, started)
}

function isFresh() {
  const built = statSync(stamp, { throwIfNoEntry: false })
  if (!built) return false
  const sources = [
    'host',
    'src',
    'language-server',
    'packages',
    'scripts',
    'package-lock.json',
    'vite.config.ts',
  ]
  return sources.every((source) => newestChange(join(projectRoot, source)) < built.mtimeMs)
}

function newestChange(path) {
  const stats = statSync(path)
  if (!stats.isDirectory()) return stats.mtimeMs
  return readdirSync(path).reduce(
    (newest, name) => Math.max(newest, newestChange(join(path, name))),
    stats.mtimeMs,
  )
}

// Compared by name: the checkout may be reached through a link, which this module's own address doesn't show.
if (basename(process.argv[1] ?? '') === 'build.mjs') await build()
