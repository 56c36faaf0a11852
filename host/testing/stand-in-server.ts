/*
 * Runs a script in a child Node process and takes the first line that it prints as its base URL.
 */
import { createInterface } from 'node:readline'
import { fileURLToPath } from 'node:url'
import { startProcess } from '@tarn-forge/process-runner'
import { onTeardown } from '@tarn-forge/testing/on-teardown'
import { expect } from 'vitest'

/** Starts a server of `stand-ins/`, which runs until teardown. `output` collects the lines it prints. */
export async function startStandInServer(name: string, args: string[] = []) {
  const script = fileURLToPath(new URL(`../../stand-ins/${name}.mjs`, import.meta.url))
  const server = startProcess(process.execPath, [script, ...args])
  async function stop() {
    server.kill()
    await server.finished
  }
  // Registered before the wait below, so that a server that never prints a line is stopped too.
  onTeardown(stop)
  const output: string[] = []
  // An unread pipe could fill up and block the server.
  server.stderr.resume()
  createInterface(server.stdout).on('line', (line) => output.push(line))
  await expect.poll(() => output).not.toEqual([])
  return { baseUrl: output[0]!, output, stop }
}
