import { join } from 'node:path'
import { createDebounce } from '@tarn-forge/common/debounce'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { isRecord } from '@tarn-forge/common/type-guards'
import { createStateFile } from '../disk/state-file'
import type { DevtoolsSession } from './devtools'
import { SERVER_ORIGIN } from './page-server'
import { poll } from './poll'

/**
 * A copy of the pages' local storage. The browser keeps one for each origin, and the origin of our pages depends on the
 * kind of window, so their content (layout, bookmarks, …) is carried over when the kind changes.
 */
export interface PageStorage {
  /** Copies what earlier versions stored in the server's origin, unless there is a copy already. */
  importFrom(page: DevtoolsSession): Promise<void>
  /** Restores the content in a page of this origin, if another one was used last or the browser has deleted it. */
  restore(page: DevtoolsSession, origin: string): Promise<void>
  /** Keeps the copy up to date with the changes that this page makes. */
  follow(page: DevtoolsSession): Promise<unknown>
  /** Writes the latest changes; for use at quit. Never throws: the application must also exit with a full disk. */
  flush(): void
}

interface Copy {
  origin: string
  items: Record<string, string>
}

const WRITE_DEBOUNCE_MS = 500
/** The start waits for this, and then uses what the browser itself has stored. */
const PAGE_TIMEOUT_MS = 5_000
/** At the first start, while the web app is installed, the browser also sets up its profile. */
const FIRST_PAGE_TIMEOUT_MS = 30_000
/** The result in the browser's error page. Waiting longer wouldn't help. */
const LOAD_FAILED = 'load failed'

export function createPageStorage(folder: string): PageStorage {
  const file = createStateFile(join(folder, 'page-storage.json'))
  let isUnread = false
  let copy = readCopy()
  const writing = createDebounce(() => {
    allowWrite()
    file.write(copy).catch(reportUnexpected)
  }, WRITE_DEBOUNCE_MS)

  function readCopy(): Copy | undefined {
    const content = file.read()
    isUnread = content.kind === 'unreadable'
    const { origin, items } = content.kind === 'loaded' && isRecord(content.value) ? content.value : {}
    if (typeof origin !== 'string' || !isRecord(items)) return undefined
    const texts = Object.entries(items).filter(
      (item): item is [string, string] => typeof item[1] === 'string',
    )
    return { origin, items: Object.fromEntries(texts) }
  }

  /** The file may have been locked until now. What the pages have stored is newer. */
  function allowWrite() {
    if (isUnread) readCopy()
  }

  function change(key: string, value: string | undefined) {
    if (!copy) return
    if (value === undefined) delete copy.items[key]
    else copy.items[key] = value
    writing.schedule()
  }

  return {
    async importFrom(page) {
      copy ??= readCopy()
      if (copy) return
      copy = {
        origin: SERVER_ORIGIN,
        items: await exchangeItems(page, SERVER_ORIGIN, undefined, FIRST_PAGE_TIMEOUT_MS),
      }
      file.writeSync(copy)
    },
    async restore(page, origin) {
      // The file may have been locked when the browser started.
      copy ??= readCopy()
      const kept = copy?.items ?? {}
      const carriedOver = copy && copy.origin !== origin ? kept : undefined
      let items = await exchangeItems(page, origin, carriedOver)
      // A policy can make the browser delete what pages have stored when it exits.
      const isCleared = Object.keys(items).length === 0 && Object.keys(kept).length > 0
      if (isCleared) items = await exchangeItems(page, origin, kept)
      copy = { origin, items }
      writing.schedule()
    },
    follow(page) {
      page.on('DOMStorage.domStorageItemAdded', ({ storageId, key, newValue }) => {
        if (storageId.isLocalStorage) change(key, newValue)
      })
      page.on('DOMStorage.domStorageItemUpdated', ({ storageId, key, newValue }) => {
        if (storageId.isLocalStorage) change(key, newValue)
      })
      page.on('DOMStorage.domStorageItemRemoved', ({ storageId, key }) => {
        if (storageId.isLocalStorage) change(key, undefined)
      })
      return page.send('DOMStorage.enable')
    },
    flush() {
      writing.cancel()
      allowWrite()
      try {
        if (copy) file.writeSync(copy)
      } catch (error) {
        reportUnexpected(error)
      }
    },
  }
}

/** Returns the items that the page's origin has stored, after replacing them if new ones are given. */
async function exchangeItems(
  page: DevtoolsSession,
  origin: string,
  newItems?: Copy['items'],
  timeoutMs = PAGE_TIMEOUT_MS,
): Promise<Copy['items']> {
  const replace = newItems
    ? `localStorage.clear(); Object.assign(localStorage, ${JSON.stringify(newItems)});`
    : ''
  const expression = `if (location.origin === ${JSON.stringify(origin)}) { ${replace} ({ ...localStorage }) }
    else if (location.protocol === 'chrome-error:') '${LOAD_FAILED}'`
  const exchange = async () => {
    // The call fails while the page is being loaded.
    const answer = await page
      .send('Runtime.evaluate', { expression, returnByValue: true })
      .catch(() => undefined)
    if (answer?.result.value === LOAD_FAILED) throw new Error('the page did not load')
    return isRecord(answer?.result.value) && (answer.result.value as Copy['items'])
  }
  return poll(exchange, timeoutMs, 'the stored layout and bookmarks could not be read')
}
