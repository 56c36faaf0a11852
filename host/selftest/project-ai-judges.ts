/*
 * Decides whether a record of artifact requests shows correct behaviour. It combines the write
 * results, the listings, the broadcasts and the state of the disk into a single verdict, which
 * passes only if all of them hold. Nothing here touches the disk, so records can also be made by
 * hand.
 */
import { join } from 'node:path'
import type { IpcResult } from '@tarn-forge/common/ipc-result'
import { isInside } from '../disk/inside'
import type { ProjectArtifact } from '../projects/channels'
import { check, type Verdict } from './verdict'

type WriteResult = IpcResult<{ path: string }>
type Listing = { ok: boolean; artifacts: ProjectArtifact[] }

export interface ProjectAiRecord {
  written: WriteResult
  duplicate: WriteResult
  escapeRefusal: WriteResult
  absoluteRefusal: WriteResult
  noProjectWrite: WriteResult
  listed: Listing
  noProjectListed: Listing
  broadcasts: { channel: string; payload: unknown }[]
  /** The project folder after all requests. `entries` has the relative path of everything in it. */
  disk: { folder: string; entries: string[]; writtenText: string | null }
}

export const REPORT_TEXT = '# Report\n\nhello\n'

const AI_FOLDER = '.tarnforge/ai'

export function judgeProjectAi(record: ProjectAiRecord): Verdict {
  // The destructured fields are left out of the failure message, which prints the rest of the
  // record.
  const { disk, noProjectListed, ...printed } = record
  return check(
    wroteBothArtifacts(record) &&
      seededOnlyAiFolder(disk.entries) &&
      refusedInvalidWrites(record) &&
      listedBothArtifacts(record.listed) &&
      noProjectListed.ok &&
      noProjectListed.artifacts.length === 0 &&
      record.broadcasts.some(({ channel }) => channel === 'projects:changed'),
    'project-ai-artifacts (lazy seed touches nothing else; wx write + -2 suffix; ../absolute/no-project refusals; listArtifacts empty-state)',
    `project-ai-artifacts (${JSON.stringify(printed)})`,
  )
}

/**
 * Both writes ask for the same name. The first file must still hold the first text, so a second
 * write that replaced it is noticed, and the second path must end in `-2.md`.
 */
function wroteBothArtifacts({ written, duplicate, disk }: ProjectAiRecord): boolean {
  return (
    written.ok &&
    isInside(join(disk.folder, AI_FOLDER, 'artifacts'), written.path) &&
    written.path.endsWith('.md') &&
    disk.writtenText === REPORT_TEXT &&
    duplicate.ok &&
    duplicate.path.endsWith('-2.md') &&
    duplicate.path !== written.path
  )
}

/**
 * Entries are relative to the project folder. `.gitignore` inside the AI folder is required, while
 * a bare `.gitignore` or `README.md` would lie beside the project file and fails.
 */
function seededOnlyAiFolder(entries: string[]): boolean {
  return (
    ['sessions', '.gitignore'].every((name) => entries.includes(join(AI_FOLDER, name))) &&
    !['.gitignore', 'README.md'].some((name) => entries.includes(name))
  )
}

function refusedInvalidWrites({ escapeRefusal, absoluteRefusal, noProjectWrite }: ProjectAiRecord): boolean {
  return !escapeRefusal.ok && !absoluteRefusal.ok && !noProjectWrite.ok && 'reason' in noProjectWrite
}

/**
 * These paths are compared with forward slashes on every platform, unlike the disk entries, which
 * are matched through `join`.
 */
function listedBothArtifacts({ ok, artifacts }: Listing): boolean {
  return (
    ok &&
    artifacts.length === 2 &&
    artifacts.every(({ relPath }) => relPath.startsWith(`${AI_FOLDER}/artifacts/`))
  )
}
