// A project's folder for the chat: its sessions, and the responses that the user saved as artifacts.
import { existsSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { errorCode } from '@tarn-forge/common/error-code'
import { type IpcResult, refuse, refuseOnError } from '@tarn-forge/common/ipc-result'
import { compareProjectNames } from '@tarn-forge/common/project-rules'
import { createFiles } from '../disk/create-files'
import { isInside, leadsOutside } from '../disk/inside'
import { keepOutOfGit } from '../disk/keep-out-of-git'
import { excludeFromGit } from '../git/exclude-from-git'
import type { ArtifactWriteRequest, ProjectArtifact, ProjectsChangedEvent } from './channels'
import { relativeProjectPath } from './project-paths'
import type { ActiveProjectFile } from './project-state'
import { diskSeedFs, seedProjectFolder } from './seed-project-folder'

export interface ProjectAiDeps {
  /** Returns the active project, or null without one. */
  getProject(): Pick<ActiveProjectFile, 'absPath'> | null
  broadcast(channel: 'projects:changed', change: ProjectsChangedEvent): void
  now(): Date
}

const MAX_SLUG_LENGTH = 60

const projectAiRoot = (projectFolder: string) => join(projectFolder, '.tarnforge', 'ai')
export const sessionsDirOf = (projectFolder: string) => join(projectAiRoot(projectFolder), 'sessions')
const artifactsDirOf = (projectFolder: string) => join(projectAiRoot(projectFolder), 'artifacts')

/** Whether the folder is somewhere else through a link, which a received project can have. */
export const isLinked = (projectFolder: string, folder: string) =>
  leadsOutside(join(projectFolder, '.tarnforge'), folder)

export function createProjectAiHandlers(deps: ProjectAiDeps) {
  return {
    writeArtifact: (request: Partial<ArtifactWriteRequest>) => writeArtifact(deps, request),
    listArtifacts: async () => ({ ok: true as const, artifacts: await listArtifacts(deps.getProject()) }),
  }
}

/**
 * Creates whatever is missing of the AI folder, and nothing beside the project file. Never rejects. Call it only before
 * something is saved there.
 */
export async function ensureProjectAiFolder(projectFolder: string): Promise<void> {
  const aiRoot = projectAiRoot(projectFolder)
  if (isLinked(projectFolder, sessionsDirOf(projectFolder))) return
  // If a colleague has committed this file, an untracked one would block the next pull.
  await excludeFromGit(projectFolder, '.tarnforge/ai/.gitignore')
  await seedProjectFolder(
    projectFolder,
    { name: basename(projectFolder), model: '' },
    { ...diskSeedFs, write: (path, text) => isInside(aiRoot, path) && diskSeedFs.write(path, text) },
  ).catch(() => {
    // The write that follows reports its own failure.
  })
  // The ignore file above this folder is committed, and other branches can lack it.
  keepOutOfGit(sessionsDirOf(projectFolder))
}

/** Saves the content as a new Markdown file of the active project. */
function writeArtifact(
  deps: ProjectAiDeps,
  { name = '', content }: Partial<ArtifactWriteRequest>,
): Promise<IpcResult<{ path: string }>> {
  return refuseOnError(async () => {
    const project = deps.getProject()
    if (!project) return refuse('no active project — artifacts live inside a project folder')
    if (content === undefined) return refuse('projects:writeArtifact needs a content string')
    if (/\.\.|[/\\]/.test(name)) return refuse(`invalid artifact name: ${name.trim()}`)

    const folder = dirname(project.absPath)
    if (isLinked(folder, artifactsDirOf(folder)))
      return refuse(`${artifactsDirOf(folder)} is a link to another folder`)
    await ensureProjectAiFolder(folder)
    const timestamp = deps.now().toISOString().replace(/[:.]/g, '-')
    const path = await createNumberedFile(
      join(artifactsDirOf(folder), `${artifactSlug(name)}-${timestamp}`),
      content,
    )
    deps.broadcast('projects:changed', { kind: 'artifact' })
    return { ok: true, path }
  })
}

/** Without an active project or a readable folder, there are none. */
async function listArtifacts(project: ReturnType<ProjectAiDeps['getProject']>): Promise<ProjectArtifact[]> {
  if (!project) return []
  const folder = dirname(project.absPath)
  const artifactsDir = artifactsDirOf(folder)
  const names = await readdir(artifactsDir).catch(() => [])
  return names
    .filter((name) => /\.md$/i.test(name))
    .sort(compareProjectNames)
    .map((name) => ({ name, relPath: relativeProjectPath(folder, join(artifactsDir, name)) }))
}

/** The slug has only letters, digits and hyphens, so it can't leave the artifacts folder. */
function artifactSlug(name: string): string {
  const trimHyphens = (text: string) => text.replace(/^-|-$/g, '')
  const slug = trimHyphens(name.toLowerCase().replace(/[^a-z0-9]+/g, '-'))
  return trimHyphens(slug.slice(0, MAX_SLUG_LENGTH)) || 'artifact'
}

/** Creates the first free one of "base.md", "base-2.md" and so on, and returns its path. */
async function createNumberedFile(base: string, content: string): Promise<string> {
  for (let number = 1; ; number++) {
    const path = number === 1 ? `${base}.md` : `${base}-${number}.md`
    try {
      await createFiles([{ path, content }])
      return path
    } catch (error) {
      // EEXIST also occurs when a file is in the place of a folder, which no other name would solve.
      if (errorCode(error) !== 'EEXIST' || !existsSync(path)) throw error
    }
  }
}
