/*
 * Builds a throwaway git directory outside the folder and points it at the folder as its work
 * tree, so that a plain status scan yields the files a first commit would take. The caller gets a
 * short list plus counts over all the files.
 */
import { appendFileSync, existsSync } from 'node:fs'
import { join } from 'node:path'
import { PROJECT_GITIGNORE_TEXT } from '@tarn-forge/scaffolding/project-gitignore'
import { initRepository, openRepository } from 'es-git'
import { createRunFolder, removeRunFolder } from '../../disk/run-folder'
import type { GitInitPreview } from '../channels'
import { readRows } from './status'

const MAX_LISTED = 8
/**
 * Matches `Model/AxClass/Foo.xml`, but not `AxClass/Sub/Foo.xml`, since the file must lie directly
 * in the `Ax` folder.
 */
const ELEMENT_FILE = /(^|\/)Ax[A-Z]\w*\/[^/]+\.xml$/

/** Lists the files that a new repository in the folder would hold, without writing anything there. */
export async function previewInit(top: string): Promise<GitInitPreview> {
  const gitDir = await createRunFolder('xpp-git-preview-')
  try {
    await initRepository(gitDir, { bare: true })
    const workTree = JSON.stringify(top.replaceAll('\\', '/'))
    // For a repeated key the last value wins, so this section overrides the `bare = true` that the
    // initialisation wrote.
    appendFileSync(join(gitDir, 'config'), `[core]\n\tbare = false\n\tworktree = ${workTree}\n`)
    const repo = await openRepository(gitDir, { noSearch: true })
    const files: string[] = []
    if (!existsSync(join(top, '.gitignore'))) {
      repo.addIgnoreRule(PROJECT_GITIGNORE_TEXT)
      files.push('.gitignore')
    }
    // A folder with a repository of its own can't be staged.
    files.push(
      ...readRows(repo)
        .map(({ path }) => path)
        .filter((path) => !path.endsWith('/')),
    )
    return {
      files: files.slice(0, MAX_LISTED),
      fileCount: files.length,
      elementCount: files.filter((path) => ELEMENT_FILE.test(path)).length,
    }
  } finally {
    await removeRunFolder(gitDir)
  }
}
