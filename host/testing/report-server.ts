import { createInterface } from 'node:readline'
import { fileURLToPath } from 'node:url'
import { startProcess } from '@tarn-forge/process-runner'
import { expect } from 'vitest'
import { onTeardown } from './on-teardown'

const SCRIPT = fileURLToPath(new URL('../../stand-ins/report-server.mjs', import.meta.url))

/** Starts the Reporting Services stand-in, which runs until teardown. `output` collects the lines it prints. */
export async function startReportServer(port = '0') {
  const server = startProcess(process.execPath, [SCRIPT, port])
  async function stop() {
    server.kill()
    await server.finished
  }
  onTeardown(stop)
  const output: string[] = []
  server.stderr.resume()
  createInterface(server.stdout).on('line', (line) => output.push(line))
  await expect.poll(() => output).not.toEqual([])
  return { baseUrl: output[0]!, output, stop }
}
