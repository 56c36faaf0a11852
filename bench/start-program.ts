// Started by start.bench.ts: opens the workbench or the bare editor, and says when code shows that can be edited.
import { launch } from '../host/launch'
import { openBareEditor } from './bare-editor-window'

const codeShows = `new Promise((resolve) => {
  const look = () => (document.querySelector('.monaco-editor .view-line span span') ? resolve() : requestAnimationFrame(look))
  look()
})`

const shell = process.argv[2] === 'workbench' ? await launch() : await openBareEditor()
await shell.windows().at(-1)?.run(codeShows)
console.log('takes input')
await shell.quit()
