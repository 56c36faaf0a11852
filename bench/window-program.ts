// Started by run-in-window.ts: opens the workbench, or the code editor alone, and runs the script of standard input
// in its window.
import { readFileSync } from 'node:fs'
import { launch } from '../host/launch'
import { openBareEditor } from './bare-editor-window'
import type { WindowContent } from './run-in-window'

const bare: WindowContent = 'bare editor'
const shell = process.argv[2] === bare ? await openBareEditor() : await launch()
const result = await shell
  .windows()
  .at(-1)!
  .run(readFileSync(0, 'utf8'))
  .then(
    (value) => ({ value }),
    (error: Error) => ({ failure: error.message }),
  )
console.log(`result: ${JSON.stringify(result)}`)
await shell.quit()
