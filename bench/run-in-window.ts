import { spawn } from 'node:child_process'
import { dirname, join } from 'node:path'
import { inTempFolder } from './temp-folder'

export type WindowContent = 'workbench' | 'bare editor'

interface Surroundings {
  /** The application's own sample folder unless given. */
  aotRoot?: string
  /** What an earlier window has left; nothing unless given. */
  dataFolder?: string
}

/**
 * Opens a window in a process of its own and runs a script in its page. Answers what the script says, and the
 * milliseconds from the start of the process until then.
 */
export async function runInWindow<T>(
  content: WindowContent,
  script: string,
  { aotRoot = '', dataFolder }: Surroundings = {},
): Promise<{ answer: T; time: number }> {
  if (!dataFolder)
    return inTempFolder((folder) => runInWindow(content, script, { aotRoot, dataFolder: folder }))
  const start = performance.now()
  // Compiled beside the program that runs the measurements.
  const program = join(dirname(process.argv[1]!), 'window-program.mjs')
  const host = spawn(process.execPath, [program, content], {
    env: { ...process.env, XPP_DATA_FOLDER: dataFolder, XPP_AOT_ROOT: aotRoot },
    stdio: ['pipe', 'pipe', 'inherit'],
  })
  host.stdin.end(script)
  let output = ''
  let time = 0
  host.stdout.on('data', (text) => {
    output += text
    if (time === 0 && ANSWER.test(output)) time = performance.now() - start
  })
  await new Promise((resolve) => host.on('close', resolve))

  const [, answer] = ANSWER.exec(output) ?? []
  if (!answer) throw new Error(`the ${content} ended without an answer:\n${output}`)
  const { value, failure } = JSON.parse(answer) as { value: T; failure?: string }
  if (failure !== undefined) throw new Error(failure)
  return { answer: value, time }
}

const ANSWER = /^answer: (.*)\n/m
