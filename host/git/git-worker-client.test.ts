/*
 * Tests the client against a small script that stands in for the git worker and runs as a real
 * process, so that crashes and shutdown are real too. The script answers with its process id,
 * kills itself or finishes late, depending on the method.
 */
import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { setUnexpectedReporter } from '@tarn-forge/common/report-unexpected'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, onTestFinished, test } from 'vitest'
import { tempRepo } from '../testing/git-repo'
import { createGitWorkerClient } from './git-worker-client'

/**
 * A kill leaves an owner file and an index lock behind, as leftovers for the client to remove.
 * `checkout` sends no answer; its only trace is a file written after 300 ms.
 */
const PROGRAM = `
import { mkdirSync, writeFileSync } from 'node:fs'
process.on('message', ({ id, method, top }) => {
  if (method === 'init') mkdirSync(top + '/.git')
  if (method === 'stageAll' || method === 'init') {
    writeFileSync(top + '/.git/tarnforge-owner', String(process.pid))
    writeFileSync(top + '/.git/index.lock', '')
    process.kill(process.pid, 'SIGKILL')
  } else if (method === 'checkout') setTimeout(() => writeFileSync(top + '/finished', ''), 300)
  else process.send({ id, result: process.pid })
})`

function startClient() {
  const reported: unknown[] = []
  setUnexpectedReporter((error) => reported.push(error))
  onTestFinished(() => setUnexpectedReporter(console.error))
  const client = createGitWorkerClient(join(tempFolder({ 'worker.mjs': PROGRAM }), 'worker.mjs'))
  onTestFinished(client.stop)
  return { ...client, reported }
}

test('a crash fails one request, leaves no lock, and the next request starts a new process', async () => {
  const { root: top } = tempRepo({ a: 'a' })
  const { request, reported } = startClient()
  // The answer is the process id, so a different one at the end proves that a new process has
  // started.
  const first = await request('branches', { top })
  await expect(request('stageAll', { top })).rejects.toThrow('the git process ended unexpectedly')
  expect(readdirSync(join(top, '.git')).filter((name) => /lock|tarnforge/.test(name))).toEqual([])
  expect(reported).toHaveLength(1)
  expect(await request('branches', { top })).not.toBe(first)

  const empty = tempFolder()
  const init = request('init', { top: empty, seedGitignore: true, initialCommit: true, author: {} })
  await expect(init).rejects.toThrow('ended unexpectedly')
  // `init` made `.git` before it died. The folder had none before the request, so the client
  // removes it whole.
  expect(readdirSync(empty)).toEqual([])
})

test('a process that is stopped, or whose host has gone, finishes its change', async () => {
  const top = tempFolder()
  const { request, stop } = startClient()
  void request('checkout', { top, name: 'side', create: false })
  // Has to outlast the 300 ms timer, or the file would not exist yet.
  await stop()
  expect(existsSync(join(top, 'finished'))).toBe(true)
})
