/*
 * Adds an ignore file, a readme and, unless declined, an AI folder to a project folder. Each file
 * takes the same path: check, write if absent, and record it as created or skipped. Disk access
 * goes through an interface, so a caller can supply another implementation.
 */
import { lstat, mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { isMissing } from '@tarn-forge/common/is-missing'
import { PROJECT_GITIGNORE_TEXT } from '@tarn-forge/scaffolding/project-gitignore'

export interface SeedFs {
  /** True for a file or a folder. */
  exists(path: string): boolean | Promise<boolean>
  /**
   * Must create missing parents and accept an existing folder, since seeding calls it without a
   * check.
   */
  mkdirp(path: string): unknown
  write(path: string, text: string): unknown
}

/** The absolute paths of the seed files. */
export interface SeedResult {
  created: string[]
  skipped: string[]
}

const AI_GITIGNORE_TEXT = `# Project chat sessions stay local; artifacts/ is committed.
sessions/
`

export const diskSeedFs: SeedFs = {
  async exists(path) {
    try {
      // Unlike `stat`, this doesn't follow links, so a dangling link counts as existing.
      await lstat(path)
      return true
    } catch (error) {
      if (isMissing(error)) return false
      // A path that can't be examined must not pass for a missing one.
      throw error
    }
  },
  mkdirp: (path) => mkdir(path, { recursive: true }),
  // With `wx`, a file that appears after the check makes the write fail instead of being replaced.
  write: (path, text) => writeFile(path, text, { flag: 'wx' }),
}

/** Adds the files that surround a project file to an existing folder. It never overwrites anything. */
export async function seedProjectFolder(
  folder: string,
  { name, model, seedAi }: { name: string; model: string; seedAi?: boolean },
  fs: SeedFs = diskSeedFs,
): Promise<SeedResult> {
  const result: SeedResult = { created: [], skipped: [] }
  async function seed(path: string, text: string) {
    if (await fs.exists(path)) result.skipped.push(path)
    else {
      await fs.write(path, text)
      result.created.push(path)
    }
  }

  await seed(join(folder, '.gitignore'), PROJECT_GITIGNORE_TEXT)
  await seed(join(folder, 'README.md'), projectReadmeText(name, model))
  if (seedAi !== false) {
    const aiFolder = join(folder, '.tarnforge', 'ai')
    // The folders come first, because writing the ignore file doesn't create its parent.
    await fs.mkdirp(join(aiFolder, 'sessions'))
    await fs.mkdirp(join(aiFolder, 'artifacts'))
    await seed(join(aiFolder, '.gitignore'), AI_GITIGNORE_TEXT)
  }
  return result
}

function projectReadmeText(name: string, model: string): string {
  return `# ${name}

D365 F&O project bound to model \`${model}\` (Tarnforge .rnrproj).
Element XML lives in the AOT model store — this folder carries the manifest,
Tarnforge's state (.tarnforge/) and AI artifacts only.
`
}
