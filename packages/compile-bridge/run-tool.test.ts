import { existsSync, readdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expectProcessGone } from '@tarn-forge/testing/process-gone'
import { installStandIn } from '@tarn-forge/testing/stand-in'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { installToolchain } from '@tarn-forge/testing/toolchain'
import { expect, onTestFinished, test, vi } from 'vitest'
import { type CompileOptions, detectToolchain, runCompiler, runStageTool, type StageTool } from './index'

function classXml(statement: string) {
  // The four spaces before the statement put it at column 5, which is the column the error test
  // expects.
  const method = `<Method><Name>run</Name><Source><![CDATA[\nvoid run()\n{\n    ${statement}\n}\n\n]]></Source></Method>`
  return `<AxClass><Name>A</Name><SourceCode><Declaration><![CDATA[\nclass A\n{\n}\n]]></Declaration><Methods>${method}</Methods></SourceCode></AxClass>`
}

/**
 * The package has two descriptors, Core and Extra, but a class only in Extra's folder. The space
 * in "my store" ends up in the tool paths, so an argument split at spaces would make the tests
 * fail.
 */
function setUp(statement = '') {
  const folder = tempFolder({
    'my store/Fleet/Descriptor/Core.xml': '',
    'my store/Fleet/Descriptor/Extra.xml': '',
    'my store/Fleet/Extra/AxClass/A.xml': classXml(statement),
  })
  const tools = installToolchain(join(folder, 'my store'))
  const output: string[] = []
  const options = {
    moduleName: 'Fleet',
    folders: detectToolchain(tools).folders,
    onOutput: (chunk: string) => output.push(chunk),
  }
  return {
    ...tools,
    output: () => output.join(''),
    // `more` is spread last, so a test can replace even `moduleName` or `xppcPath`.
    compile: (more: Partial<CompileOptions> = {}) =>
      runCompiler({ ...options, xppcPath: tools.xppc.path, ...more }),
    runStage: (tool: StageTool, exePath = tools[tool].path) => runStageTool(tool, { ...options, exePath }),
  }
}

test('compiles a package, removes its logs, and finds nothing to do the second time', async () => {
  const { compile, xppc, root, output } = setUp()
  expect(await compile()).toMatchObject({
    exitCode: 0,
    diagnostics: [],
    xppcElapsedSeconds: expect.toSatisfy((seconds) => seconds > 0),
  })
  // An elapsed time of 0 means that the compiler had nothing to compile; an unknown time would be
  // null.
  expect(await compile({ extraArgs: ['-incremental'] })).toMatchObject({ exitCode: 0, xppcElapsedSeconds: 0 })
  expect(output()).toContain('Fleet compilation completed.')

  const { args } = xppc.calls()[0]!
  expect(args).toEqual(expect.arrayContaining([`-metadata=${root}`, `-output=${join(root, 'Fleet', 'bin')}`]))
  const xmlLog = args.find((arg) => arg.startsWith('-xmlLog='))!.slice('-xmlLog='.length)
  // The log's folder is deleted as soon as its findings have been read, so only the recorded
  // argument still tells where it was.
  expect(existsSync(dirname(xmlLog))).toBe(false)
})

test('compiles after a clean-up has removed the temporary folder', async () => {
  const { compile } = setUp()
  // This folder is never created. `mkdtemp` doesn't create missing parents, so the run succeeds
  // only because `withLogFolder` calls `mkdir` on the temporary folder first.
  const folder = join(tempFolder(), 'removed')
  // Node's `tmpdir()` reads different variables on different platforms, so all three are set.
  for (const name of ['TMPDIR', 'TEMP', 'TMP']) vi.stubEnv(name, folder)
  onTestFinished(() => void vi.unstubAllEnvs())
  expect(await compile()).toMatchObject({ exitCode: 0 })
})

// The two copies of class A differ on purpose: the one in the repo causes a compile error and the
// one in the store a best-practice warning. The findings therefore show which copy a tool has
// read.
test('with a separate store, the sources of the root are compiled into the store', async () => {
  const root = tempFolder({
    'repo/Fleet/Descriptor/Fleet.xml': '',
    'repo/Fleet/Fleet/AxClass/A.xml': classXml('STANDIN_ERROR;'),
    'store/Fleet/Fleet/AxClass/A.xml': classXml('// STANDIN_BP'),
  })
  const [sources, store] = [join(root, 'repo'), join(root, 'store')]
  const tools = installToolchain(sources, store)
  const folders = { sources, compiled: store, references: [store, sources] }
  const options = { moduleName: 'Fleet', folders }
  const compile = () => runCompiler({ ...options, xppcPath: tools.xppc.path })
  expect((await compile()).diagnostics).toMatchObject([{ file: 'dynamics://Class/A/Method/run', line: 5 }])

  writeFileSync(join(sources, 'Fleet/Fleet/AxClass/A.xml'), classXml(''))
  expect(await compile()).toMatchObject({ exitCode: 0, diagnostics: [] })
  // The order is that of `references`, with the store first, and not that of the other folder
  // fields.
  expect(tools.xppc.calls()[0]?.args.filter((arg) => /^-referencefolder/.test(arg))).toEqual([
    `-referencefolder=${store}`,
    `-referencefolder=${sources}`,
  ])
  // The empty diagnostics also show that `xppbp` didn't read the store's copy, whose marker would
  // have given a warning.
  for (const tool of ['xppbp', 'reportsc', 'labelc'] as const)
    expect(await runStageTool(tool, { ...options, exePath: tools[tool].path })).toMatchObject({
      exitCode: 0,
      diagnostics: [],
    })
  // The inner `Fleet` was there from the start; the other four are output. The default sort puts
  // capitals before small letters, so `bin` comes last.
  expect(readdirSync(join(store, 'Fleet')).sort()).toEqual([
    'Fleet',
    'Reports',
    'Resources',
    'XppMetadata',
    'bin',
  ])
  // Nothing may be written next to the sources: the folder holds just what the test created.
  expect(readdirSync(join(sources, 'Fleet'))).toEqual(['Descriptor', 'Fleet'])
})

