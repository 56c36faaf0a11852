import { type ChildProcess, spawnSync } from 'node:child_process'
import { readdirSync, readFileSync } from 'node:fs'
import { systemProgram } from './windows-command'

const TASKKILL_TIMEOUT_MS = 1500

/**
 * Kills a child process and its descendants. It is synchronous, so it also works in an exit handler.
 * Outside Windows the child must have been spawned `detached`, which gives it its own process group.
 */
export function killProcessTree(child: ChildProcess): void {
  const { pid } = child
  if (pid === undefined) return
  // The id of a process that has exited may already belong to another one.
  const isRunning = child.exitCode === null && child.signalCode === null

  if (process.platform === 'win32') {
    if (!isRunning) return
    const { status } = spawnSync(systemProgram('taskkill.exe'), ['/pid', String(pid), '/T', '/F'], {
      windowsHide: true,
      stdio: 'ignore',
      timeout: TASKKILL_TIMEOUT_MS,
    })
    if (status !== 0) child.kill()
    return
  }

  if (isRunning) killGroupTree(pid)
  else killGroup(pid)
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
