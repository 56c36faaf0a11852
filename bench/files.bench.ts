import { mkdirSync, writeFileSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { createFsOps } from '../host/explorer/fs-ops'
import { type Figure, type Measure, median, medianTime } from './figure'
import { largeClass } from './large-class'
import { runInWindow } from './run-in-window'
import { inTempFolder } from './temp-folder'

const ENTRIES = 10_000

export const measure: Measure = () =>
  inTempFolder(async (folder) => [await measureSave(folder), await measureListing(folder)])

/** In the real window: from the command to the moment when the document is no longer marked as changed. */
async function measureSave(aotRoot: string): Promise<Figure> {
  const path = join(aotRoot, 'Fleet/Fleet/AxClass/Large.xml')
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, largeClass('Large'))
  const { answer: times } = await runInWindow<number[]>('workbench', saveAgainAndAgain(path), { aotRoot })
  return { name: 'saving a class of 1 MB', value: median(times), unit: 'ms', aim: 100 }
}

const saveAgainAndAgain = (path: string) => `(async () => {
  const title = (text) => new Promise((resolve) => {
    const look = () => document.title.includes(text) && (observer.disconnect(), resolve())
    const observer = new MutationObserver(look)
    observer.observe(document.head, { subtree: true, childList: true, characterData: true })
    look()
  })
  tarnForge.menuRelay('menu:workspace-open-file', ${JSON.stringify(path)})
  await title('Large.xml')
  await new Promise((resolve) => setTimeout(resolve, 1500))
  const times = []
  for (let save = 0; save < 15; save++) {
    // Ctrl+Enter puts in a line.
    const enter = { key: 'Enter', code: 'Enter', keyCode: 13, ctrlKey: true, bubbles: true, cancelable: true }
    document.activeElement.dispatchEvent(new KeyboardEvent('keydown', enter))
    await title('● ')
    // The language server hears of the change and answers with what it found.
    await new Promise((resolve) => setTimeout(resolve, 1500))
    const start = performance.now()
    tarnForge.menuRelay('menu:save')
    await new Promise((resolve) => {
      const look = () => document.title.startsWith('●') ? setTimeout(look) : resolve()
      look()
    })
    times.push(performance.now() - start)
  }
  return times
})()`

async function measureListing(folder: string): Promise<Figure> {
  for (let entry = 0; entry < ENTRIES; entry++) writeFileSync(join(folder, `Element${entry}.xml`), '')
  const { list } = createFsOps({
    browseRoot: () => folder,
    aotRoot: () => '',
    trash: async () => {},
    reindexFiles: async () => {},
    reindexAll: async () => {},
    onChanged() {},
    log() {},
  })
  return {
    name: `listing a folder of ${ENTRIES} entries`,
    value: await medianTime(() => list('')),
    unit: 'ms',
    limit: { name: 'reading their names', value: await medianTime(() => readdir(folder)) },
    aim: 3,
  }
}
