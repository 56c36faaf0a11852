import { fileBaseName } from '../editor/file-uri'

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
      files = [{ uri, label }, ...files.filter((file) => file.uri !== uri)].slice(0, RECENT_FILES_CAP)
    },
    forget(uri: string) {
      files = files.filter((file) => file.uri !== uri)
    },
    /** Takes the URIs of the renamed file or folder. */
    followRename(from: string, to: string) {
      files = files.map((file) => {
        if (file.uri !== from && !file.uri.startsWith(`${from}/`)) return file
        const uri = to + file.uri.slice(from.length)
        return { uri, label: fileBaseName(uri) }
      })
    },
    /** Newest first. */
    list: (): readonly RecentFile[] => files,
  }
}

export type RecentFiles = ReturnType<typeof createRecentFiles>
