import { expect, test } from 'vitest'
import { createRootSwitch, type MetadataRoot, SUPERSEDED } from './root-switch'

const rootA = { root: '/a', configId: null }
const rootB = { root: '/b', configId: 'b' }

test('the newest of two quick switches wins in every service', async () => {
  const index: string[] = []
  const scaffold: string[] = []
  let failA: (error: Error) => void = () => {}
  const pointIndex = ({ root }: MetadataRoot) => {
    index.push(root)
    if (root === '/a') return new Promise((_, reject) => (failA = reject))
    failA(new Error(SUPERSEDED))
  }
  const switchRoot = createRootSwitch([pointIndex, ({ root }) => scaffold.push(root)])

  const first = switchRoot(rootA)
  const second = switchRoot(rootB)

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
  const switchRoot = createRootSwitch([() => {}, slow, ({ root }) => log.push(`last ${root}`)])

  const first = switchRoot(rootA)
  await new Promise(setImmediate)
  const second = switchRoot(rootB)
  await new Promise(setImmediate)
  finishA()

  await expect(first).rejects.toThrow(SUPERSEDED)
  await second
  expect(log).toEqual(['start /a', 'end /a', 'start /b', 'last /b'])
})
