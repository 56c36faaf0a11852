// The index yields candidate files for a search, which then reads them.
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import type { IndexElementRow } from './rows'
import type { SearchTimeout } from './search-timeout'
import { anyOf, type Condition, containsAny } from './sql'
import { type IndexHandle, readMeta } from './store'

/** The reader calls `read` with an element's absolute path, and returns null if the file is missing or unreadable. */
export function createFileReader(index: IndexHandle, timeout: SearchTimeout) {
  const root = readMeta(index, 'startedRoot') ?? ''
  return <T>({ file_path }: IndexElementRow, read: (path: string) => T): T | null => {
    timeout.check()
    try {
      return read(join(root, file_path))
    } catch (error) {
      if (existsSync(root)) return null
      throw new Error(`the metadata folder ${root} is not there`, { cause: error })
    }
  }
}

/** Excludes files in which neither the element's name nor a part's name contains one of the texts. */
export function anyNameContains(texts: string[]): Condition {
  const inParts = ['methods', 'subelements', 'enum_values'].map((table) => {
    const { sql, values } = containsAny('name', texts)
    return { sql: `EXISTS (SELECT 1 FROM ${table} WHERE element_id = e.id AND ${sql})`, values }
  })
  return anyOf([containsAny('e.name', texts), ...inParts])
}
