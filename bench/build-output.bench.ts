/*
 * Measures how much longer a large compile takes in the workbench than the compiler needs on its
 * own, and how long the page freezes meanwhile. A temporary folder gets many small classes and an
 * installed compiler that takes its delay and output volume from `COMPILE`. The page script starts
 * the build through the dialog and finishes once the diagnostics have arrived and the output names
 * the last line. Only then does the same folder go through the compiler without a window, as the
 * baseline.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { type Measure, time } from './figure'
import { pageTimers } from './page-timers'
import { runInWindow } from './run-in-window'
import { inTempFolder } from './temp-folder'

const MODULE = 'Bench'
/** The diagnostics are spread over this many classes. */
const CLASSES = 2000
/**
 * The installer gets this as JSON, and the page script waits for 50,000 diagnostics and for the
 * text `Processing 100000 of`. The names of the figures spell the numbers out, so they have to
 * change along with it.
 */
const COMPILE = { delayMs: 5000, lines: 100_000, warnings: 50_000 }

/** Runs in the workbench. */
const script = `(async () => {
  ${pageTimers('#dock-bottom')}
  await pause(3000)
  dispatchEvent(new CustomEvent('xpp:build-model'))
  while (!document.querySelector('#scaffold-ok')) await pause(50)
  document.querySelector('#build-model-list [value=${MODULE}]:not(:checked)')?.click()

  const frames = []
  let lastFrame = performance.now()
  requestAnimationFrame(function onFrame() {
    frames.push(performance.now() - lastFrame)
    lastFrame = performance.now()
    requestAnimationFrame(onFrame)
  })
  const total = await timed(() => new Promise((resolve, reject) => {
    tarnForge.build.onState(({ building, diagnostics }) => {
      if (building) return
      if (diagnostics.length >= ${COMPILE.warnings}) resolve()
      else reject(new Error('the build reported only ' + diagnostics.length + ' diagnostics'))
    })
    document.querySelector('#scaffold-ok').click()
  }))
  if (!document.querySelector('#build-output').textContent.includes('Processing ${COMPILE.lines} of'))
    throw new Error('the output is incomplete')
  return { total, longestFrame: Math.max(...frames) }
})()`

export const measure: Measure = () =>
  inTempFolder(async (root) => {
    writeClasses(join(root, MODULE, MODULE, 'AxClass'))
    const installer = [
      'stand-ins/lib/install.mjs',
      'xppc',
      join(root, 'bin', 'xppc'),
      JSON.stringify(COMPILE),
    ]
    // This blocks until the installer ends and throws if it fails, so the window never starts
    // without its compiler.
    execFileSync(process.execPath, installer)
    const { result } = await runInWindow<{ total: number; longestFrame: number }>('workbench', script, {
      aotRoot: root,
    })
    // The baseline is timed while this array is built, after the window's run, so the two compiles
    // don't compete for the processor.
    return [
      {
        name: 'a compile of 5 s with 100,000 lines and 50,000 diagnostics, until all is painted',
        value: result.total,
        unit: 'ms',
        baseline: { name: 'the compiler alone', value: await time(() => compileAlone(root)) },
        aim: 1.3,
      },
      { name: 'the longest frame of the page meanwhile', value: result.longestFrame, unit: 'ms', aim: 200 },
    ]
  })

function writeClasses(folder: string) {
  mkdirSync(folder, { recursive: true })
  for (let index = 0; index < CLASSES; index++) {
    const name = `BenchClass${index}`
    const code = `<SourceCode><Declaration><![CDATA[\nclass ${name}\n{\n}\n]]></Declaration></SourceCode>`
    writeFileSync(join(folder, `${name}.xml`), `<AxClass><Name>${name}</Name>${code}</AxClass>`)
  }
}

/**
 * Starts the compiler script directly and drops what it prints, so this time contains no transfer
 * to a page and no painting.
 */
function compileAlone(root: string) {
  const args = [
    `-metadata=${root}`,
    `-modelmodule=${MODULE}`,
    `-output=${join(root, MODULE, 'bin')}`,
    `-log=${join(root, 'compile.log')}`,
    `-xmlLog=${join(root, 'compile.xml')}`,
  ]
  // The launcher's path is only handed over in the environment; the process started below is Node
  // itself.
  const launcher = join(root, 'bin', process.platform === 'win32' ? 'xppc.cmd' : 'xppc')
  const env = { ...process.env, STAND_IN_PATH: launcher }
  execFileSync(process.execPath, ['stand-ins/xppc.mjs', ...args], { env, stdio: 'ignore' })
}
