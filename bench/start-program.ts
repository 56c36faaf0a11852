// Started by start.bench.ts: opens the workbench or the bare editor, and says when code shows that can be edited.
import { fileURLToPath } from 'node:url'
import { launch } from '../host/launch'
import { startDesktopShell } from '../host/shell/start-shell'

const codeShows = `new Promise((resolve) => {
  const look = () => (document.querySelector('.monaco-editor .view-line span span') ? resolve() : requestAnimationFrame(look))
  look()
})`

async function openBareEditor() {
  const pageFolder = fileURLToPath(new URL('bare-editor', import.meta.url))
  const shell = await startDesktopShell({ applicationName: 'tarn-forge', version: '0', pageFolder })
  const window = await shell.openWindow({ width: 1280, height: 800, background: '#1e1e1e', title: 'Bare' })
  await window.load('index.html')
  return shell
}

const shell = process.argv[2] === 'workbench' ? await launch() : await openBareEditor()
await shell.windows().at(-1)?.run(codeShows)
console.log('takes input')
await shell.quit()
