import { randomUUID } from 'node:crypto'
import { mkdir } from 'node:fs/promises'
import { join } from 'node:path'
import { canonicalFileUriKey } from '@tarn-forge/common/canonical-file-uri'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { createTaskQueue } from '@tarn-forge/common/task-queue'
import { isRecord } from '@tarn-forge/common/type-guards'
import { replaceFile } from '../disk/replace-file'
import { listUnretired, retireFile } from '../disk/retire-file'
import { readTextFile } from '../disk/text-file'
import type { Renamed } from '../explorer/channels'
import { uriAfterRename } from '../explorer/renamed-path'
import type { UnsavedEdits, UnsavedText } from './channels'

/**
 * The unsaved text of every page, on disk, so that it survives the end of the page, the browser or the host. A text
 * belongs to the page that edits it; once that page is gone, the next page that starts receives it.
 */
export interface UnsavedTexts<Page> {
  /** Stores the latest text in the background. It replaces what the page has stored under the same key. */
  keep(page: Page, text: UnsavedText, key?: string): void
  /** Applies edits to a text that the page has stored, and stores the result. */
  edit(page: Page, edits: UnsavedEdits): void
  /** Returns whether a page has unsaved text for the document with this URI. */
  has(uri: string): boolean
  /** Returns the unsaved texts that editors have of the document with this URI. */
  textsOf(uri: string): string[]
  /** Returns the URIs of the documents for which a page has unsaved text. */
  documents(): string[]
  /** The text was saved, or its edits were discarded. Without another key, a text has its document's URI. */
  drop(page: Page, key: string): void
  /** The user has agreed to lose the edits of this page, which ends next. Whatever it still sends is ignored. */
  discard(page: Page): void
  /** The page has ended; what it has not dropped is for the next one. */
  release(page: Page): void
  /** Hands the texts without a page over to this one, the latest first. */
  adopt(page: Page): Promise<UnsavedText[]>
  /**
   * Stores the texts of a renamed file or folder under the new name, and with it. The pages do the same a little later,
   * and may end before that.
   */
  followRename(renamed: Renamed, renameElement: RenameElement): void
  /** Resolves when everything so far is on disk. */
  settled(): Promise<unknown>
}

/** Changes an element's name in its XML. Rejects if the text is not an element. */
type RenameElement = (xml: string, oldName: string, newName: string) => Promise<string>

interface Entry<Page> {
  page: Page | null
  /** Unknown until a text that an earlier run left has been read. */
  key?: string
  /** The canonical URI of the document, which designers store under another key. */
  uri?: string
  path: string
  /** The latest text that its page has sent. The file has an older one if the disk is full. */
  latest?: UnsavedText
  /** When the page has sent it. */
  time?: number
}

const NAME = /^unsaved-.*\.json$/

