import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { childEnvironment } from '@tarn-forge/process-runner'
import type { WorkerThread } from './worker-client'

/**
 * Starts a built worker as a process of its own, for native code whose crash would end the host. It receives its
 * requests through `process`, and ends itself after the current one when the connection closes: it outlives a host that
 * is killed, so that no change stays half done.
 */
export function startWorkerProcess(program: string): WorkerThread {
  const child = spawn(process.execPath, [program], {
    env: childEnvironment(process.execPath),
    stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
    serialization: 'advanced',
    // Otherwise, Windows would kill it with the host, and Ctrl+C in a terminal would reach both.
    detached: true,
    windowsHide: true,
  })
  const hasExited = once(child, 'exit').catch(() => {})
  const connection = {
    on: child.on.bind(child),
    // A message to a process that has exited is lost, which its exit reports.
    postMessage: (message: object) => void child.send(message, () => {}),
    async terminate() {
      if (child.connected) child.disconnect()
      await hasExited
    },
  }
  return connection as unknown as WorkerThread
}
