import type { DiscoveredTestClass } from '@tarn-forge/metadata-index/rows'
import { expect, test } from 'vitest'
import { testHost } from '../testing/test-host'
import type { TestDiscoveryResult } from './channels'
import { startXppTestsService } from './start'

test('a list that is cut off still has the tests of the active model', async () => {
  const testClass = (model: string, name: string): DiscoveredTestClass => {
    const methods = [{ name: 'testIt', line: 1, viaAttribute: false }]
    return { model, name, filePath: `${name}.xml`, baseClass: 'SysTestCase', methods }
  }
  const all = [testClass('A', 'First'), testClass('Fleet', 'Second'), testClass('Fleet', 'Third')]
  const host = testHost({})
  startXppTestsService(host, {
    findToolchain: () => ({}) as never,
    missingChanges: { describe: async () => null },
    getAotRoot: () => '',
    getActiveModelAnchor: async () => ({ activeModel: 'Fleet', source: 'setting' }),
    aotIndexRequest: (async (_method: string, { model }: { model?: string }) => ({
      classes: all.filter((entry) => !model || entry.model === model).slice(0, 2),
      partial: false,
      truncated: !model,
    })) as never,
  })
  const { tree, truncated } = (await host.request('test:discover')) as TestDiscoveryResult
  expect(truncated).toBe(true)
  expect(tree.models.map(({ classes }) => classes.map(({ name }) => name))).toEqual([
    ['First'],
    ['Second', 'Third'],
  ])
})
