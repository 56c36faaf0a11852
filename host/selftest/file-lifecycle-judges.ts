/*
 * Judges the stages of a document's life, from untitled tab to saved, closed and reopened file, by
 * the records that the probes bring back. A record can lack any field after an error, so the
 * conditions are written to fail on missing values, and the failure texts show what was observed.
 */
import { basename } from 'node:path'
import type { Observed } from './probe-types'
import type {
  ClosedFileRecord,
  NewFileRecord,
  ReopenedFileRecord,
  SavedFileRecord,
} from './records/file-lifecycle'
import { check, type Verdict } from './verdict'

export interface FileLifecycle {
  created: Observed<NewFileRecord>
  saved: Observed<SavedFileRecord>
  /**
   * Whether the host found the expected content in the file itself, independent of what the window
   * reports.
   */
  onDisk: boolean
  closed: Observed<ClosedFileRecord>
  reopened: Observed<ReopenedFileRecord>
}

/**
 * The path is used for its base name, which the saved model's URI must contain, and for the text
 * of the save-as verdict.
 */
export function judgeFileLifecycle(
  path: string,
  { created, saved, onDisk, closed, reopened }: FileLifecycle,
): Verdict[] {
  // The fallback keeps this a string: JSON.stringify(undefined) returns undefined, and the search
  // and the slice below would throw. A missing or null hover becomes a pair of quotes, which fails
  // the check.
  const hover = JSON.stringify(reopened.hover ?? '')
  return [
    check(
      created.uri?.startsWith('untitled:') && created.modelUri === created.uri && created.dirty,
      'new text file opened an untitled editor (explicit untitled: URI, dirty on edit)',
      `new text file (${JSON.stringify(created)})`,
    ),
    check(
      saved.modelUri?.startsWith('file://') &&
        saved.modelUri.includes(basename(path)) &&
        saved.tabUri === saved.modelUri &&
        saved.untitledGone &&
        saved.dirty === false &&
        onDisk,
      `save-as wrote ${path} and replaced the untitled model with an explicit file:// URI (B3)`,
      `save-as (${JSON.stringify(saved)}, onDisk=${onDisk})`,
    ),
    check(
      closed.stillOpen === false,
      'close editor removed the saved tab (clean close, no prompt)',
      `close editor (${JSON.stringify(closed)})`,
    ),
    check(
      reopened.contentOk && reopened.modelUri?.startsWith('file://'),
      'open file… reopened the on-disk content in a tab',
      `reopen (${JSON.stringify(reopened)})`,
    ),
    check(
      hover.includes('tts_statement'),
      'LSP attached to the newly saved file (hover on ttsBegin)',
      `hover on reopened file returned ${hover.slice(0, 200)}`,
    ),
    check(
      reopened.hasAction && reopened.landed?.includes('AxTable/SalesTable.xml'),
      'F12 on SalesTable in the newly saved file navigated to AxTable/SalesTable.xml',
      `definition on reopened file (hasAction=${reopened.hasAction}, landed=${reopened.landed})`,
    ),
  ].map((verdict) => ({ ...verdict, separator: ' file-lifecycle: ' }))
}
