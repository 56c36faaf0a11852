import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import { testHost } from '../testing/test-host'
import type { BuildDiagnostic, BuildState } from './channels'
import { createShownBuild } from './shown-build'

test('the findings follow the open metadata folder before any service has switched', async () => {
  const host = testHost()
  const state = { building: false, diagnostics: [] as BuildDiagnostic[] } as BuildState
  const getAotRoot = () => host.openContext.current().metadata.root
  const open = (root: string) =>
    host.openContext.replace({
      metadata: { root, configId: null, source: 'profile', unavailableReason: null },
    })
  const root = tempFolder()
  open(root)
  const shown = createShownBuild({ ...host, getAotRoot, getState: () => state })
  const error: BuildDiagnostic = { severity: 'error', message: 'wrong', source: 'xppc', module: 'A' }
  await shown.latestFindings.replace({
    root,
    module: 'A',
    source: 'xppc',
    diagnostics: [error],
    texts: new Map(),
  })
  shown.showState(state)
  open(tempFolder())
  open(root)
  const pushed = host.pushes.map(([, pushed]) => (pushed as BuildState).diagnostics.length)
  expect(pushed).toEqual([1, 0, 1])
})
