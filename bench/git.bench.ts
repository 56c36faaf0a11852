/*
 * Compares the host's git service, which works through a worker, with the plain `git` command on
 * generated repositories of two sizes. Each repository is committed once, then gets a known set of
 * changes whose status is timed. The small one is used further to time how the window draws many
 * changes and how the service stages them. One service and one worker serve all measurements.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, utimesSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { createGitService, type GitService } from '../host/git/git-service'
import { createGitWorkerClient } from '../host/git/git-worker-client'
import { type Figure, type Measure, median, medianTime, time } from './figure'
import { runInWindow } from './run-in-window'
import { inTempFolder } from './temp-folder'

const SMALL = 5000
const LARGE = 100_000
/**
 * The longest pause that the host's thread may make, about one frame at 60 Hz.
 */
const FRAME_MS = 16

// Runs in the page. It alternates between two lists. The responses arrive in a task of their own, in which the panel also
// draws, so measure from the end of the last task before it to the painted frame.
const drawScript = `(async () => {
  const groups = document.querySelector('#git-groups')
  while (!groups.textContent.includes('(${SMALL})')) await new Promise((resolve) => setTimeout(resolve, 200))
  let taskStart = 0
  const { port1, port2 } = new MessageChannel()
  port1.onmessage = () => {
    taskStart = performance.now()
    port2.postMessage(null)
  }
  port2.postMessage(null)
  const times = []
  for (let turn = 0; turn < 5; turn++) {
    const changed = new Promise((resolve) =>
      new MutationObserver(() => resolve(taskStart)).observe(groups, { childList: true }),
    )
    await tarnForge.git[turn % 2 ? 'unstage' : 'stage'](['Model0/Class0.txt'])
    document.querySelector('#git-refresh').click()
    const start = await changed
    await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
    times.push(performance.now() - start)
  }
  return times
})()`

export const measure: Measure = async () => {
  const worker = createGitWorkerClient()
  const service = createGitService(worker.request)
  // The order counts: `measureStatus` creates and commits the repository that `measureManyChanges`
  // goes on to change.
  const small = await inTempFolder(async (root) => [
    ...(await measureStatus(service, root, SMALL)),
    ...(await measureManyChanges(service, root)),
  ])
  const large = await inTempFolder((root) => measureStatus(service, root, LARGE))
  await worker.stop()
  return [...small, ...large]
}

async function measureStatus(service: GitService, root: string, count: number): Promise<Figure[]> {
  writeFiles(root, count, () => 'committed')
  git(root, 'init')
  git(root, 'add', '-A')
  // The identity is passed along, so the commit does not depend on the machine's git
  // configuration. `gc.auto=0` keeps this commit from starting a garbage collection that would run
  // into the measurements.
  git(
    root,
    '-c',
    'user.name=Bench',
    '-c',
    'user.email=bench@example.test',
    '-c',
    'gc.auto=0',
    'commit',
    '-qm',
    'files',
  )
  writeFiles(root, 5, () => 'changed')
  // A status that fails or misses a change could be fast, so any count other than the five changed
  // files aborts the benchmark.
  const readStatus = async () => {
    const { files, error } = await service.gitStatus(root)
    if (files.length !== 5) throw new Error(error ?? `the status lists ${files.length} changes`)
  }
  const baseline = {
    name: 'git status',
    value: await medianTime(() => git(root, 'status', '--porcelain', '-uall')),
  }
  const usual = await medianTime(readStatus)

  // New timestamps no longer match those in git's index, although the contents are the same, so a
  // status can't rely on timestamps to skip files. The first status afterwards is not timed, only
  // the second, but the delay monitor covers both.
  const past = new Date(2020, 0)
  for (let file = 0; file < count; file++) utimesSync(pathOf(root, file), past, past)
  const delay = monitorEventLoopDelay({ resolution: 1 })
  delay.enable()
  await readStatus()
  const afterTouch = await time(readStatus)
  delay.disable()
  return [
    { name: `status of ${count} files`, value: usual, unit: 'ms', baseline, aim: 6 },
    { name: `second status after touching all ${count}`, value: afterTouch, unit: 'ms', baseline, aim: 6 },
    {
      name: "longest pause of the host's thread meanwhile",
      value: delay.max / 1e6,
      unit: 'ms',
      aim: FRAME_MS,
    },
  ]
}

/**
 * Rewrites all the files that `measureStatus` committed, since the script in the page waits until
 * the panel shows that count.
 */
async function measureManyChanges(service: GitService, root: string): Promise<Figure[]> {
  writeFiles(root, SMALL, (file) => `first change ${file}`)
  const { result: drawTimes } = await runInWindow<number[]>('workbench', drawScript, { aotRoot: root })
  const baseline = { name: 'git add -A', value: await time(() => git(root, 'add', '-A')) }
  // Unstages everything, so that the service starts from the same state as the baseline. The new
  // contents below matter as well: git already stored the objects of the first change, and adding
  // them again would be less work.
  git(root, 'reset', '-q')
  writeFiles(root, SMALL, (file) => `second change ${file}`)
  const staging = await time(async () => {
    const result = await service.gitStageAll(root)
    if (!result.ok) throw new Error(result.error)
  })
  return [
    { name: `drawing ${SMALL} changes`, value: median(drawTimes), unit: 'ms', aim: 100 },
    { name: `staging ${SMALL} changes`, value: staging, unit: 'ms', baseline, aim: 3 },
  ]
}

/**
 * File 1234 is `Model1/Class1234.txt`. The script in the page stages file 0 by this scheme, so
 * both must change together.
 */
const pathOf = (root: string, file: number) =>
  join(root, `Model${Math.floor(file / 1000)}`, `Class${file}.txt`)
/**
 * Blocks until git exits and throws if it fails. The output is piped to keep it out of the
 * terminal.
 */
const git = (root: string, ...args: string[]) => execFileSync('git', ['-C', root, ...args], { stdio: 'pipe' })

function writeFiles(root: string, count: number, line: (file: number) => string) {
  for (let file = 0; file < count; file++) {
    mkdirSync(dirname(pathOf(root, file)), { recursive: true })
    writeFileSync(pathOf(root, file), `${line(file)}\n`.repeat(50))
  }
}
