import { utimesSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { removePathSync } from '../packages/common/remove-path.mjs'
import { bundleForNode, bundleForPage } from './bundle.mjs'
import { buildMarker, hasBuild, outDir, requireUnusedBuild } from './finished-build.mjs'
import { withLock } from './project.mjs'

const programs = {
  'designer-worker': 'host/designer/designer-worker.ts',
  main: 'host/main.ts',
  'build-in-use': 'host/shell/build-in-use.ts',
  'find-browser': 'host/shell/find-browser.ts',
  'git-worker': 'host/git/worker/git-worker.ts',
  'index-worker': 'host/aot/index-worker.ts',
  'index-source-worker': 'host/aot/index-source-worker.ts',
  'language-server': 'language-server/main.ts',
  'text-worker': 'host/text-tasks/text-worker.ts',
}

/** Builds into `dist/app`. With `ifStale`, only if the last build can't be started. */
export async function build({ ifStale = false, page = true } = {}) {
  const isDone = () => ifStale && hasBuild()
  if (!isDone()) await withLock('building', async () => isDone() || buildAll(page))
}

async function buildAll(page) {
  console.log('Building…')
  const started = new Date()
  removePathSync(buildMarker)
  const vite = page ? import('vite').then(({ build }) => build({ logLevel: 'warn' })) : undefined
  await Promise.all([
    bundleForNode(programs, outDir),
    bundleForPage('host/bridge/page/bridge-script.ts', join(outDir, 'bridge-script.js')),
    bundleForPage('host/shell/page/overlay.ts', join(outDir, 'shell-overlay.js')),
    bundleForPage('host/selftest/page/probes.ts', join(outDir, 'selftest-probes.js'), 'probes'),
    vite,
  ])
  if (!page) return
  writeFileSync(buildMarker, '')
  // Date the marker at the start of the build, so that files edited during the build count as newer.
  utimesSync(buildMarker, started, started)
}

// Compare only the file name: if the checkout is reached through a link, argv and import.meta.url differ.
if (basename(process.argv[1] ?? '') === 'build.mjs') {
  await requireUnusedBuild()
  await build()
}
