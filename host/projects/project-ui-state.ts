// The view's state for a project, kept beside the project file and ignored by source control.
import { mkdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { type IpcResult, refuseOnError } from '@tarn-forge/common/ipc-result'
import { parseJson } from '@tarn-forge/common/parse-json'
import { fieldsOf } from '@tarn-forge/common/type-guards'
import { leadsOutside } from '../disk/inside'
import { readTextIfExists } from '../disk/regular-file'
import { replaceFileSync } from '../disk/replace-file'
import { stripByteOrderMark } from '../disk/text-file'
import { excludeFromGit } from '../git/exclude-from-git'
import type { ProjectUiState } from './channels'
import type { ProjectServiceDeps } from './project-deps'
import { findProjectFile, NO_WORKSPACE } from './project-paths'

const UI_STATE_FILE = '.tarnforge/project.json'

type UiStateResult = IpcResult<{ state: ProjectUiState }>

/** `relPath` defaults to the active project. */
export function getUiState(deps: ProjectServiceDeps, relPath: string | undefined): Promise<UiStateResult> {
  return refuseOnError(() => ({ ok: true, state: readUiState(resolveUiStateFile(deps, relPath)) }))
}

/** Replaces the patch's members and keeps all others. */
export function setUiState(
  deps: ProjectServiceDeps,
  relPath: string | undefined,
  patch: ProjectUiState,
): Promise<UiStateResult> {
  return refuseOnError(async () => {
    // Synchronous from the read to the write, so that overlapping requests can't lose a change.
    const file = resolveUiStateFile(deps, relPath)
    if (leadsOutside(dirname(file), file)) throw new Error(`${file} is a link to another folder`)
    const state = { ...readUiState(file), ...patch }
    mkdirSync(dirname(file), { recursive: true })
    replaceFileSync(file, `${JSON.stringify(state, null, 2)}\n`)
    // The project may have been created by Visual Studio, without an ignore file.
    await excludeFromGit(dirname(file), UI_STATE_FILE)
    return { ok: true, state }
  })
}

function resolveUiStateFile(deps: ProjectServiceDeps, requestedPath: string | undefined): string {
  const root = deps.workspaceRoot()
  if (root === null) throw new Error(NO_WORKSPACE)
  const relPath = requestedPath ?? deps.getActiveProjectSetting()
  if (!relPath) throw new Error('no active project')
  const projectFile = findProjectFile(root, relPath)
  if (!projectFile) throw new Error(`project file not found: ${relPath}`)
  return join(dirname(projectFile), UI_STATE_FILE)
}

function readUiState(file: string): ProjectUiState {
  return fieldsOf(parseJson(stripByteOrderMark(readTextIfExists(file) ?? '')))
}
