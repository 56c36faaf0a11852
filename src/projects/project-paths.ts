/** The folder of a project file, relative to the workspace; "" for a file in the workspace root. */
export const projectFolderOf = (relPath: string) => relPath.slice(0, Math.max(relPath.lastIndexOf('/'), 0))

/** Converts a path relative to the project's folder to one relative to the workspace. */
export function inProjectFolder(projectRelPath: string, path: string): string {
  const folder = projectFolderOf(projectRelPath)
  return folder ? `${folder}/${path}` : path
}

/** The absolute folder of a project, with the separator that the workspace root uses. */
export function projectFolderPath(workspaceRoot: string, projectRelPath: string): string {
  const folder = projectFolderOf(projectRelPath)
  if (!folder) return workspaceRoot
  const separator = workspaceRoot.includes('\\') ? '\\' : '/'
  return [workspaceRoot.replace(/[/\\]$/, ''), ...folder.split('/')].join(separator)
}
