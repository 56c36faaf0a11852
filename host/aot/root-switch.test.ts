/*
 * Checks which steps of a root switch run when a newer switch overtakes it or a step fails.
 * `switchWith` makes a separate switch for each test, and the steps write the roots they were
 * given to arrays, which show both the order and what was skipped.
 */
import { expect, test } from 'vitest'
import { createRootSwitch, type MetadataRoot, SUPERSEDED } from './root-switch'

function switchWith(steps: ((target: MetadataRoot) => unknown)[]) {
  const { addStep, hotSwapRoot } = createRootSwitch()
  for (const step of steps) addStep(step)
  return (root: string) => hotSwapRoot(root, null)
}

test('the newest of two quick switches wins in every service', async () => {
  const index: string[] = []
  const scaffold: string[] = []
  let failA: (error: Error) => void = () => {}
  const pointIndex = ({ root }: MetadataRoot) => {
    index.push(root)
    if (root === '/a') return new Promise((_, reject) => (failA = reject))
    // The step for `/b` ends the pending step for `/a`. Without this, the first switch would wait
    // for its own step forever, and so would the second before its next step.
    failA(new Error(SUPERSEDED))
  }
  const switchRoot = switchWith([pointIndex, ({ root }) => scaffold.push(root)])

  const first = switchRoot('/a')
  const second = switchRoot('/b')

  await expect(first).rejects.toThrow(SUPERSEDED)
  await second
  expect({ index, scaffold }).toEqual({ index: ['/a', '/b'], scaffold: ['/b'] })
})

test('a newer switch waits for the step that an older one is in', async () => {
  const log: string[] = []
  let finishA = () => {}
  const slow = ({ root }: MetadataRoot) => {
    log.push(`start ${root}`)
    if (root === '/a')
      return new Promise<void>((resolve) => (finishA = resolve)).then(() => log.push('end /a'))
  }
  const switchRoot = switchWith([() => {}, slow, ({ root }) => log.push(`last ${root}`)])

  const first = switchRoot('/a')
  // This gives the first switch time to get into its slow step. Only then does `finishA` hold the
  // resolver that the test calls below.
  await new Promise(setImmediate)
  const second = switchRoot('/b')
  // The second switch has passed its first step by now and waits for `/a`, so the log must show
  // `end /a` before `start /b`.
  await new Promise(setImmediate)
  finishA()

  await expect(first).rejects.toThrow(SUPERSEDED)
  await second
  expect(log).toEqual(['start /a', 'end /a', 'start /b', 'last /b'])
})

test('the other services follow when indexing the new root fails', async () => {
  const languageServer: string[] = []
  const switchRoot = switchWith([
    () => Promise.reject(new Error('disk full')),
    ({ root }) => languageServer.push(root),
  ])
  // The caller still gets the error of the first step, although the second step has run.
  await expect(switchRoot('/b')).rejects.toThrow('disk full')
  expect(languageServer).toEqual(['/b'])
})
