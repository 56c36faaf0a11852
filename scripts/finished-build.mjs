// This file imports no npm packages, because they may not be installed yet.
import { readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { fail, isWritable, projectRoot } from './project.mjs'

export const outDir = join(projectRoot, 'dist', 'app')
/** A build creates it last, with the time of the build's start. */
export const buildMarker = join(outDir, '.built')

const sources = [
  'host',
  'src',
  'language-server',
  'packages',
  'scripts',
  'package-lock.json',
  'vite.config.ts',
]

/**
 * Returns whether the last build can be started: no source is newer. In a folder that can't be written, such as a copy
 * for all users of a machine, every finished build counts, since copying renews the times of the sources.
 */
export function hasBuild() {
  const built = statSync(buildMarker, { throwIfNoEntry: false })
  if (!built) return false
  return (
    sources.every((source) => newestChange(join(projectRoot, source)) < built.mtimeMs) || !isWritable(outDir)
  )
}

/** Exits if a window is open that the next build would break, because it loads more of the old one later. */
export async function requireUnusedBuild() {
  const program = pathToFileURL(join(outDir, 'build-in-use.mjs')).href
  // Missing before the first build, and incomplete while another process builds.
  const old = await import(program).catch(() => undefined)
  if (await old?.isBuildInUse())
    fail('Tarnforge is running, and has to be built again. Please close it, then try again.')
}

function newestChange(path) {
  const stats = statSync(path)
  if (!stats.isDirectory()) return stats.mtimeMs
  return readdirSync(path).reduce(
    (newest, name) => Math.max(newest, newestChange(join(path, name))),
    stats.mtimeMs,
  )
}
