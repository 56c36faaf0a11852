import type { RecentItem } from '@tarn-forge/common/menus'
import { isRecord } from '@tarn-forge/common/type-guards'
import { isWholePath, needsWholePath } from '@tarn-forge/common/typed-path'
import { listSetting, type SettingsEnvelope, textSetting } from '../settings/envelope'
import type { WorkspaceInfo } from './channels'

// The workspace folder and the Open Recent list, as stored in the settings. Changes return a new settings object.

const RECENT_ITEMS_CAP = 10

export function getWorkspace(settings: SettingsEnvelope): WorkspaceInfo {
  const root = textSetting(settings, 'workspaceRoot')
  return root && isWholePath(root) ? { root, name: workspaceNameFromPath(root) } : { root: null, name: null }
}

/** Returns the last path segment, or the whole path if it has none. */
function workspaceNameFromPath(path: string): string {
  const trimmed = path.trim()
  return trimmed.split(/[\\/]+/).findLast((segment) => segment !== '') ?? trimmed
}

/** Newest first. The list can be edited by hand, so invalid entries are skipped. */
export function listRecentItems(settings: SettingsEnvelope): RecentItem[] {
  return listSetting(settings, 'recentItems').flatMap((item) => {
    if (!isRecord(item)) return []
    const { path, kind } = item
    return typeof path === 'string' && path.trim() && isRecentKind(kind) ? [{ path, kind }] : []
  })
}

export function isRecentKind(kind: unknown): kind is RecentItem['kind'] {
  return kind === 'folder' || kind === 'file'
}

export function pushRecentItem(
  settings: SettingsEnvelope,
  givenPath: string,
  kind: RecentItem['kind'],
): SettingsEnvelope {
  const path = givenPath.trim()
  if (!path) throw new Error('recent item path must be a non-empty string')
  const others = listRecentItems(settings).filter((item) => recentKey(item.path) !== recentKey(path))
  return { ...settings, recentItems: [{ path, kind }, ...others].slice(0, RECENT_ITEMS_CAP) }
}

/** Lists what a rename has moved under its new path. Returns null if nothing in the list has moved. */
export function renameRecentItems(
  settings: SettingsEnvelope,
  newPathOf: (path: string) => string | null,
): SettingsEnvelope | null {
  const items = listRecentItems(settings)
  if (!items.some(({ path }) => newPathOf(path))) return null
  return {
    ...settings,
    recentItems: items.map((item) => ({ ...item, path: newPathOf(item.path) ?? item.path })),
  }
}

/** Normalizes a path so that different Windows spellings of it compare equal. */
function recentKey(path: string): string {
  return path
    .trim()
    .replace(/[\\/]+$/, '')
    .replaceAll('\\', '/')
    .toLowerCase()
}

export function setWorkspaceRoot(settings: SettingsEnvelope, folder: string): SettingsEnvelope {
  const workspaceRoot = folder.trim()
  if (!workspaceRoot) throw new Error('workspace folder path must be a non-empty string')
  if (!isWholePath(workspaceRoot)) throw new Error(needsWholePath(workspaceRoot))
  return { ...pushRecentItem(settings, workspaceRoot, 'folder'), workspaceRoot }
}

export function clearWorkspaceRoot({
  workspaceRoot: _closed,
  ...others
}: SettingsEnvelope): SettingsEnvelope {
  return others
}

export function clearRecentItems(settings: SettingsEnvelope): SettingsEnvelope {
  return { ...settings, recentItems: [] }
}
