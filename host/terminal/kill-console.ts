import { fork } from 'node:child_process'
import { createRequire } from 'node:module'
import type { IPty } from '@lydell/node-pty'

/** Internals of node-pty on Windows. */
interface WindowsPty {
  _agent?: { _getConsoleProcessList?: () => Promise<number[]> }
}

const LIST_TIMEOUT_MS = 5000

/**
 * Ends a Windows terminal and the programs that share its console. Those with a window or console of their own go on, as
 * in any terminal there, because they may hold unsaved work.
 *
 * node-pty lists the programs in a child process. That crashes if the shell has just ended, and prints its trace into
 * the console that the application was started from (microsoft/node-pty#952). Here it has no output.
 */
export function killConsole(pty: Pick<IPty, 'pid' | 'kill'> & WindowsPty): void {
  if (pty._agent) pty._agent._getConsoleProcessList = () => listConsoleProcesses(pty.pid)
  pty.kill()
}

/** Returns no ids if the shell has ended, because its own may belong to another process by now. */
function listConsoleProcesses(shellPid: number): Promise<number[]> {
  const script = createRequire(import.meta.url).resolve('@lydell/node-pty/conpty_console_list_agent.js')
  return new Promise((resolve) => {
    const child = fork(script, [String(shellPid)], {
      execArgv: [],
      stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
      timeout: LIST_TIMEOUT_MS,
    })
    child.on('message', (message: { consoleProcessList: number[] }) => resolve(message.consoleProcessList))
    child.on('disconnect', () => resolve([]))
    child.on('error', () => resolve([]))
  })
}
