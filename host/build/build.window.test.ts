/*
 * Builds a small tree of packages through a page of the started application, then checks the
 * returned state, the tools' recorded calls, the log and the files on disk. Top references Middle
 * and Middle references Base, which fixes the build order. The tests share one page, one package
 * tree and one pair of tool substitutes. So a test that makes a tool hang or slows it down must
 * reset the tool's options, and a deleted or changed source stays so for the tests after it.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { removePathSync } from '@tarn-forge/common/remove-path'
import { expectProcessGone } from '@tarn-forge/testing/process-gone'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { installToolchain } from '@tarn-forge/testing/toolchain'
import { serializeModelDescriptor } from '@tarn-forge/xml-metadata/model-descriptor'
import { expect, test, vi } from 'vitest'
import { startApplication } from '../testing/application'
import type { BuildRequest } from './channels'

/**
 * Each package holds one model of the same name with two classes, so a source can be deleted and
 * the package still has another to compile.
 */
function packageFiles(name: string, moduleReferences: string[]) {
  const descriptor = { name, module: name, publisher: 'Contoso', layer: '14', id: '9000', moduleReferences }
  const classFile = (className: string) => ({
    [`${name}/${name}/AxClass/${className}.xml`]: `<AxClass><Name>${className}</Name></AxClass>`,
  })
  return {
    [`${name}/Descriptor/${name}.xml`]: serializeModelDescriptor(descriptor),
    ...classFile(`${name}One`),
    ...classFile(`${name}Two`),
  }
}

const { root, env, xppc, powershell } = installToolchain(
  tempFolder({
    ...packageFiles('Top', ['Middle']),
    ...packageFiles('Middle', ['Base']),
    ...packageFiles('Base', []),
  }),
)
const { page, pages } = await startApplication({ env })
await page.waitForFunction(async () => (await window.tarnForge.aot.summary()).tier4Complete)

const build = (request: BuildRequest) =>
  page.evaluate((request) => window.tarnForge.build.start(request), request)

// The last column has the stages of Base, Middle and Top, in build order. Only the last package
// gets a sync stage, so Top has two. If Middle's compile hangs, Top never starts and keeps
// "pending,pending"; if the sync hangs, Top's compile has already ended, which gives
// "succeeded,cancelled".
test.each([
  ['compile', xppc, ['succeeded', 'cancelled', 'pending,pending']],
  ['sync', powershell, ['succeeded', 'succeeded', 'succeeded,cancelled']],
])('Cancel Build during a %s leaves no process', async (_stage, tool, stages) => {
  tool.setOptions(tool === xppc ? { packages: { Middle: { hang: true } } } : { hang: true })
  // The packages are requested in the reverse of their dependency order, so finding Base first
  // shows that the references decided.
  const running = build({ modules: ['Top', 'Middle', 'Base'], options: { syncDatabase: true } })
  const pids = await tool.waitUntilHanging()
  const module = tool === xppc ? 'Middle' : 'Top'
  // This text comes from the build's periodic output line, so the cancellation happens while the
  // page shows the expected package as running.
  await page.waitForFunction((text) => document.body.textContent.includes(text), {}, `building ${module}...`)
  await page.evaluate(() => window.tarnForge.menuRelay('menu:run-cancel-build'))
  const packages = (await running).run?.packages ?? []
  tool.setOptions({})

  await expectProcessGone(...pids)
  expect(packages.map(({ module }) => module)).toEqual(['Base', 'Middle', 'Top'])
  expect(packages.map(({ status }) => status)).toEqual([
    'succeeded',
    tool === xppc ? 'cancelled' : 'succeeded',
    'cancelled',
  ])
  // A package that is cancelled before its turn changes only its own status, not that of its
  // stages.
  expect(packages.map((entry) => entry.stages.map(({ status }) => status).join())).toEqual(stages)
})

test('an incremental build becomes a full one after a source was deleted', async () => {
  async function compilesIncrementally() {
    await build({ modules: ['Top'], options: { incremental: true } })
    return xppc.calls().at(-1)?.args.includes('-incremental')
  }
  // A full compile comes first, as the deletion is judged against the last one.
  await build({ modules: ['Top'] })
  expect(await compilesIncrementally()).toBe(true)
  removePathSync(join(root, 'Top/Top/AxClass/TopTwo.xml'))
  expect(await compilesIncrementally()).toBe(false)
  expect(await page.evaluate(() => window.tarnForge.status.logTail('compile'))).toContainEqual(
    expect.stringContaining('source files deleted since the last compile (Top/AxClass/TopTwo.xml)'),
  )
})

test('the compiler reads the unsaved text of every window', async () => {
  await page.evaluate(() => window.tarnForge.menuRelay('menu:file-new-window'))
  const second = await vi.waitUntil(async () => (await pages()).find((other) => other !== page), 30_000)
  await second.waitForSelector('#editor-groups .editor-group.active')
  for (const [editing, name] of [
    [page, 'BaseOne'],
    [second, 'BaseTwo'],
  ] as const) {
    // Keys go to the focused editor, so its window comes to the front and its title must show the
    // file before anything is typed.
    await editing.bringToFront()
    await editing.evaluate(
      (path) => window.tarnForge.menuRelay('menu:workspace-open-file', path),
      join(root, `Base/Base/AxClass/${name}.xml`),
    )
    await editing.waitForFunction((name) => document.title.startsWith(name), {}, name)
    await editing.keyboard.type(`typedIn${name}`)
  }
  // Nothing has been saved by the test, and only the first window starts the build. The second
  // window's text can reach the assembly only if the build has that window save too.
  await build({ modules: ['Base'] })
  const assembly = readFileSync(join(root, 'Base/bin/Dynamics.AX.Base.dll'), 'utf8')
  expect(assembly.match(/typedInBase(One|Two)/g)).toEqual(['typedInBaseOne', 'typedInBaseTwo'])
})

test('a finding is at its statement also if the file was saved during the compile', async () => {
  const path = join(root, 'Base/Base/AxClass/BaseOne.xml')
  const code = '\nclass BaseOne\n{\n    STANDIN_ERROR x;\n}\n'
  const source = `<AxClass><Name>BaseOne</Name><SourceCode><Declaration><![CDATA[${code}]]></Declaration></SourceCode></AxClass>`
  writeFileSync(path, source)
  xppc.setOptions({ delayMs: 2000, lines: 20 })
  const running = build({ modules: ['Base'] })
  // The file may change only once the compiler is running; the delay leaves time for the save
  // before it ends.
  await page.waitForFunction(() => document.body.textContent.includes('Processing 1 of 20'))
  const uri = pathToFileURL(path).href
  await page.evaluate((uri, text) => window.tarnForge.file.save(uri, text), uri, `${'\n'.repeat(9)}${source}`)
  const { diagnostics } = await running
  xppc.setOptions({})
  expect(diagnostics).toMatchObject([{ file: uri, line: 13, found: { line: 4 }, severity: 'error' }])
})
