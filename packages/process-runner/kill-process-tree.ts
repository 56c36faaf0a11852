import { type ChildProcess, execFile, spawnSync } from 'node:child_process'
import { readdirSync, readFileSync } from 'node:fs'
import { systemProgram } from './windows-command'

/** If taskkill exceeds its limit, only the child itself is killed. On a busy machine it can take seconds. */
const TASKKILL_TIMEOUT_MS = 30_000
/** The user or the system is waiting for this process to exit. */
const TASKKILL_SYNC_TIMEOUT_MS = 10_000

/**
 * Kills a child process and its descendants. Outside Windows this happens synchronously, and the child must have been
 * spawned `detached`, which gives it its own process group.
 */
export async function killProcessTree(child: ChildProcess): Promise<void> {
  if (process.platform !== 'win32') return killProcessTreeSync(child)
  if (!isRunning(child)) return
  const options = { windowsHide: true, timeout: TASKKILL_TIMEOUT_MS }
  const failed = await new Promise((resolve) => {
    execFile(systemProgram('taskkill.exe'), taskkillArguments(child), options, resolve)
  })
  if (failed) child.kill()
}

/** Like `killProcessTree`, for exit handlers: it blocks until the processes are killed. */
export function killProcessTreeSync(child: ChildProcess): void {
  const { pid } = child
  if (pid === undefined) return
  if (process.platform !== 'win32') {
    if (isRunning(child)) killGroupTree(pid)
    else killGroup(pid)
  } else if (isRunning(child)) {
    const { status } = spawnSync(systemProgram('taskkill.exe'), taskkillArguments(child), {
      windowsHide: true,
      stdio: 'ignore',
      timeout: TASKKILL_SYNC_TIMEOUT_MS,
    })
    if (status !== 0) child.kill()
  }
}

/** The id of a process that has exited may already belong to another one. */
function isRunning({ pid, exitCode, signalCode }: ChildProcess): boolean {
  return pid !== undefined && exitCode === null && signalCode === null
}

function taskkillArguments({ pid }: ChildProcess): string[] {
  return ['/pid', String(pid), '/T', '/F']
}

/** Kills a running process that leads a process group, and its descendants. Not for Windows. */
export function killGroupTree(leaderPid: number): void {
  // A descendant may have started a process group of its own, which killing the leader's group would miss.
  const tree = process.platform === 'linux' ? withDescendants(leaderPid) : [leaderPid]
  for (const member of tree) killGroup(member)
}

function killGroup(leaderPid: number) {
  try {
    process.kill(-leaderPid, 'SIGKILL')
  } catch {
    // The process leads no group, or the whole group has already exited.
  }
}

function withDescendants(rootPid: number): Set<number> {
  const processes = readdirSync('/proc')
    .map(Number)
    .filter(Number.isInteger)
    .map((pid) => ({ pid, parentPid: readParentPid(pid) }))
  const tree = new Set([rootPid])
  // Iterating over a Set also visits the entries that are added meanwhile.
  for (const member of tree) {
    for (const { pid, parentPid } of processes) if (parentPid === member) tree.add(pid)
  }
  return tree
}

function readParentPid(pid: number): number | undefined {
  try {
    // The format is "pid (name) state ppid …", and the name may contain spaces and parentheses.
    const stat = readFileSync(`/proc/${pid}/stat`, 'latin1')
    return Number(stat.slice(stat.lastIndexOf(')')).split(' ')[2])
  } catch {
    return undefined // The process exited after /proc was listed.
  }
}
