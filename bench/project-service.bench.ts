/*
 * Builds a small and a large metadata folder, indexes each in a real worker thread and times
 * reading a project's state and adding elements to a project. The large folder's times are
 * compared with the small folder's, after adding the costs that are allowed to grow with the
 * folder. Both folders hold the same project with the same references, so the surrounding metadata
 * is what differs. Each folder is measured and removed before the next one is built.
 */
import { mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { Worker } from 'node:worker_threads'
import { serializeModelDescriptor } from '@tarn-forge/xml-metadata/model-descriptor'
import type { IndexWorkerEvent, IndexWorkerMethods } from '../host/aot/index-protocol'
import { createFileChangeLock } from '../host/disk/change-files'
import { createModelCopyFinder } from '../host/projects/model-copies'
import { addElements } from '../host/projects/project-contents'
import type { ProjectServiceDeps } from '../host/projects/project-deps'
import { getState } from '../host/projects/project-state'
import { emptyProjectData, serializeProject } from '../host/projects/rnrproj'
import { runInThisThread } from '../host/text-tasks/text-tasks'
import { createWorkerClient } from '../host/workers/worker-client'
import { bundlePrograms } from './bundle-programs'
import { type Figure, longestBlock, type Measure, medianTime } from './figure'
import { inTempFolder } from './temp-folder'

/**
 * A quarter of the files belongs to the project's model, and that share must be at least
 * REFERENCES. Here it is exactly 500; with fewer files some references would name classes that do
 * not exist.
 */
const SMALL = { files: 2000, packages: 2 }
const LARGE = { files: 100_000, packages: 300 }
const REFERENCES = 500
/**
 * Must not exceed REFERENCES, because the added elements are a slice of the references.
 */
const ADDED = 200
const RUNS = 21
const FRAME_MS = 16
/** Sorts last, so that the search for its descriptor lists every package. */
const MODEL = 'Zoo'

/** The project service on a real index worker: its times must not depend on the size of the metadata folder. */
export const measure: Measure = async () => {
  const { worker } = await bundlePrograms('project-service', {
    worker: 'host/aot/index-worker.ts',
    'index-source-worker': 'host/aot/index-source-worker.ts',
  })
  const small = await inTempFolder((folder) => measureFolder(folder, SMALL, worker))
  const large = await inTempFolder((folder) => measureFolder(folder, LARGE, worker))
  // The aim is a ratio to the baseline. If the small state takes 10 ms and the large model graph
  // 30 ms, the baseline is 40 ms and the large state may take up to 80 ms.
  const compare = (name: string, value: number, extra: string, baseline: number): Figure => ({
    name,
    value,
    unit: 'ms',
    baseline: { name: `the same in ${SMALL.files} files${extra}`, value: baseline },
    aim: 2,
  })
  return [
    compare(
      `state of ${REFERENCES} references`,
      large.state,
      ' plus the model graph',
      small.state + large.graph,
    ),
    compare(
      'state while the index is not ready',
      large.stateWithoutIndex,
      ' plus listing the descriptors',
      small.stateWithoutIndex + large.listing,
    ),
    compare(`adding ${ADDED} elements`, large.add, '', small.add),
    { name: 'longest host block during state and add', value: large.block, unit: 'ms', aim: FRAME_MS },
  ]
}

/**
 * Prepares the folder, the projects and the index first, so that none of this counts in the times,
 * then runs the measurements one after another on the same worker.
 */
async function measureFolder(folder: string, size: typeof SMALL, workerFile: string) {
  const root = join(folder, 'metadata')
  const workspace = join(folder, 'workspace')
  const packages = writeMetadata(root, size)
  // The names have to match the class files that writeMetadata creates for this model, ZooClass0
  // to ZooClass499. The references spread over ten project folders.
  const elements = Array.from({ length: REFERENCES }, (_, index) => ({
    name: `${MODEL}Class${index}`,
    axType: 'AxClass',
    folder: `Folder${index % 10}`,
  }))
  const data = { ...emptyProjectData(), model: MODEL }
  mkdirSync(workspace)
  writeFileSync(join(workspace, 'Full.rnrproj'), serializeProject({ ...data, elements }))

  const index = createWorkerClient<IndexWorkerMethods, IndexWorkerEvent>({
    name: 'index worker',
    startThread: () => new Worker(workerFile),
    onFailure: console.error,
  })
  // Awaited before anything is timed, since state() accepts no unresolved reference.
  await index.request('index', {
    root,
    dbPath: join(folder, 'index.db'),
    stopAfterTier: 1,
    earlyReply: false,
  })
  const deps = serviceDeps(root, workspace, {
    modelGraph: () => index.request('modelGraph'),
    lookupElements: async (queries) => (await index.request('lookup', { queries })).elements,
  })
  // Answers as an index that is not ready and finds nothing, which sends getState down the path
  // without the index. The worker takes no part in it.
  const depsWithoutIndex = serviceDeps(root, workspace, {
    modelGraph: async () => ({ ready: false, models: [] }),
    lookupElements: async () => [],
  })

  async function state() {
    // A missing active project fails here too, because undefined is not 0. The check keeps a quick
    // but incomplete answer from counting as a good time.
    if ((await getState(deps)).active?.unresolved !== 0) throw new Error('the references were not resolved')
  }
  async function add() {
    // Each run starts from an empty project again; otherwise the elements of the previous run
    // would already be there. This write is part of the measured time in both folder sizes.
    writeFileSync(join(workspace, 'Empty.rnrproj'), serializeProject(data))
    const result = await addElements(deps, { relPath: 'Empty.rnrproj', elements: elements.slice(0, ADDED) })
    if (!result.ok || result.added !== ADDED) throw new Error('the elements were not added')
  }
  try {
    // The properties are evaluated in order and each one is awaited, so no measurement overlaps
    // another.
    return {
      state: await medianTime(state, RUNS),
      stateWithoutIndex: await medianTime(() => getState(depsWithoutIndex), RUNS),
      add: await medianTime(add, RUNS),
      graph: await medianTime(deps.modelGraph, RUNS),
      listing: await medianTime(
        () => packages.map((name) => readdirSync(join(root, name, 'Descriptor'))),
        RUNS,
      ),
      block: await longestBlock(() => state().then(add)),
    }
  } finally {
    // The worker has to stop before the caller removes the folder, because its database lies
    // inside.
    await index.stop()
  }
}

function serviceDeps(
  root: string,
  workspace: string,
  index: Pick<ProjectServiceDeps, 'modelGraph' | 'lookupElements'>,
): ProjectServiceDeps {
  // Throws instead of doing nothing, so a measured path that starts to need one of these functions
  // fails visibly.
  const unused = () => {
    throw new Error('not part of the benchmark')
  }
  // The model copy finder needs these sources before the full set of dependencies exists, so they
  // are built separately and then spread into the result.
  const sources = { ...index, workspaceRoot: () => workspace, aotRoot: () => root }
  return {
    ...sources,
    findOtherModelCopy: createModelCopyFinder(sources),
    // Makes the project with all references the active one, which is the one that state() checks.
    getActiveProjectSetting: () => 'Full.rnrproj',
    changeFiles: createFileChangeLock(),
    runTextTask: runInThisThread,
    changed() {},
    setActiveProjectSetting: unused,
    reportFileChanges: unused,
    confirmDelete: unused,
    confirmAdopt: unused,
    adoptWorkspace: unused,
    moveToRecycleBin: unused,
  }
}

/** Returns the package names. The project's model has a quarter of the files; only their names matter here. */
function writeMetadata(root: string, { files, packages }: typeof SMALL): string[] {
  const names = [...Array.from({ length: packages - 1 }, (_, index) => `Model${index}`), MODEL]
  for (const [id, name] of names.entries()) {
    const classes = join(root, name, name, 'AxClass')
    mkdirSync(classes, { recursive: true })
    mkdirSync(join(root, name, 'Descriptor'))
    // Each package refers to at most five packages before it, so the graph has no cycles. The
    // first refers to none, the fourth to three, and the last of 300 to Model294 up to Model298.
    const moduleReferences = names.slice(Math.max(0, id - 5), id)
    writeFileSync(
      join(root, name, 'Descriptor', `${name}.xml`),
      serializeModelDescriptor({
        name,
        module: name,
        publisher: 'Contoso',
        layer: '14',
        id: `${id}`,
        moduleReferences,
      }),
    )
    // The other packages share three quarters of the files. In the large folder that is 75,000 /
    // 299, about 250.8, and the loop rounds it up to 251 files each; the project's model gets
    // 25,000.
    const count = name === MODEL ? files / 4 : (files * 0.75) / (packages - 1)
    for (let index = 0; index < count; index++) {
      const className = `${name}Class${index}`
      writeFileSync(join(classes, `${className}.xml`), `<AxClass><Name>${className}</Name></AxClass>`)
    }
  }
  return names
}
