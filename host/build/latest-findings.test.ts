import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { removePathSync } from '@tarn-forge/common/remove-path'
import type { CompileOptions, ToolchainInfo, ToolDiagnostic } from '@tarn-forge/compile-bridge/types'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import { buildPackage, plannedStages, type StageRunners } from './build-package'
import type { BuildOptions } from './channels'
import { createFindings } from './findings'
import { createLatestFindings } from './latest-findings'

test('a build replaces only what it has compiled to its end', async () => {
  const root = tempFolder({
    'A/A/AxClass/New.xml': '',
    'A/A/AxClass/Old.xml': '',
    'B/B/AxClass/Other.xml': '',
  })
  const fileOf = (module: string, name: string) =>
    pathToFileURL(join(root, module, module, 'AxClass', `${name}.xml`)).href
  const latest = createLatestFindings()
  const shown = () => latest.in(root).diagnostics.map(({ message }) => message)

  async function build(
    module: string,
    found: [name: string, severity: ToolDiagnostic['severity'], message: string][],
    {
      cancelled = false,
      project = false,
      ...options
    }: BuildOptions & { cancelled?: boolean; project?: boolean } = {},
  ) {
    const diagnostics = found.map(([name, severity, message]) => ({
      severity,
      message,
      file: fileOf(module, name),
    }))
    const result = { cancelled, stdout: '', stderr: '', diagnostics, diagnosticsSource: 'stdout' as const }
    const exitCode = cancelled ? -1 : Number(found.some(([, severity]) => severity === 'error'))
    const run = async (_options: unknown) => ({ ...result, exitCode, xppcElapsedSeconds: 1, durationMs: 1 })
    const runners = {
      runCompiler: run as (options: CompileOptions) => ReturnType<typeof run>,
      followSources: () => ({ locate: async (findings) => findings, release() {} }),
      latestFindings: latest,
      records: {
        findOutdated: async () => null,
        hasBuilt: async () => true,
        begin: async () => ({
          allowsIncremental: true,
          deleted: [],
          // "New" has changed since the last build, and is the project's only element.
          leavesOut: (path: string) => path !== 'A/AxClass/New.xml',
          end: async () => {},
        }),
      },
    } satisfies Partial<StageRunners>
    await buildPackage({
      entry: { module, status: 'active', stages: plannedStages(options) },
      isPrebuilt: false,
      builtBefore: [],
      options,
      extended: false,
      elementArgs: project ? ['-classes=New'] : [],
      toolchain: { xppcPath: 'xppc', folders: { sources: root } } as ToolchainInfo & { xppcPath: string },
      startedAt: Date.now(),
      deadline: Date.now() + 60_000,
      signal: new AbortController().signal,
      runners: runners as unknown as StageRunners,
      output: { line() {}, loggedLine() {}, tool() {}, flush() {}, startHeartbeat: () => () => {} },
      findings: createFindings(),
      onStageStarted() {},
    })
    return shown()
  }

  await build('B', [['Other', 'error', 'b']])
  const all = await build('A', [
    ['New', 'error', 'new 1'],
    ['New', 'warning', 'new 2'],
    ['Old', 'error', 'old 1'],
    ['Old', 'warning', 'old 2'],
  ])
  expect(all).toEqual(['b', 'new 1', 'new 2', 'old 1', 'old 2'])
  expect(await build('A', [['New', 'error', 'half']], { cancelled: true })).toEqual(all)
  expect(await build('A', [['New', 'error', 'new 3']], { project: true })).toEqual([
    'b',
    'old 1',
    'old 2',
    'new 3',
  ])
  expect(await build('A', [['New', 'warning', 'new 4']], { incremental: true })).toEqual([
    'b',
    'old 2',
    'new 4',
  ])
  expect(await build('B', [])).toEqual(['old 2', 'new 4'])

  removePathSync(join(root, 'A/A/AxClass/New.xml'))
  expect(shown()).toEqual(['old 2'])
  expect(await build('A', [])).toEqual([])
  expect(latest.in(join(root, 'other')).diagnostics).toEqual([])
})
