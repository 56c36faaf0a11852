// This file imports no npm packages, because they may not be installed yet.
import { readdirSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { isWritable, projectRoot } from './project.mjs'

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

function newestChange(path) {
  const stats = statSync(path)
  if (!stats.isDirectory()) return stats.mtimeMs
  return readdirSync(path).reduce(
    (newest, name) => Math.max(newest, newestChange(join(path, name))),
    stats.mtimeMs,
  )
}