test("reports errors from either log, and never an earlier run's", async () => {
  const { compile, xppc } = setUp('STANDIN_ERROR;')
  const error = { severity: 'error', file: 'dynamics://Class/A/Method/run', line: 5, column: 5 }
  const first = await compile()
  expect(first).toMatchObject({ diagnostics: [error], diagnosticsSource: 'xml-log' })
  expect(first.exitCode).not.toBe(0)
  xppc.setOptions({ log: 'text', exitCode: 0 })
  expect(await compile()).toMatchObject({ exitCode: 0, diagnostics: [error], diagnosticsSource: 'text-log' })
  xppc.setOptions({ log: 'none', exitCode: 3 })
  expect(await compile()).toMatchObject({ exitCode: 3, diagnostics: [] })
})

test.each([0, 3])(
  'a damaged log or a run without a result is an error with exit code %i',
  async (exitCode) => {
    const { compile, runStage, xppc } = setUp()
    // The problem becomes an error diagnostic while the tool's own exit code is kept, so a run
    // that exits with 0 can't pass for a success.
    const failure = (text: string) => ({
      exitCode,
      diagnostics: [{ severity: 'error', message: expect.stringContaining(text) }],
    })
    xppc.setOptions({ log: 'broken', exitCode })
    expect(await compile()).toMatchObject(failure('damaged log'))
    const { path } = installStandIn('scripted', join(tempFolder(), 'tool'), {
      stdout: 'Usage: tool',
      exitCode,
    })
    expect(await compile({ xppcPath: path })).toMatchObject(failure('without a log or a result'))
    // `xppbp` starts once per model, so this package can give the message more than once; only the
    // first is checked.
    expect((await runStage('xppbp', path)).diagnostics[0]?.message).toContain('without checking any element')
  },
)

// Each row ends in `markUnfinished` by another path: a time limit, a failed start, and a name that
// `runTool` refuses before it starts anything. That function writes the reason to both `stderr`
// and `onOutput`, hence the two checks.
test.each<[string, object, Partial<CompileOptions>]>([
  ['timed out after 50 ms', { hang: true }, { timeoutMs: 50 }],
  ['could not be started', {}, { xppcPath: 'missing/xppc.exe' }],
  ['compile-bridge: invalid package name: ../Fleet', {}, { moduleName: '../Fleet' }],
])('a run that does not finish gives -1 and shows why: %s', async (reason, standInOptions, options) => {
  const { compile, xppc, output } = setUp()
  xppc.setOptions(standInOptions)
  expect(await compile(options)).toMatchObject({ exitCode: -1, stderr: expect.stringContaining(reason) })
  expect(output()).toContain(reason)
})

// The expected message names a POSIX signal, which can't end a process on Windows.
test.skipIf(process.platform === 'win32')('a crash in the middle of a character is reported', async () => {
  const { compile, xppc, output } = setUp()
  xppc.setOptions({ crash: true })
  // The time is null and not 0, because 0 would claim that there was nothing to compile.
  expect(await compile()).toMatchObject({ exitCode: -1, xppcElapsedSeconds: null })
  expect(output()).toContain('terminated by signal SIGKILL')
})

test('a cancel kills the compiler and its child', async () => {
  const { compile, xppc } = setUp()
  xppc.setOptions({ hang: true })
  const controller = new AbortController()
  const running = compile({ signal: controller.signal })
  // The abort has to wait until the process and its child exist. An earlier one could stop the run
  // before there was a child to kill.
  const pids = await xppc.waitUntilHanging()
  controller.abort()
  // The whole of `stderr` is compared, so the reason must be the only text in it.
  expect(await running).toMatchObject({ exitCode: -1, stderr: 'compile-bridge: cancelled by user' })
  await expectProcessGone(...pids)
})

test('the best-practice checks cover every model of the package', async () => {
  const { runStage, xppbp } = setUp('// STANDIN_BP')
  // `toMatchObject` also compares the length of an array: two runs give a single warning, as only
  // Extra has a class.
  expect(await runStage('xppbp')).toMatchObject({
    tool: 'xppbp',
    exitCode: 0,
    diagnostics: [{ severity: 'warning', code: 'BPErrorUnknownLabel' }],
  })
  expect(xppbp.calls().map(({ args }) => args.find((arg) => arg.startsWith('-model=')))).toEqual([
    '-model=Core',
    '-model=Extra',
  ])
})

// The third column lists the expected error messages, and an empty list means no diagnostics at
// all. The process exits with 0 in each row, so a failure that `labelc` merely reports, such as
// exit code 2, must surface as a diagnostic.
test.each<[StageTool, object, string[]]>([
  ['labelc', {}, []],
  ['labelc', { error: 'XPPLC2010: bad label' }, ['XPPLC2010: bad label']],
  ['labelc', { reportedExitCode: 2 }, [expect.stringContaining('reported exit code 2')]],
  ['labelc', { reportedExitCode: 2, quiet: true }, [expect.stringContaining('reported exit code 2')]],
  ['reportsc', { log: 'none' }, []],
  ['reportsc', { error: 'bad design', exitCode: 0 }, ['bad design']],
])('%s with %j', async (tool, options, errors) => {
  const tools = setUp()
  tools[tool].setOptions(options)
  expect(await tools.runStage(tool)).toMatchObject({
    exitCode: 0,
    diagnostics: errors.map((message) => ({ severity: 'error', message })),
  })
})
