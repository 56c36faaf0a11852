import { spawn } from 'node:child_process'
import { dirname, join } from 'node:path'
import { skipOnboarding } from '../host/testing/skip-onboarding'
import { inTempFolder } from './temp-folder'

export type WindowContent = 'workbench' | 'bare editor'

/** Ends a script that waits forever. Indexing a large metadata folder takes minutes. */
const TIMEOUT_MS = 20 * 60_000

interface WindowOptions {
  /** Defaults to the application's sample folder. */
  aotRoot?: string
  /** Pass a folder to reuse the state of an earlier run. Defaults to an empty one. */
  dataFolder?: string
  /** More environment variables for the application. */
  env?: Record<string, string>
}

/**
 * Opens a window in a new process and runs a script in its page. Returns the script's result and the milliseconds
 * since the process started.
 */
export async function runInWindow<T>(
  content: WindowContent,
  script: string,
  { aotRoot = '', dataFolder, env }: WindowOptions = {},
): Promise<{ result: T; time: number }> {
  if (!dataFolder)
    return inTempFolder((folder) => runInWindow(content, script, { aotRoot, dataFolder: folder, env }))
  skipOnboarding(dataFolder)
  const start = performance.now()
  // Bundled into the same folder as the benchmark runner.
  const program = join(dirname(process.argv[1]!), 'window-program.mjs')
  const host = spawn(process.execPath, [program, content], {
    env: { ...process.env, ...env, XPP_DATA_FOLDER: dataFolder, XPP_AOT_ROOT: aotRoot },
    stdio: ['pipe', 'pipe', 'inherit'],
    timeout: TIMEOUT_MS,
  })
  host.stdin.end(script)
  let output = ''
  let time = 0
  host.stdout.on('data', (text) => {
    output += text
    if (time === 0 && RESULT_LINE.test(output)) time = performance.now() - start
  })
  await new Promise((resolve) => host.on('close', resolve))

  const [, result] = RESULT_LINE.exec(output) ?? []
  if (!result) throw new Error(`the ${content} ended without a result:\n${output}`)
  const { value, failure } = JSON.parse(result) as { value: T; failure?: string }
  if (failure !== undefined) throw new Error(failure)
  return { result: value, time }
}

const RESULT_LINE = /^result: (.*)\n/m
