/*
 * Times the dialog for a class extension in the real window: until it is painted, and from its OK
 * button to the open editor. Saving and opening the same text without the dialog serves as the
 * baseline. A temporary metadata folder is prepared before the window starts, and the page script
 * then measures once during indexing and once after it. The page returns lists of times by phase,
 * which become figures here.
 */
import { mkdirSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { serializeModelDescriptor } from '@tarn-forge/xml-metadata/model-descriptor'
import { type Figure, type Measure, median } from './figure'
import { metadataFolder } from './metadata-folder'
import { pageTimers } from './page-timers'
import { runInWindow } from './run-in-window'
import { inTempFolder } from './temp-folder'

const MODEL = 'ScaffoldBench'
/**
 * Package and model have the same name, so it appears twice. The page script uses this path too,
 * hence the forward slashes.
 */
const CLASSES = `${MODEL}/${MODEL}/AxClass`
const FRAME_MS = 16

/**
 * Each list gets one time per run, nine in a phase.
 */
type Times = Record<'opening' | 'generating' | 'writing', number[]>

// Runs in the page. Each measurement ends when the frame is painted.
const script = (root: string) => `(async () => {
  ${pageTimers('#editor-groups')}
  const send = (type, detail) => dispatchEvent(new CustomEvent(type, { detail }))
  const opened = (name) => until(() => document.querySelector('.editor-tab[title$="/' + name + '.xml"]'))
  const isIndexed = async () => (await tarnForge.aot.summary()).tier4Complete

  async function measure(prefix) {
    const times = { opening: [], generating: [], writing: [] }
    for (let run = 0; run < 9; run++) {
      const extensionName = prefix + run + '_Extension'
      const prefill = { targetName: 'BenchTarget', extensionName }
      times.opening.push(await timed(() => send('xpp:new-object', { kind: 'classExtension', prefill })))
      while (!document.querySelector('#scaffold-active-model-note')) await pause(10)
      times.generating.push(await timed(() => {
        document.querySelector('#scaffold-ok').click()
        return opened(extensionName)
      }))
      await pause(400)
      const relPath = '${CLASSES}/' + prefix + run + '.xml'
      const path = ${JSON.stringify(root)} + '/' + relPath
      const text = await tarnForge.aot.readFile('${CLASSES}/' + extensionName + '.xml')
      times.writing.push(await timed(async () => {
        // The response also waits for the index, so look for the file instead.
        tarnForge.file.save(${JSON.stringify(pathToFileURL(root).href)} + '/' + relPath, text)
        while (!(await tarnForge.files.read(path).catch(() => ''))) {}
        send('xpp:open-file', { relPath })
        return opened(prefix + run)
      }))
    }
    return times
  }

  await tarnForge.activeModel.set('${MODEL}')
  while (!(await tarnForge.aot.summary()).ready) await pause(100)
  const busy = await measure('Busy')
  const wasBusy = !(await isIndexed())
  while (!(await isIndexed())) await pause(500)
  return { ...(wasBusy && { 'while indexing': busy }), 'index complete': await measure('Idle') }
})()`

/** The extension dialog in the real window, with an active model. A small folder is indexed too fast for one phase. */
export const measure: Measure = ({ files }) =>
  inTempFolder(async (aotRoot) => {
    // Links keep the new files out of the folder that all benchmarks share.
    const shared = await metadataFolder(files)
    // Links each top-level entry instead of the whole folder, so that the root itself is a real
    // folder and the new model can be written beside the links. The junction type matters on
    // Windows only; Node ignores it elsewhere.
    for (const name of readdirSync(shared)) symlinkSync(join(shared, name), join(aotRoot, name), 'junction')
    // Has to happen before the window opens, because the script makes this model the active one
    // and extends its class.
    writeModel(aotRoot)
    const { result } = await runInWindow<Record<string, Times>>('workbench', script(aotRoot), { aotRoot })
    // Gives two figures per phase. If indexing was complete by the end of the first round, the
    // page leaves that phase out and only the two figures for the complete index remain.
    return Object.entries(result).flatMap(([phase, times]): Figure[] => [
      { name: `dialog painted, ${phase}`, value: median(times.opening), unit: 'ms', aim: 2 * FRAME_MS },
      {
        name: `Generate to open editor, ${phase}`,
        value: median(times.generating),
        unit: 'ms',
        baseline: { name: 'writing and opening the same text', value: median(times.writing) },
        aim: 2,
      },
    ])
  })

function writeModel(root: string) {
  // Also creates the package folder, which the next line needs because it creates just one level.
  mkdirSync(join(root, CLASSES), { recursive: true })
  mkdirSync(join(root, MODEL, 'Descriptor'))
  const descriptor = serializeModelDescriptor({ name: MODEL, module: MODEL, moduleReferences: [] })
  writeFileSync(join(root, MODEL, 'Descriptor', `${MODEL}.xml`), descriptor)
  // This is the class that the dialog is told to extend, so its name must equal the target name in
  // the page script. CDATA lets the source stand in the XML without escaping.
  const declaration = 'public class BenchTarget\n{\n}\n'
  writeFileSync(
    join(root, CLASSES, 'BenchTarget.xml'),
    `<AxClass><Name>BenchTarget</Name><SourceCode><Declaration><![CDATA[${declaration}]]></Declaration></SourceCode></AxClass>`,
  )
}