/** `onNotKept` is called when a text can't be written, and then not again until one could be. */
export function createUnsavedTexts<Page>(
  folder: string,
  onNotKept: (error: unknown) => void = reportUnexpected,
): UnsavedTexts<Page> {
  let entries: Entry<Page>[] = []
  const leavingPages = new Set<Page>()
  /** The former keys of renamed documents. A page can still send edits for them. */
  const formerKeys = new Set<string>()
  /** The texts that wait to be written. Only the latest of each document is. */
  const waiting = new Map<Entry<Page>, UnsavedText>()
  const runInOrder = createTaskQueue()
  const settled = () => runInOrder(() => {})
  runInOrder(async () => {
    const left = await listUnretired(folder, NAME)
    entries.push(...left.map((path) => ({ page: null, path })))
  }).catch(reportUnexpected)
  const enqueue = (step: () => Promise<unknown>) => void runInOrder(step).catch(reportUnexpected)
  let isFailing = false

  async function write(entry: Entry<Page>) {
    const text = waiting.get(entry)
    if (!text) return
    waiting.delete(entry)
    try {
      await mkdir(folder, { recursive: true })
      await replaceFile(entry.path, JSON.stringify({ ...text, time: entry.time }))
      isFailing = false
    } catch (error) {
      // Every edit would fail on a full disk.
      if (!isFailing) onNotKept(error)
      isFailing = true
    }
  }

  function remove(isObsolete: (entry: Entry<Page>) => boolean) {
    for (const entry of entries.filter(isObsolete)) {
      waiting.delete(entry)
      enqueue(async () => retireFile(entry.path))
    }
    entries = entries.filter((entry) => !isObsolete(entry))
  }

  const find = (page: Page, key: string) => entries.find((known) => known.page === page && known.key === key)

  function store(entry: Entry<Page>, unsaved: UnsavedText) {
    entry.latest = unsaved
    entry.time = Date.now()
    waiting.set(entry, unsaved)
    enqueue(() => write(entry))
  }

  return {
    keep(page, text, textKey = text.uri) {
      if (leavingPages.has(page)) return
      const key = canonicalFileUriKey(textKey)
      let entry = find(page, key)
      if (!entry) {
        entry = {
          page,
          key,
          uri: canonicalFileUriKey(text.uri),
          path: join(folder, `unsaved-${randomUUID()}.json`),
        }
        entries.push(entry)
      }
      store(entry, text)
    },
    edit(page, { edits, ...document }) {
      if (leavingPages.has(page)) return
      const key = canonicalFileUriKey(document.uri)
      const entry = find(page, key)
      if (!entry && formerKeys.has(key)) return
      if (!entry?.latest) throw new Error(`edits of ${document.uri} came before its text`)
      const text = edits.reduce(
        (text, edit) => text.slice(0, edit.offset) + edit.text + text.slice(edit.offset + edit.length),
        entry.latest.text,
      )
      store(entry, { ...document, text })
    },
    has(uri) {
      const key = canonicalFileUriKey(uri)
      return entries.some(({ page, uri }) => page !== null && uri === key)
    },
    textsOf(uri) {
      const canonicalUri = canonicalFileUriKey(uri)
      return entries.flatMap(({ page, key, latest }) =>
        page !== null && key === canonicalUri && latest ? latest.text : [],
      )
    },
    documents() {
      return [...new Set(entries.flatMap(({ page, uri }) => (page !== null && uri ? [uri] : [])))]
    },
    drop(page, textKey) {
      const key = canonicalFileUriKey(textKey)
      remove((entry) => entry.page === page && entry.key === key)
    },
    discard(page) {
      leavingPages.add(page)
      remove((entry) => entry.page === page)
    },
    release(page) {
      leavingPages.delete(page)
      for (const entry of entries) if (entry.page === page) entry.page = null
    },
    async adopt(page) {
      await settled()
      const orphans = entries.filter((entry) => entry.page === null)
      for (const entry of orphans) Object.assign(entry, { page, key: undefined, uri: undefined })
      const found: { entry: Entry<Page>; unsaved: UnsavedText; time: number }[] = []
      for (const entry of orphans) {
        const { latest, time = 0 } = entry
        try {
          found.push({
            entry,
            ...(latest ? { unsaved: latest, time } : parse(await readTextFile(entry.path))),
          })
        } catch (error) {
          // The file stays where it is, for the user to look at.
          reportUnexpected(new Error(`${entry.path} can't be read`, { cause: error }))
        }
      }
      found.sort((one, other) => other.time - one.time)
      return found.flatMap(({ entry, unsaved, time }) => {
        // Two pages may have had different texts for one document, such as the first untitled one of each.
        let { uri } = unsaved
        for (let copy = 2; ; copy++) {
          const known = find(page, canonicalFileUriKey(uri))
          if (!known) break
          if (known.latest?.text === unsaved.text) {
            remove((other) => other === entry)
            return []
          }
          uri = untitledCopy(unsaved.uri, copy)
        }
        entry.key = entry.uri = canonicalFileUriKey(uri)
        entry.latest = uri === unsaved.uri ? unsaved : { uri, text: unsaved.text }
        entry.time = time
        return entry.latest
      })
    },
    followRename(renamed, renameElement) {
      for (const entry of entries) {
        const { latest, key, uri: formerUri } = entry
        const uri = latest && uriAfterRename(renamed, latest.uri)
        if (!uri) continue
        entry.uri = uri
        if (key === formerUri) {
          entry.key = uri
          formerKeys.add(key!)
        }
        const moved = { ...latest, uri }
        store(entry, moved)
        const { element } = renamed
        if (!element) continue
        enqueue(async () => {
          const { oldName, newName } = element
          // The page tells the user if the text is too incomplete for that.
          const text = await renameElement(moved.text, oldName, newName).catch(() => moved.text)
          // Any other hash belongs to a version that a save must not overwrite.
          const diskHash = moved.diskHash === element.oldHash ? element.newHash : moved.diskHash
          if (entry.latest !== moved || !entries.includes(entry)) return
          entry.latest = { uri, text, diskHash }
          waiting.set(entry, entry.latest)
          await write(entry)
        })
      }
    },
    settled,
  }
}

/** Returns a URI such as "untitled:Foo.xml (2)", escaped like the editor does it. */
function untitledCopy(uri: string, copy: number): string {
  const name = uri.replace(/^.*[:/]/, '').replace(/%20%28\d+%29$/, '')
  return `untitled:${name}%20%28${copy}%29`
}

function parse(json: string): { unsaved: UnsavedText; time: number } {
  const value: unknown = JSON.parse(json)
  if (!isRecord(value)) throw new Error('not a record')
  const { uri, text, diskHash, time } = value
  if (typeof uri !== 'string' || typeof text !== 'string') throw new Error('no text')
  return {
    unsaved: { uri, text, ...(typeof diskHash === 'string' && { diskHash }) },
    time: typeof time === 'number' ? time : 0,
  }
}
