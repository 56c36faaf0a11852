import { mkdirSync, readdirSync, statSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { setImmediate } from 'node:timers/promises'
import { orderBuildUnits } from '../host/build/build-order'
import { createBuildRecords } from '../host/build/build-records'
import { type Measure, medianTime } from './figure'
import { inTempFolder } from './temp-folder'

const PACKAGE = 'Suite'
const FILES = 100_000
/** As in a real package, a few type folders hold most of the files. */
const TYPE_FOLDERS = 5
const PACKAGES = 500
const REFERENCES_PER_PACKAGE = 20

/** What the host itself does for a build: the record of the compiled sources, the freshness gate and the build order. */
export const measure: Measure = () =>
  inTempFolder(async (root) => {
    const folder = join(root, PACKAGE)
    writePackage(folder)
    const request = orderRequest()
    const baseline = { name: 'listing and stat', value: await medianTime(() => listAndStat(folder), 3) }

    const delays = monitorEventLoopDelay({ resolution: 1 })
    delays.enable()
    const records = createBuildRecords(join(root, 'records'))
    const part = { folders: { sources: root, compiled: root }, module: PACKAGE }
    const record = await medianTime(async () => {
      const compile = await records.begin(part, new AbortController().signal)
      await compile.end({ exitCode: 0, errors: 0 })
    }, 3)
    // Without a turn of the event loop between them, the repeated runs would count as one block.
    const order = await medianTime(() => setImmediate().then(() => orderBuildUnits(request)))
    const gate = await medianTime(async () => {
      const outdated = await records.findOutdated(part)
      if (outdated) throw new Error(outdated)
    }, 3)
    delays.disable()

    return [
      { name: `record of ${FILES} compiled files`, value: record, unit: 'ms', baseline, aim: 2 },
      { name: `freshness gate over ${FILES} files`, value: gate, unit: 'ms', baseline, aim: 2 },
      { name: `order of ${PACKAGES} packages with their closure`, value: order, unit: 'ms', aim: 20 },
      { name: 'longest host block meanwhile', value: delays.max / 1e6, unit: 'ms', aim: 100 },
    ]
  })

function writePackage(folder: string) {
  for (let type = 0; type < TYPE_FOLDERS; type++) {
    const typeFolder = join(folder, PACKAGE, `AxType${type}`)
    mkdirSync(typeFolder, { recursive: true })
    for (let file = 0; file < FILES / TYPE_FOLDERS; file++)
      writeFileSync(join(typeFolder, `Element${file}.xml`), '')
  }
  mkdirSync(join(folder, 'bin'))
  writeFileSync(join(folder, 'bin', `Dynamics.AX.${PACKAGE}.dll`), '')
}

function listAndStat(folder: string) {
  for (const name of readdirSync(folder)) {
    const path = join(folder, name)
    if (statSync(path).isDirectory()) listAndStat(path)
  }
}

/** Each package references the ones before it, so the last one's closure contains all others. */
function orderRequest() {
  const names = Array.from({ length: PACKAGES }, (_, index) => `Package${index}`)
  return {
    requested: names.slice(-1),
    includeReferenced: true,
    availableFolders: names,
    models: names.map((name) => ({ name, module: name, descriptorPath: `${name}/Descriptor/${name}.xml` })),
    references: names.flatMap((model, index) =>
      names
        .slice(Math.max(0, index - REFERENCES_PER_PACKAGE), index)
        .map((referencedModule) => ({ model, referencedModule })),
    ),
  }
}
