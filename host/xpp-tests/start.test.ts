import { join } from 'node:path'
import { detectToolchain } from '@tarn-forge/compile-bridge'
import type { DiscoveredTestClass } from '@tarn-forge/metadata-index/rows'
import { installStandIn } from '@tarn-forge/testing/stand-in'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import { testHost } from '../testing/test-host'
import type { TestDiscoveryResult, TestRunState } from './channels'
import { startXppTestsService } from './start'

test('a list that is cut off still has the tests of the active model', async () => {
  const testClass = (model: string, name: string): DiscoveredTestClass => {
    const methods = [{ name: 'testIt', line: 1, viaAttribute: false }]
    return { model, name, filePath: `${name}.xml`, baseClass: 'SysTestCase', methods }
  }
  const all = [testClass('A', 'First'), testClass('Fleet', 'Second'), testClass('Fleet', 'Third')]
  const host = testHost({})
  startXppTestsService(host, {
    // Discovery doesn't call findToolchain, so an empty object will do.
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
  // The flag still describes the first request: tests of models other than the active one may be
  // missing.
  expect(truncated).toBe(true)
  expect(tree.models.map(({ classes }) => classes.map(({ name }) => name))).toEqual([
    ['First'],
    ['Second', 'Third'],
  ])
})

// On Windows a script can't take the place of an .exe file.
test.skipIf(process.platform === 'win32')(
  'results are shown only for the tests of the metadata root in which they ran',
  async () => {
    const root = tempFolder({ 'P/M/AxClass/A.xml': 'void testA() {}' })
    installStandIn('sys-test-console', join(root, 'bin/SysTestConsole.17.0.exe'), { delayMs: 0 })
    const host = testHost()
    const open = (folder: string) => {
      const metadata = { root: folder, configId: null, source: 'profile', unavailableReason: null } as const
      host.openContext.replace({ metadata })
    }
    startXppTestsService(host, {
      // The root is read at every call, so that the service sees each folder that the test opens.
      findToolchain: () => detectToolchain({ root: host.openContext.current().metadata.root }),
      missingChanges: { describe: async () => null },
      getAotRoot: () => host.openContext.current().metadata.root,
      getActiveModelAnchor: async () => ({ activeModel: null, source: null }),
      aotIndexRequest: async () => [] as never,
    })
    const shown = async () => ((await host.request('testrun:state')) as TestRunState).nodeStates
    open(root)
    // Deliberately not awaited: the other folder must be opened before the run's end is awaited.
    const run = host.request('testrun:start', { classes: ['A'] })
    open(tempFolder())
    await run
    // The results belong to the first root, so none are shown while the other one is open.
    expect(await shown()).toEqual({})
    open(root)
    // The results were only hidden, not discarded, and reappear when their root is open again.
    expect(await shown()).toEqual({ A: 'pass', 'A/testA': 'pass' })
  },
)
