import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { buildBareEditor } from './bare-editor-window'
import { type Measure, median } from './figure'
import { largeClass } from './large-class'
import { runInWindow } from './run-in-window'
import { inTempFolder } from './temp-folder'

const FILES = 12
const FOLDER = 'Fleet/Fleet/AxClass'

/** Measures the time from opening a large class to painted code, in the workbench and in the bare editor. */
export const measure: Measure = () =>
  inTempFolder(async (aotRoot) => {
    mkdirSync(join(aotRoot, FOLDER), { recursive: true })
    for (let file = 0; file < FILES; file++) {
      writeFileSync(join(aotRoot, FOLDER, `Large${file}.xml`), largeClass(`Large${file}`))
    }
    await buildBareEditor()

    const text = JSON.stringify(largeClass('Large'))
    const showText = openEach(`showText(${text}.replaceAll('Large', name))`)
    const path = `'${FOLDER}/' + name + '.xml'`
    const openFile = openEach(
      `dispatchEvent(new CustomEvent('xpp:open-file', { detail: { relPath: ${path} } }))`,
    )
    const bare = await runInWindow<number[]>('bare editor', showText)
    const workbench = await runInWindow<number[]>('workbench', openFile, { aotRoot })
    return [
      {
        name: 'opening an element file of 1 MB',
        value: median(workbench.result),
        unit: 'ms',
        baseline: { name: 'the bare code editor with the same text', value: median(bare.result) },
        aim: 2.5,
      },
    ]
  })

/** A page script that returns the milliseconds until each text was painted. The first run is a warm-up. */
const openEach = (open: string) => `(async () => {
  const painted = () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
  const times = []
  for (let file = 0; file < ${FILES}; file++) {
    const name = 'Large' + file
    // Let the background work for the previous file finish.
    await new Promise((resolve) => setTimeout(resolve, 1000))
    await painted()
    const start = performance.now()
    ${open}
    while (!document.querySelector('.view-lines')?.textContent.includes(name)) await painted()
    times.push(performance.now() - start)
  }
  return times.slice(1)
})()`
