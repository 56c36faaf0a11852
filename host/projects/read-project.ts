import { setImmediate } from 'node:timers/promises'
import { readTextIfExists } from '../disk/regular-file'
import type { RunTextTask } from '../text-tasks/text-tasks'
import { projectNameOfFile, relativeProjectPath, scanProjectFiles } from './project-paths'
import type { ProjectData } from './rnrproj'

export interface ProjectFile {
  absPath: string
  relPath: string
  name: string
  text: string
  data: ProjectData
}

/** Returns the readable projects of the workspace folder, and whether it has too many folders to find them all. */
export async function discoverProjects(
  root: string,
  runTextTask: RunTextTask,
): Promise<{ projects: ProjectFile[]; isCutOff: boolean }> {
  const projects: ProjectFile[] = []
  const { files, isCutOff } = await scanProjectFiles(root)
  for (const absPath of files) {
    const project = await readProject(root, absPath, runTextTask)
    if (project) projects.push(project)
    await setImmediate()
  }
  return { projects, isCutOff }
}

/** Returns null if the file can't be read. Any readable file parses as a project. */
export async function readProject(
  root: string,
  absPath: string,
  runTextTask: RunTextTask,
): Promise<ProjectFile | null> {
  let text: string | null
  try {
    text = readTextIfExists(absPath)
  } catch {
    return null // A locked file counts as missing, so that it doesn't hide the other projects.
  }
  if (text === null) return null
  const relPath = relativeProjectPath(root, absPath)
  return {
    absPath,
    relPath,
    name: projectNameOfFile(absPath),
    text,
    data: await runTextTask('parseProject', text),
  }
}
