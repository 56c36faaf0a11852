/*
 * Times the preview requests of two wizards in a workbench whose metadata folder holds 500 nearly
 * empty models. The requests are serialized into the page script, which sends each of them nine
 * times, one after the other, and returns the times by request name. The generated folder has to
 * contain what the requests refer to, the menu Main and the type Qty. A preview that isn't ok
 * throws in the page, so its time is never counted.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { serializeModelDescriptor } from '@tarn-forge/xml-metadata/model-descriptor'
import { type Figure, type Measure, median } from './figure'
import { runInWindow } from './run-in-window'
import { inTempFolder } from './temp-folder'

const MODELS = 500
/**
 * Names count from 0, so with 500 models this is Model499. The previews create their objects in
 * it.
 */
const LAST_MODEL = `Model${MODELS - 1}`

const fields = Array.from({ length: 20 }, (_, index) => ({ name: `Field${index}`, edt: 'Qty' }))
/**
 * The keys end up in the figure names. The values pass through JSON.stringify, so they can only
 * hold what JSON can express.
 */
const REQUESTS = {
  'a report suite': {
    wizardId: 'report',
    params: { name: 'Sales', table: 'SalesTmp', fields, dataSets: [{ name: 'LineTmp', fields }] },
  },
  'an item for an existing menu': {
    wizardId: 'menu',
    params: {
      name: 'Sales',
      object: 'Sales',
      kind: 'display',
      placement: { mode: 'existing', menu: 'Main' },
    },
  },
}

// Runs in the page.
const script = `(async () => {
  while (!(await tarnForge.aot.summary()).tier4Complete) await new Promise((resolve) => setTimeout(resolve, 200))
  const times = {}
  for (const [name, request] of Object.entries(${JSON.stringify(REQUESTS)})) {
    times[name] = []
    for (let run = 0; run < 9; run++) {
      const start = performance.now()
      const result = await tarnForge.wizard.preview({ ...request, model: '${LAST_MODEL}', module: '${LAST_MODEL}' })
      if (!result.ok) throw new Error(result.reason)
      times[name].push(performance.now() - start)
    }
  }
  return times
})()`

/** The round trip of a wizard's preview, from the page of the real window. */
export const measure: Measure = () =>
  inTempFolder(async (aotRoot) => {
    writeMetadata(aotRoot)
    const { result } = await runInWindow<Record<string, number[]>>('workbench', script, { aotRoot })
    return Object.entries(result).map(
      ([name, times]): Figure => ({
        name: `preview of ${name}, ${MODELS} models`,
        value: median(times),
        unit: 'ms',
        aim: 100,
      }),
    )
  })

function writeMetadata(root: string) {
  const write = (relPath: string, text: string) => {
    mkdirSync(dirname(join(root, relPath)), { recursive: true })
    writeFileSync(join(root, relPath), text)
  }
  for (let index = 0; index < MODELS; index++) {
    const name = `Model${index}`
    // The last model alone refers to another one: Model0, which holds the type of the requests'
    // fields.
    const moduleReferences = name === LAST_MODEL ? ['Model0'] : []
    write(
      `${name}/Descriptor/${name}.xml`,
      serializeModelDescriptor({ name, module: name, publisher: 'Contoso', moduleReferences }),
    )
    // Every model gets its element folder, though all but the first and the last stay without
    // elements.
    mkdirSync(join(root, name, name, 'AxMenu'), { recursive: true })
  }
  // The menu request places its item in this existing menu.
  write(`${LAST_MODEL}/${LAST_MODEL}/AxMenu/Main.xml`, '<AxMenu><Name>Main</Name><Elements /></AxMenu>')
  write('Model0/Model0/AxEdt/Qty.xml', '<AxEdt i:type="AxEdtReal"><Name>Qty</Name></AxEdt>')
}
