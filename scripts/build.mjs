import { mkdirSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { bundleForNode, bundleForPage, projectRoot } from './bundle.mjs'

const outDir = join(projectRoot, 'dist', 'app')
const stamp = join(outDir, '.built')
const lock = join(projectRoot, 'dist', 'building')

/** A build that died leaves its lock behind; no build takes this long. */
const LOCK_MS = 60_000

const programs = {
  main: 'host/main.ts',
  'find-browser': 'host/shell/find-browser.ts',
  'index-worker': 'host/aot/index-worker.ts',
  'language-server': 'language-server/main.ts',
}

/** Builds into `dist/app`. With `ifStale`, only when a source is newer than the last build. */
export async function build({ ifStale = false, page = true } = {}) {
  if (ifStale && isFresh()) return
  await takeLock()
  try {
    if (!(ifStale && isFresh())) await buildAll(page)
  } finally {
    rmSync(lock, { recursive: true, force: true })
  }
}

async function buildAll(page) {
  console.log('Building…')
  rmSync(stamp, { force: true })
  const vite = page ? import('vite').then(({ build }) => build({ logLevel: 'warn' })) : undefined
  await Promise.all([
    bundleForNode(programs, outDir),
    bundleForPage('host/bridge/page/bridge-script.ts', join(outDir, 'bridge-script.js')),
    bundleForPage('host/shell/page/overlay.ts', join(outDir, 'shell-overlay.js')),
    vite,
  ])
  if (page) writeFileSync(stamp, '')
}

/** Two builds at once would each read what the other has half written. */
async function takeLock() {
  mkdirSync(join(projectRoot, 'dist'), { recursive: true })
  for (;;) {
    try {
      mkdirSync(lock)
      return
    } catch (error) {
      if (error.code !== 'EEXIST') throw error
      const since = statSync(lock, { throwIfNoEntry: false })?.mtimeMs ?? Date.now()
      if (Date.now() - since > LOCK_MS) rmSync(lock, { recursive: true, force: true })
      await new Promise((resolve) => setTimeout(resolve, 100))
    }
  }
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

if (process.argv[1] === fileURLToPath(import.meta.url)) await build()
