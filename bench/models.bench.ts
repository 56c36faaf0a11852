import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { serializeModelDescriptor } from '@tarn-forge/xml-metadata/model-descriptor'
import { scanModels } from '../host/models/descriptors'
import { buildReferenceGraph } from '../host/models/reference-graph'
import { type Figure, longestBlock, type Measure, median } from './figure'
import { runInWindow } from './run-in-window'
import { inTempFolder } from './temp-folder'

const MODELS = 500
const REFERENCES_PER_MODEL = 20
const FRAME_MS = 16

/** For each dialog: the event that opens it, and a selector that matches once it shows the models. */
const DIALOGS = {
  'Create Model': ['xpp:model-create', '#model-tarnforge-create-next:enabled'],
  'Update Model Parameters': ['xpp:model-update', '#model-tarnforge-update-preview:not(:empty)'],
  'Manage Model References': ['xpp:model-references', '#model-tarnforge-update-preview:not(:empty)'],
  'Delete Model': ['xpp:model-delete', '#model-tarnforge-delete-commit:enabled'],
  'Model Dependencies': ['xpp:model-deps', '#modeldeps-content section'],
}

// Runs in the page. Each measurement ends after the frame that shows the loaded dialog.
const script = `(async () => {
  const pause = (ms) => new Promise((resolve) => setTimeout(resolve, ms))
  while (!(await tarnForge.aot.summary()).tier4Complete) await pause(200)
  const times = {}
  for (const [name, [event, loaded]] of Object.entries(${JSON.stringify(DIALOGS)})) {
    times[name] = []
    for (let run = 0; run < 7; run++) {
      await pause(100)
      const start = performance.now()
      dispatchEvent(new CustomEvent(event, { detail: { model: 'Model${MODELS - 1}' } }))
      do {
        await new Promise(requestAnimationFrame)
        if (performance.now() - start > 20_000) throw new Error(name + ' did not load')
      } while (!document.querySelector(loaded))
      await pause(0)
      times[name].push(performance.now() - start)
      document.querySelector('.dialog-backdrop').dispatchEvent(new MouseEvent('mousedown'))
    }
  }
  return times
})()`

/** The model dialogs in the real window, and how long a descriptor scan blocks the host. */
export const measure: Measure = () =>
  inTempFolder(async (aotRoot) => {
    writeModels(aotRoot)
    const { result } = await runInWindow<Record<string, number[]>>('workbench', script, { aotRoot })
    const dialogs = Object.entries(result).map(
      ([name, times]): Figure => ({
        name: `${name} with ${MODELS} models`,
        value: median(times),
        unit: 'ms',
        aim: 100,
      }),
    )
    const scanWithClosures = async () => buildReferenceGraph((await scanModels(aotRoot)).models)
    const name = 'longest host block during a scan with all closures'
    return [...dialogs, { name, value: await longestBlock(scanWithClosures), unit: 'ms', aim: FRAME_MS }]
  })

/** Each model references the ones before it, so the last one's closure contains all others. */
function writeModels(root: string) {
  const names = Array.from({ length: MODELS }, (_, index) => `Model${index}`)
  for (const [index, name] of names.entries()) {
    const moduleReferences = names.slice(Math.max(0, index - REFERENCES_PER_MODEL), index)
    const fields = {
      name,
      module: name,
      publisher: 'Contoso',
      layer: '14',
      id: `${9000 + index}`,
      moduleReferences,
    }
    mkdirSync(join(root, name, 'Descriptor'), { recursive: true })
    writeFileSync(join(root, name, 'Descriptor', `${name}.xml`), serializeModelDescriptor(fields))
  }
}
