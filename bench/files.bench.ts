/*
 * Times two things in one temporary folder: saving a large class in the real window, and listing a
 * folder through the host's file operations. The save runs as a script inside the page, which
 * sends back its times for the median. The listing runs in this process and is compared with a
 * bare `readdir`. The save comes first, so the window opens on a folder without the thousands of
 * listing entries.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { createFileChangeLock } from '../host/disk/change-files'
import { createFsOps } from '../host/explorer/fs-ops'
import { type Figure, fastestTimes, type Measure, median } from './figure'
import { largeClass } from './large-class'
import { runInWindow } from './run-in-window'
import { inTempFolder } from './temp-folder'

const ENTRIES = 10_000

export const measure: Measure = () =>
  inTempFolder(async (folder) => [await measureSave(folder), await measureListing(folder)])

/** Measures in the real window, from the save command until the document is no longer dirty. */
async function measureSave(aotRoot: string): Promise<Figure> {
  const path = join(aotRoot, 'Fleet/Fleet/AxClass/Large.xml')
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, largeClass('Large'))
  const { result: times } = await runInWindow<number[]>('workbench', saveRepeatedly(path), { aotRoot })
  return { name: 'saving a class of 1 MB', value: median(times), unit: 'ms', aim: 100 }
}

/**
 * The script travels to the page as text, so `path` goes in through `JSON.stringify`, which
 * escapes the backslashes of a Windows path. Each turn has to make the document dirty first, as
 * the clock stops when the title loses its dot. Of the 15 times, `median` takes the one at index 7
 * after sorting.
 */
const saveRepeatedly = (path: string) => `(async () => {
  const title = (text) => new Promise((resolve) => {
    const check = () => document.title.includes(text) && (observer.disconnect(), resolve())
    const observer = new MutationObserver(check)
    observer.observe(document.head, { subtree: true, childList: true, characterData: true })
    check()
  })
  tarnForge.menuRelay('menu:workspace-open-file', ${JSON.stringify(path)})
  await title('Large.xml')
  await new Promise((resolve) => setTimeout(resolve, 1500))
  const times = []
  for (let save = 0; save < 15; save++) {
    // Ctrl+Enter inserts a line.
    const enter = { key: 'Enter', code: 'Enter', keyCode: 13, ctrlKey: true, bubbles: true, cancelable: true }
    document.activeElement.dispatchEvent(new KeyboardEvent('keydown', enter))
    await title('● ')
    // Let the language server process the change and publish its diagnostics.
    await new Promise((resolve) => setTimeout(resolve, 1500))
    const start = performance.now()
    tarnForge.menuRelay('menu:save')
    await new Promise((resolve) => {
      const check = () => document.title.startsWith('●') ? setTimeout(check) : resolve()
      check()
    })
    times.push(performance.now() - start)
  }
  return times
})()`

async function measureListing(folder: string): Promise<Figure> {
  for (let entry = 0; entry < ENTRIES; entry++) writeFileSync(join(folder, `Element${entry}.xml`), '')
  // Only `list` is measured, so the callbacks for trash, reindexing and logging do nothing.
  const { list } = createFsOps({
    browseRoot: () => folder,
    aotRoot: () => '',
    changeFiles: createFileChangeLock(),
    trash: async () => {},
    reindexFiles: async () => {},
    reindexPackages: async () => {},
    reportFileChanges() {},
    log() {},
  })
  const [listing, names] = await fastestTimes(
    () => list(''),
    () => readdir(folder),
  )
  // With an aim of 3, a `readdir` of 4 ms allows the listing 12 ms.
  return {
    name: `listing a folder of ${ENTRIES} entries`,
    value: listing!,
    unit: 'ms',
    baseline: { name: 'reading their names', value: names! },
    aim: 3,
  }
}
