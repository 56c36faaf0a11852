import { spawn } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { buildBareEditor } from './bare-editor-window'
import { type Figure, median } from './figure'

const RUNS = 7

/** From the start of the host process to code that can be edited, with a browser that has been there before. */
export async function measure(): Promise<Figure[]> {
  const program = fileURLToPath(new URL('start-program.mjs', import.meta.url))
  await buildBareEditor()
  const dataFolders = { workbench: tempFolder(), bare: tempFolder() }
  const times: Record<keyof typeof dataFolders, number[]> = { workbench: [], bare: [] }
  for (let run = -1; run < RUNS; run++) {
    for (const what of ['bare', 'workbench'] as const) {
      const time = await timeToInput(program, what, dataFolders[what])
      // The first start fills the browser's caches.
      if (run >= 0) times[what].push(time)
    }
  }
  for (const folder of Object.values(dataFolders)) rmSync(folder, { recursive: true, force: true })
  return [
    {
      name: 'start to a workbench that takes input',
      value: median(times.workbench),
      unit: 'ms',
      limit: { name: 'the bare code editor in the same browser', value: median(times.bare) },
      aim: 1.6,
    },
  ]
}

const tempFolder = () => mkdtempSync(join(tmpdir(), 'tarn-forge-bench-'))

function timeToInput(program: string, what: string, dataFolder: string): Promise<number> {
  const start = performance.now()
  const host = spawn(process.execPath, [program, what], {
    env: { ...process.env, XPP_DATA_FOLDER: dataFolder },
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  return new Promise((resolve, reject) => {
    let time = 0
    host.stdout.on('data', (text) => {
      if (String(text).includes('takes input')) time = performance.now() - start
    })
    host.on('exit', (code) => {
      if (time > 0) resolve(time)
      else reject(new Error(`${what} ended with ${code} before it took input`))
    })
  })
}
