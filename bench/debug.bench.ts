/*
 * Measures the debugger in two ways. The first feeds one huge message to the debug adapter
 * transport in memory and compares it with plain joining and parsing. The second opens the
 * workbench on two equal files, one of them with 500 breakpoints, and starts a scripted debug
 * adapter. There the page script types in both files, steps through 100 lines, and then runs a
 * second session without breakpoints to watch the frames during a burst of output and the time to
 * stop.
 */
import { writeFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { PassThrough } from 'node:stream'
import { fsPathToCanonicalUri } from '@tarn-forge/common/canonical-file-uri'
import { createDapTransport } from '../host/debug/dap-transport'
import { type Figure, type Measure, median, medianTime, percentile } from './figure'
import { runInWindow } from './run-in-window'
import { inTempFolder } from './temp-folder'

/**
 * The adapter gets this number as an argument, and the page script waits for the output line that
 * carries it. The figure's name repeats it as text.
 */
const BURST_LINES = 20_000
const CHUNK_BYTES = 64 * 1024

/**
 * What the page script returns, in milliseconds. `steps` has one entry for each of the 100 steps,
 * and each list in `typing` has 60, from two rounds of 30 keys.
 */
interface WindowTimes {
  steps: number[]
  longestPause: number
  stop: number
  typing: { plain: number[]; marked: number[] }
}

/** Runs in the workbench. */
const script = `(async () => {
  const painted = () => new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
  const rest = () => new Promise((resolve) => setTimeout(resolve, 1500))
  const find = (selector) => document.querySelector(selector)
  const timed = async (action, isDone) => {
    const start = performance.now()
    action()
    do await painted(); while (!isDone())
    return performance.now() - start
  }

  const typing = { plain: [], marked: [] }
  for (const name of ['plain', 'marked', 'plain', 'marked']) {
    dispatchEvent(new CustomEvent('xpp:open-file', { detail: { relPath: name + '.xpp' } }))
    await rest()
    const { editContext } = document.activeElement
    for (let key = 0; key < 30; key++) {
      const [at, before] = [editContext.selectionStart, find('.view-lines').textContent]
      const update = { text: ' ', updateRangeStart: at, updateRangeEnd: at, selectionStart: at + 1, selectionEnd: at + 1 }
      const type = () => editContext.dispatchEvent(new TextUpdateEvent('textupdate', update))
      typing[name].push(await timed(type, () => find('.view-lines').textContent !== before))
    }
    tarnForge.menuRelay('menu:save')
  }

  const isStoppedAt = (line) => find('.debug-frames .row-detail')?.textContent.endsWith(':' + line) && find('.xpp-debug-stop-line')
  await timed(() => tarnForge.menuRelay('menu:debug-start'), () => isStoppedAt(1))
  await rest()
  const steps = []
  for (let line = 2; line <= 101; line++)
    steps.push(await timed(() => tarnForge.menuRelay('menu:debug-step-over'), () => isStoppedAt(line)))
  const endSession = () => timed(() => find('[title="Stop the debug session"]').click(), () => find('.debug-status[data-phase="terminated"]'))
  await endSession()

  // The second session has no breakpoints, so that only its output is measured.
  tarnForge.menuRelay('menu:debug-remove-all')
  await rest()
  const lastBlock = () => find('.debug-panel .log-view-blocks').lastChild?.textContent ?? ''
  await timed(() => tarnForge.menuRelay('menu:debug-start'), () => !lastBlock().includes('stopped by the user'))
  let longestPause = 0
  while (!lastBlock().includes('line ${BURST_LINES}')) longestPause = Math.max(longestPause, await timed(() => {}, () => true))
  return { steps, longestPause, stop: await endSession(), typing }
})()`

/**
 * The elements are evaluated in order, so the transport is timed before a window exists that could
 * slow it down.
 */
export const measure: Measure = async () => [
  await measureLargeMessage(),
  ...(await inTempFolder(measureWindow)),
]

async function measureWindow(folder: string): Promise<Figure[]> {
  // Both files get the same 2,006 lines: four before the statements, 2,000 statements and two
  // closing braces. The typing times can therefore differ only through the breakpoints.
  const code = `class Sample\n{\n    void run()\n    {\n${'        info("step");\n'.repeat(2000)}    }\n}\n`
  for (const name of ['plain', 'marked']) writeFileSync(join(folder, `${name}.xpp`), code)
  const breakpoints = Array.from({ length: 500 }, (_, index) => ({ line: 1 + index * 4 }))
  // The key has to be the canonical URI of the file. `plain.xpp` has no entry and so no
  // breakpoints.
  const files = { [fsPathToCanonicalUri(join(folder, 'marked.xpp'))]: breakpoints }
  const env = {
    XPP_DAP_ADAPTER: process.execPath,
    XPP_DAP_ADAPTER_ARGS: JSON.stringify([
      resolve('stand-ins/debug-adapter.mjs'),
      '--loop',
      '--burst',
      `${BURST_LINES}`,
    ]),
  }
  // The breakpoints are stored before the window starts, in a data folder apart from the sources.
  const { result } = await inTempFolder((dataFolder) => {
    writeFileSync(join(dataFolder, 'breakpoints.json'), JSON.stringify({ files }))
    return runInWindow<WindowTimes>('workbench', script, { aotRoot: folder, dataFolder, env })
  })
  return [
    {
      name: 'Step Over to the stop line, 95th percentile',
      value: percentile(result.steps, 95),
      unit: 'ms',
      aim: 50,
    },
    { name: 'longest frame during 20,000 output events', value: result.longestPause, unit: 'ms', aim: 34 },
    { name: 'Stop after the burst', value: result.stop, unit: 'ms', aim: 200 },
    {
      name: 'a keystroke in a file with 500 breakpoints',
      value: median(result.typing.marked),
      unit: 'ms',
      baseline: { name: 'the same file without breakpoints', value: median(result.typing.plain) },
      aim: 1.1,
    },
  ]
}

async function measureLargeMessage(): Promise<Figure> {
  const body = Buffer.from(JSON.stringify({ type: 'event', body: { output: 'x'.repeat(10_000_000) } }))
  // The body has 10,000,037 bytes, which gives 153 chunks, the last one of 38,565 bytes because
  // `subarray` stops at the end. The chunks are views of the body, so splitting copies nothing.
  const chunks = Array.from({ length: Math.ceil(body.length / CHUNK_BYTES) }, (_, index) =>
    body.subarray(index * CHUNK_BYTES, (index + 1) * CHUNK_BYTES),
  )
  const input = new PassThrough()
  const transport = createDapTransport(input, new PassThrough(), console.error)
  // All runs share one transport, so each has to write a complete message; a leftover would be
  // read as the start of the next one.
  const read = () =>
    new Promise((resolve) => {
      // Listens before anything is written, and stops listening on the first message so that
      // listeners don't pile up over the runs.
      const unsubscribe = transport.onMessage(() => resolve(unsubscribe()))
      // The length counts the bytes of the body, without this header and its blank line.
      input.write(`Content-Length: ${body.length}\r\n\r\n`)
      for (const chunk of chunks) input.write(chunk)
    })
  // Joining everything received so far at each of the 153 chunks would copy about 770 MB instead
  // of 10 MB, which this comparison would reveal.
  return {
    name: 'reading a message of 10 MB in chunks of 64 KB',
    value: await medianTime(read),
    unit: 'ms',
    baseline: {
      name: 'joining the chunks once and JSON.parse',
      value: await medianTime(() => JSON.parse(Buffer.concat(chunks).toString())),
    },
    aim: 2,
  }
}
