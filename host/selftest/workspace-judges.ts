/*
 * Judges what the workspace probe saw after a folder was opened and after it was closed. Both
 * judges combine the renderer's record with the root read from the settings, so the first check
 * passes only if the two agree. The title checks share two helpers, which allow for a dirty mark
 * and for windows that leave out the application's name.
 */
import { basename } from 'node:path'
import type { Observed } from './probe-types'
import type { WorkspaceClearRecord, WorkspaceSetRecord } from './records/workspace'
import { check, type Verdict } from './verdict'

const NAME_SUFFIX = ' — Tarnforge'
const json = JSON.stringify

/**
 * The folder must be given exactly as it was opened, because paths are compared as plain strings.
 * One matching event is enough, so additional events do no harm.
 */
export function judgeWorkspaceSet(
  folder: string,
  { setInfo, getInfo, events, titleAfterSet, recents }: Observed<WorkspaceSetRecord>,
  storedRoot: string | null,
): Verdict[] {
  const title = `${basename(folder)}${NAME_SUFFIX}`
  return [
    check(
      setInfo?.root === folder &&
        getInfo?.root === folder &&
        getInfo.name === basename(folder) &&
        storedRoot === folder,
      `workspace root set via IPC and persisted to settings.json (${folder})`,
      `workspace set/persist (set=${json(setInfo)}, get=${json(getInfo)}, persisted=${json(storedRoot)})`,
    ),
    check(
      events?.some(({ root }) => root === folder),
      'workspace:changed event fired to the renderer on set',
      `workspace:changed event on set (${json(events)})`,
    ),
    check(
      workspaceTitles(folder).includes(withoutDirtyMark(titleAfterSet)),
      `window title shows "${title}" with the workspace open (dirty dot preserved)`,
      `workspace title (got ${json(titleAfterSet)}, want "${title}" with optional dirty dot)`,
    ),
    check(
      recents?.some(({ path, kind }) => path === folder && kind === 'folder'),
      'Open Recent MRU recorded the opened folder',
      `Open Recent MRU (${json(recents)})`,
    ),
  ]
}

/**
 * The comparisons with null are strict: in an empty record the root is undefined, which fails
 * instead of passing for a closed folder. titleBefore appears in the failure text and has no
 * effect on the outcome.
 */
export function judgeWorkspaceClear(
  folder: string,
  { getInfo, events, titleAfterClear }: Observed<WorkspaceClearRecord>,
  storedRoot: string | null,
  titleBefore: string | undefined,
): Verdict[] {
  // Other checks open documents meanwhile, so the title need not be the same as before.
  const title = withoutDirtyMark(titleAfterClear)
  return [
    check(
      getInfo?.root === null && storedRoot === null,
      'Close Folder cleared the workspace root (state + settings.json)',
      `workspace clear (get=${json(getInfo)}, persisted=${json(storedRoot)})`,
    ),
    check(
      events?.some(({ root }) => root === null),
      'workspace:changed event fired to the renderer on close',
      `workspace:changed event on close (${json(events)})`,
    ),
    check(
      title !== '' && !workspaceTitles(folder).includes(title),
      `window title restored to the pre-workspace form after Close Folder (${json(titleAfterClear)})`,
      `title after Close Folder (${json(titleAfterClear)}, before was ${json(titleBefore)})`,
    ),
  ]
}

/** In a web app's window the title leaves out the application's name, which the browser adds. */
const workspaceTitles = (folder: string) => [basename(folder) + NAME_SUFFIX, basename(folder)]
/**
 * "● ws — Tarnforge" becomes "ws — Tarnforge". A missing title becomes an empty string, which
 * equals no workspace title and which the check after closing rejects explicitly.
 */
const withoutDirtyMark = (title = '') => title.replace(/^● /, '')
