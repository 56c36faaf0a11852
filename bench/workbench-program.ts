// Started by run-in-workbench.ts: opens the workbench, or the code editor alone, and runs the script of standard
// input in its window.
import { readFileSync } from 'node:fs'
import { launch } from '../host/launch'
import { openBareEditor } from './bare-editor-window'

const script = readFileSync(0, 'utf8')
const shell = process.argv[2] === 'bare' ? await openBareEditor() : await launch()
const answer = await shell
  .windows()
  .at(-1)!
  .run(script)
  .catch((error: Error) => ({ failure: error.message }))
console.log(`answer: ${JSON.stringify(answer)}`)
await shell.quit()
