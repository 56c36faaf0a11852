/*
 * Checks that the length of the arguments decides where a text task runs. The real request handler
 * serves a simulated thread and records each task name, so an empty record means that the worker
 * wasn't used.
 */
import { expect, test } from 'vitest'
import { threadHere } from '../testing/thread-here'
import type { WorkerReply } from '../workers/worker-messages'
import { createTextTaskRunner } from './run-text-task'
import { serveTextTasks } from './serve-text-tasks'

/** Records which tasks the worker runs. */
const serveAndRecord = (ran: string[]) => (post: (message: WorkerReply) => void) => {
  const serve = serveTextTasks(post)
  return (request: Parameters<typeof serve>[0]) => {
    ran.push(request.task)
    return serve(request)
  }
}

test('a long text is handled in the worker, with the same result as a short one', async () => {
  const ran: string[] = []
  const run = createTextTaskRunner(() => threadHere(serveAndRecord(ran)))
  const xml = (name: string, label: string) =>
    `<AxTable><Name>${name}</Name><Label>${label}</Label></AxTable>`
  expect(await run('renameElement', xml('Foo', ''), 'Foo', 'Bar')).toBe(xml('Bar', ''))
  expect(ran).toEqual([])

  // A million characters is far above the limit of 50,000, so the calls below go to the worker.
  const label = 'a'.repeat(1_000_000)
  expect(await run('renameElement', xml('Foo', label), 'Foo', 'Bar')).toBe(xml('Bar', label))
  await expect(run('renameElement', `<a>${label}`, 'Foo', 'Bar')).rejects.toThrow('unclosed element <a>')
  const project = `<Project><ItemGroup><XppElement Include="Foo" AxType="AxClass"/></ItemGroup>${label}</Project>`
  expect((await run('parseMergeableProject', project))?.elements).toHaveLength(1)
  // The second `renameElement` is the call that failed: a name is recorded before its task runs.
  expect(ran).toEqual(['renameElement', 'renameElement', 'parseMergeableProject'])
})
