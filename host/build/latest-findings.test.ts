/*
 * Checks the findings that outlive single builds, once through `buildPackage` with a faked
 * compiler and once by calling `replace`, `refresh` and `rename` directly. Both tests work on real
 * files in a temporary folder, because findings are hidden or moved by what is on disk. The steps
 * of each test share one `latest`, so each expectation depends on the builds, writes and renames
 * before it, and their order matters.
 */
import { renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { removePathSync } from '@tarn-forge/common/remove-path'
import type { CompileOptions, ToolchainInfo, ToolDiagnostic } from '@tarn-forge/compile-bridge/types'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import { runInThisThread } from '../text-tasks/text-tasks'
import { buildPackage, plannedStages, type StageRunners } from './build-package'
import type { BuildOptions } from './channels'
import { createFindings } from './findings'
import { createLatestFindings } from './latest-findings'

test('a build replaces only what it has compiled to its end', async () => {
  // The files must exist, since `in` leaves out findings whose file is gone.
  const root = tempFolder({
    'A/A/AxClass/New.xml': '',
    'A/A/AxClass/Old.xml': '',
    'B/B/AxClass/Other.xml': '',
  })
  const fileOf = (module: string, name: string) =>
    pathToFileURL(join(root, module, module, 'AxClass', `${name}.xml`)).href
  const latest = createLatestFindings(runInThisThread)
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
    // A cancelled run gives -1, one with an error 1, and one with only warnings or nothing 0.
    const exitCode = cancelled ? -1 : Number(found.some(([, severity]) => severity === 'error'))
    const run = async (_options: unknown) => ({ ...result, exitCode, xppcElapsedSeconds: 1, durationMs: 1 })
    const runners = {
      runCompiler: run as (options: CompileOptions) => ReturnType<typeof run>,
      followSources: () => ({ texts: new Map(), locate: async (findings) => findings, release() {} }),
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

  // Findings that stay come before newly reported ones, so "b" leads the lists until B is built
  // again.
  await build('B', [['Other', 'error', 'b']])
  const all = await build('A', [
    ['New', 'error', 'new 1'],
    ['New', 'warning', 'new 2'],
    ['Old', 'error', 'old 1'],
    ['Old', 'warning', 'old 2'],
  ])
  expect(all).toEqual(['b', 'new 1', 'new 2', 'old 1', 'old 2'])
  expect(await build('A', [['New', 'error', 'half']], { cancelled: true })).toEqual(all)
  // The project build compiles only "New", so both findings of "Old" stay, and "new 3" goes to the
  // end.
  expect(await build('A', [['New', 'error', 'new 3']], { project: true })).toEqual([
    'b',
    'old 1',
    'old 2',
    'new 3',
  ])
  // The incremental build drops the earlier error of the file that it left out, "old 1", but keeps
  // its warning, "old 2".
  expect(await build('A', [['New', 'warning', 'new 4']], { incremental: true })).toEqual([
    'b',
    'old 2',
    'new 4',
  ])
  expect(await build('B', [])).toEqual(['old 2', 'new 4'])

  removePathSync(join(root, 'A/A/AxClass/New.xml'))
  // Nothing is built here: the refresh finds the file gone, which hides "new 4".
  await latest.refresh(root)
  expect(shown()).toEqual(['old 2'])
  expect(await build('A', [])).toEqual([])
  expect(latest.in(join(root, 'other')).diagnostics).toEqual([])
})

test('findings follow their files', async () => {
  const root = tempFolder({ 'A/One.xml': 'a\nb\nc\nd\n', 'other/A/One.xml': 'x' })
  const path = join(root, 'A/One.xml')
  const file = pathToFileURL(path).href
  const latest = createLatestFindings(runInThisThread)
  const lines = () => latest.in(root).diagnostics.map(({ source, line }) => `${source} ${line}`)
  // Without `stays`, a report replaces only the earlier findings of the same `source` in this
  // package.
  const report = (source: string, line: number, text: string) =>
    latest.replace({
      root,
      module: 'A',
      source,
      diagnostics: [{ severity: 'error', message: 'wrong', file, line, source, module: 'A' }],
      texts: new Map([[file, text]]),
    })

  await report('xppc', 3, 'a\nb\nc\nd\n')
  writeFileSync(path, 'new\na\nb\nc\nd\n')
  // The line added at the top moves "c" from 3 to 4. The second refresh returns nothing, as the
  // file's time and size are the same.
  expect(await latest.refresh(root)).toEqual([file])
  expect(lines()).toEqual(['xppc 4'])
  expect(await latest.refresh(root)).toEqual([])
  // Saved while the second tool was running.
  writeFileSync(path, 'a\nc\nnew\nd\n')
  await report('xppbp', 5, 'new\na\nb\nc\nd\n')
  expect(lines()).toEqual(['xppc 2', 'xppbp 4'])

  // Only the named files are read. In a linked package, a file also has another path.
  const linked = join(root, 'repository', 'A')
  // Only the last name of a changed path is compared, with every segment of the file's URI.
  // "Two.xml" matches none, so the first write stays unnoticed until the second round; the folder
  // "A" matches in the third, which needs a new text to count as a change.
  for (const [text, changed, updated] of [
    ['a', join(root, 'A/Two.xml'), []],
    ['a', join(linked, 'One.xml'), [file]],
    ['b', linked, [file]],
  ] as const) {
    writeFileSync(path, text)
    expect(await latest.refresh(root, [changed])).toEqual(updated)
  }

  // A branch switch and back.
  writeFileSync(path, '')
  await latest.refresh(root)
  writeFileSync(path, 'a\nb\nc\nd\n')
  // Lines are compared with the text of the last report, not with the emptied file, so both
  // findings return to "c" and "d".
  await latest.refresh(root)
  expect(lines()).toEqual(['xppc 3', 'xppbp 4'])

  renameSync(path, join(root, 'A/Two.xml'))
  const renamed = pathToFileURL(join(root, 'A/Two.xml')).href
  // The rename has to come before the refresh, which would otherwise look for the old path and
  // hide both findings.
  expect(await latest.rename(path, join(root, 'A/Two.xml'))).toEqual([file, renamed])
  await latest.refresh(root)
  expect(latest.in(root).diagnostics.map((diagnostic) => diagnostic.file)).toEqual([renamed, renamed])

  // A build in another folder.
  await latest.replace({
    root: join(root, 'other'),
    module: 'A',
    source: 'xppc',
    diagnostics: [],
    texts: new Map(),
  })
  // The other folder lies below `root` and has the same module and source, but its empty report
  // clears nothing here, as findings are kept per root.
  expect(lines()).toHaveLength(2)
})
