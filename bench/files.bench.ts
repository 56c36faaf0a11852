import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { textStamp } from '@tarn-forge/common/text-stamp'
import { createFsOps } from '../host/explorer/fs-ops'
import { saveText } from '../host/files/save-text'
import { type Figure, timed } from './figure'

const ENTRIES = 10_000
/** A save may take 100 ms until its mark is gone; the text's road from the page takes most of that. */
const SAVE_AIM_MS = 25

/** What the host does for a save and for an unfolded folder; the road to the page is measured elsewhere. */
export async function measure(): Promise<Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tarn-forge-bench-'))
  try {
    return [await measureSave(folder), await measureListing(folder)]
  } finally {
    rmSync(folder, { recursive: true })
  }
}

async function measureSave(folder: string): Promise<Figure> {
  const text = 'str name = "fleet";\n'.repeat(50_000)
  const path = join(folder, 'Foo.xpp')
  writeFileSync(path, text)
  const value = await timed(() => saveText(path, text, textStamp(text)), 15)
  return { name: 'saving a file of 1 MB', value, unit: 'ms', aim: SAVE_AIM_MS }
}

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
    value: await timed(() => list('')),
    unit: 'ms',
    limit: { name: 'reading their names', value: await timed(() => readdir(folder)) },
    aim: 3,
  }
}
