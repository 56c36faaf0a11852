/*
 * Times the terminal of the workbench under heavy output: until the last line is drawn, how
 * quickly a keystroke gets through, and how soon Ctrl+C brings back the prompt. The same commands
 * then run in a bare pseudo-terminal whose output is only searched for the markers, which gives
 * the baseline for drawing. Both sides use the same installed shell, and the bare run starts after
 * the window has closed.
 */
import { execFileSync } from 'node:child_process'
import { delimiter, join } from 'node:path'
import { spawn } from '@lydell/node-pty'
import { type Measure, median, percentile, time } from './figure'
import { pageTimers } from './page-timers'
import { runInWindow } from './run-in-window'
import { inTempFolder } from './temp-folder'

/** The quotes keep the echo of the command line from matching the marker that it prints. */
const RUNS = Array.from({ length: 7 }, (_, run) => ({
  command: `seq 1 200000; echo "done"-${run}\r`,
  marker: `done-${run}`,
}))

/**
 * Interrupting is a single time, because the endless command is started and stopped once.
 */
interface WindowTimes {
  outputs: number[]
  keystrokes: number[]
  interrupt: number
}

/** Runs in the workbench. */
const script = `(async () => {
  ${pageTimers('#dock-bottom')}
  const shows = (text) => until(() => document.querySelector('.xterm-rows')?.textContent.includes(text))
  let sessionId
  const unsubscribe = tarnForge.term.onData((id) => { sessionId = id; unsubscribe() })
  const type = (text) => tarnForge.term.write(sessionId, text)
  dispatchEvent(new KeyboardEvent('keydown', { key: '\`', ctrlKey: true }))
  await shows('PS ')
  await pause(2000)

  const outputs = []
  for (const { command, marker } of ${JSON.stringify(RUNS)})
    outputs.push(await timed(() => (type(command), shows(marker))))

  // A keystroke has arrived when the host has confirmed it and the page has drawn its next frame.
  await type('seq 1 1000000000\\r')
  const keystrokes = []
  for (let key = 0; key < 30; key++) keystrokes.push(await timed(() => type('x')))
  const interrupt = await timed(() => (type('\\x03'), shows('PS ')))
  return { outputs, keystrokes, interrupt }
})()`

export const measure: Measure = () =>
  inTempFolder(async (folder) => {
    const installer = ['stand-ins/lib/install.mjs', 'pwsh', join(folder, 'pwsh')]
    // The installer prints the path of the program, and the bare reader starts exactly that file.
    const pwsh = execFileSync(process.execPath, installer, { encoding: 'utf8' }).trim()
    // The temporary folder comes first in the search path, so its pwsh is found before an
    // installed one.
    const env = { PATH: `${folder}${delimiter}${process.env.PATH}` }
    const { result } = await runInWindow<WindowTimes>('workbench', script, { env })
    return [
      {
        name: 'seq 1 200000 until its last line is drawn',
        value: median(result.outputs),
        unit: 'ms',
        baseline: { name: 'a bare pseudo-terminal reader', value: median(await timeBareReader(pwsh)) },
        aim: 1.5,
      },
      {
        name: 'a keystroke during endless output, 95th percentile',
        value: percentile(result.keystrokes, 95),
        unit: 'ms',
        aim: 100,
      },
      { name: 'Ctrl+C during endless output to the prompt', value: result.interrupt, unit: 'ms', aim: 500 },
    ]
  })

/**
 * Waits for the prompt before the first command, then sends the commands one at a time, each after
 * the marker of the previous one has arrived.
 */
async function timeBareReader(program: string): Promise<number[]> {
  const pty = spawn(program, [], {})
  const printed = (text: string) =>
    new Promise<void>((resolve) => {
      let tail = ''
      const listener = pty.onData((data) => {
        // Output comes in arbitrary pieces, so the end of the earlier text is kept: "do" followed
        // by "ne-3" still matches done-3. Keeping no more than the marker's length avoids
        // searching the whole output again with each piece.
        tail = tail.slice(-text.length) + data
        // Removing the listener ends this search; the next call starts with an empty tail and
        // cannot match old output.
        if (tail.includes(text)) resolve(listener.dispose())
      })
    })
  await printed('PS ')
  const times: number[] = []
  for (const { command, marker } of RUNS) {
    pty.write(command)
    times.push(await time(() => printed(marker)))
  }
  pty.kill()
  return times
}
