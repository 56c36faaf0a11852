/*
 * Remembers opened documents in an array that each change replaces rather than edits, so a list
 * handed out earlier stays as it was.
 */
import { fileBaseName } from '../editor/file-uri'
import type { Rename } from '../files/rename'

export interface RecentFile {
  uri: string
  label: string
}

const RECENT_FILES_CAP = 10

/** The most recently opened documents. The list is not persisted. */
export function createRecentFiles() {
  let files: RecentFile[] = []
  return {
    recordRecentFile(uri: string, label: string) {
      // Reopening a document moves it to the front with its new label; an eleventh document pushes
      // out the oldest.
      files = [{ uri, label }, ...files.filter((file) => file.uri !== uri)].slice(0, RECENT_FILES_CAP)
    },
    forget(uri: string) {
      files = files.filter((file) => file.uri !== uri)
    },
    followRename({ newUriOf }: Rename) {
      files = files.map((file) => {
        const uri = newUriOf(file.uri)
        return uri === undefined ? file : { uri, label: fileBaseName(uri) }
      })
    },
    /** Newest first. */
    list: (): readonly RecentFile[] => files,
  }
}

export type RecentFiles = ReturnType<typeof createRecentFiles>
