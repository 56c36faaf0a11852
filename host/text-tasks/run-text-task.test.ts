import { expect, test } from 'vitest'
import type { WorkerThread } from '../workers/worker-client'
import { createTextTaskRunner } from './run-text-task'
import { runInThisThread } from './text-tasks'

/** Runs the tasks in this thread, with copies of their arguments and results as between real threads. */
function fakeThread(ran: string[]): WorkerThread {
  const listeners = new Map<string, (message: unknown) => void>()
  const thread: Partial<Record<keyof WorkerThread, unknown>> = {
    on: (event: string, listener: (message: unknown) => void) => listeners.set(event, listener),
    async postMessage(message: { id: number; task: 'renameElement'; args: [string, string, string] }) {
      const { id, task, args } = structuredClone(message)
      ran.push(task)
      const reply = await runInThisThread(task, ...args).then(
        (result) => ({ id, result: structuredClone(result) }),
        ({ message }: Error) => ({ id, error: message }),
      )
      listeners.get('message')?.(reply)
    },
  }
  return thread as WorkerThread
}

test('a long text is handled in the worker, with the same result as a short one', async () => {
  const ran: string[] = []
  const run = createTextTaskRunner(() => fakeThread(ran))
  const xml = (name: string, label: string) =>
    `<AxTable><Name>${name}</Name><Label>${label}</Label></AxTable>`
  expect(await run('renameElement', xml('Foo', ''), 'Foo', 'Bar')).toBe(xml('Bar', ''))
  expect(ran).toEqual([])

  const label = 'a'.repeat(1_000_000)
  expect(await run('renameElement', xml('Foo', label), 'Foo', 'Bar')).toBe(xml('Bar', label))
  await expect(run('renameElement', `<a>${label}`, 'Foo', 'Bar')).rejects.toThrow('unclosed element <a>')
  const project = `<Project><ItemGroup><XppElement Include="Foo" AxType="AxClass"/></ItemGroup>${label}</Project>`
  expect((await run('parseMergeableProject', project))?.elements).toHaveLength(1)
  expect(ran).toEqual(['renameElement', 'renameElement', 'parseMergeableProject'])
})
