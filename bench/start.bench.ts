import { join } from 'node:path'
import { buildBareEditor } from './bare-editor-window'
import { type Measure, median } from './figure'
import { runInWindow } from './run-in-window'
import { inTempFolder } from './temp-folder'

const RUNS = 7

// Runs in the page, until code shows that can be edited.
const CODE_SHOWS = `new Promise((resolve) => {
  const check = () => (document.querySelector('.monaco-editor .view-line span span') ? resolve() : requestAnimationFrame(check))
  check()
})`

/** From the start of the host process to code that can be edited, with a browser that has been there before. */
export const measure: Measure = () =>
  inTempFolder(async (folder) => {
    await buildBareEditor()
    const times = { 'bare editor': [] as number[], workbench: [] as number[] }
    for (let run = -1; run < RUNS; run++) {
      for (const content of ['bare editor', 'workbench'] as const) {
        const { time } = await runInWindow(content, CODE_SHOWS, { dataFolder: join(folder, content) })
        // The first start fills the browser's caches.
        if (run >= 0) times[content].push(time)
      }
    }
    return [
      {
        name: 'start-up until the workbench accepts input',
        value: median(times.workbench),
        unit: 'ms',
        baseline: { name: 'the bare code editor in the same browser', value: median(times['bare editor']) },
        aim: 1.6,
      },
    ]
  })
