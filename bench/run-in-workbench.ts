import { spawn } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'

/** Opens the workbench on a metadata folder, with nothing remembered, and answers what a script says in its page. */
export const runInWorkbench = (script: string, aotRoot: string) => run('workbench', script, aotRoot)

/** The same in the window of `openBareEditor`. */
export const runInBareEditor = (script: string) => run('bare', script)

async function run(what: string, script: string, aotRoot = ''): Promise<unknown> {
  const dataFolder = mkdtempSync(join(tmpdir(), 'tarn-forge-bench-'))
  // Compiled beside the program that runs the measurements.
  const program = join(dirname(process.argv[1]!), 'workbench-program.mjs')
  const host = spawn(process.execPath, [program, what], {
    env: { ...process.env, XPP_DATA_FOLDER: dataFolder, XPP_AOT_ROOT: aotRoot },
    stdio: ['pipe', 'pipe', 'inherit'],
  })
  host.stdin.end(script)
  let output = ''
  host.stdout.on('data', (text) => (output += text))
  await new Promise((resolve) => host.on('close', resolve))
  rmSync(dataFolder, { recursive: true, force: true })

  const [, answer] = /^answer: (.*)$/m.exec(output) ?? []
  if (!answer) throw new Error(`the workbench ended without an answer:\n${output}`)
  const value = JSON.parse(answer) as { failure?: string }
  if (value.failure) throw new Error(value.failure)
  return value
}
