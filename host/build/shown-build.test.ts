/*
 * Checks what the pages and the status bar show when the developer opens another metadata folder
 * after or during a build. The tests switch the open context and read the result at once, since
 * the display must not wait for anything asynchronous.
 */
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import { testHost } from '../testing/test-host'
import type { BuildDiagnostic, BuildState } from './channels'
import { createShownBuild } from './shown-build'

/** `open` switches to an environment of this name with this metadata folder. */
function showBuildsOf(state: BuildState) {
  const host = testHost()
  const getAotRoot = () => host.openContext.current().metadata.root
  const open = (root: string, name = 'A') =>
    host.openContext.replace({
      environment: { kind: 'local-onebox', name, metadataRoot: root },
      metadata: { root, configId: null, source: 'profile', unavailableReason: null },
    })
  return { host, open, shown: createShownBuild({ ...host, getAotRoot, getState: () => state }) }
}

test('the findings follow the open metadata folder before any service has switched', async () => {
  const state = { building: false, diagnostics: [] as BuildDiagnostic[] } as BuildState
  const { host, open, shown } = showBuildsOf(state)
  const root = tempFolder()
  open(root)
  const error: BuildDiagnostic = { severity: 'error', message: 'wrong', source: 'xppc', module: 'A' }
  await shown.latestFindings.replace({
    root,
    module: 'A',
    source: 'xppc',
    diagnostics: [error],
    texts: new Map(),
  })
  // This notes the folder of the build. Until then, a switch of folders pushes nothing, so the
  // first `open` doesn't count below.
  shown.showState(state)
  open(tempFolder())
  open(root)
  const pushed = host.pushes.map(([, pushed]) => (pushed as BuildState).diagnostics.length)
  // One finding after `showState`, none in the empty folder, and one again back in the first.
  expect(pushed).toEqual([1, 0, 1])
})

test('the status bar names the environment of a running build while another one is open', () => {
  const state = { building: true, module: 'Isv', diagnostics: [] as BuildDiagnostic[] } as BuildState
  const { host, open, shown } = showBuildsOf(state)
  const building = () => host.status.snapshot().compile.building
  open('/a')
  shown.showState(state)
  expect(building()).toBe('Isv')
  open('/b', 'B')
  // "A" is the environment that was open when the build reported its state, not the one open now.
  expect(building()).toBe('Isv (A)')
  open('/a')
  expect(building()).toBe('Isv')
})
