/*
 * Replaces parts of the open context and checks which requests still get through. A request that
 * carries the number of an earlier context is compared with the newest one by the parts it uses,
 * so a change to other parts doesn't stop it. The last test covers work that is already running
 * when the context is replaced.
 */
import { setTimeout as delay } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { testHost } from '../testing/test-host'
import { udeProfile } from '../testing/ude-profile'
import { askInContext } from './ask-in-context'

const metadata = (root: string) => ({
  root,
  configId: null,
  source: 'profile' as const,
  unavailableReason: null,
})
const customerA = { environment: { ...udeProfile, name: 'A' }, metadata: metadata('/a') }
const customerB = { environment: { ...udeProfile, name: 'B' }, metadata: metadata('/b') }
const folder = (root: string) => ({ workspace: { root, name: root.slice(1) } })

test('what was chosen in another context is refused, unless the request does not use what has changed', async () => {
  const { router, requestFrom, request, openContext } = testHost()
  // The expected outcomes show how the three differ: the first depends on environment and
  // metadata, the second on the open folder, the third on both.
  for (const channel of ['models:delete', 'fsops:remove', 'projects:deleteElement'] as const)
    router.handle(channel, () => ({ ok: true }) as never)
  openContext.replace({ ...customerA, ...folder('/repo-a') })
  const shown = openContext.current().number
  const outcomes = () =>
    Promise.all(
      ['models:delete', 'fsops:remove', 'projects:deleteElement'].map((channel) =>
        requestFrom(shown, channel).then(
          () => 'done',
          (error: Error) => error.message,
        ),
      ),
    )

  openContext.replace(folder('/repo-b'))
  const otherFolder = 'nothing was changed: the open folder is now /repo-b'
  expect(await outcomes()).toEqual(['done', otherFolder, otherFolder])
  openContext.replace({ ...customerB, ...folder('/repo-a') })
  const otherEnvironment = 'nothing was changed: the environment is now B'
  expect(await outcomes()).toEqual([otherEnvironment, 'done', otherEnvironment])
  expect(await request('models:delete')).toEqual({ ok: true })
  // The workspace stays /repo-a, because `replace` keeps the parts it isn't given. The number has
  // grown, but contexts are compared by value, so what was shown first is valid again.
  openContext.replace(customerA)
  expect(await outcomes()).toEqual(['done', 'done', 'done'])
})

test('a corrected address of the environment is refused only by what talks to its server', async () => {
  const { router, requestFrom, openContext } = testHost()
  for (const channel of ['testrun:start', 'deploy:run'] as const)
    router.handle(channel, () => ({ ok: true }) as never)
  openContext.replace(customerA)
  const shown = openContext.current().number
  // Name and kind stay the same, so only a use of 'server' notices this: it compares the whole
  // profile except its metadataRoot.
  openContext.replace({ environment: { ...customerA.environment, dataverseUrl: 'https://other.example' } })
  expect(await requestFrom(shown, 'testrun:start')).toEqual({ ok: true })
  await expect(requestFrom(shown, 'deploy:run')).rejects.toThrow('the environment A has other settings now')
})

test('a request keeps the context in which it began, but a question that has waited too long changes nothing', async () => {
  // Answers 0, the Delete button, after 20 ms, so the refusal below comes although the user
  // agreed.
  const host = testHost({}, { showMessage: async () => delay(20, 0) })
  const { router, request, openContext } = host
  const shell = askInContext(host.shell, openContext)
  const roots: string[] = []
  const note = () => roots.push(openContext.current().metadata.root)
  openContext.replace(customerA)
  openContext.onReplaced(note)
  router.handle('models:delete', async (from) => {
    await delay(10)
    note()
    openContext.follow(note)
    await shell.showMessage({ type: 'warning', title: '', message: '', buttons: ['Delete', 'Cancel'] }, from)
    return { ok: true } as never
  })
  const deleting = request('models:delete')
  openContext.replace(customerB)
  await expect(deleting).rejects.toThrow('nothing was changed: the environment is now B')
  // The listener notes /b while the handler still waits its 10 ms. The handler then reads /a,
  // which it keeps, and `follow` steps out of that to /b.
  expect(roots).toEqual(['/b', '/a', '/b'])
})
