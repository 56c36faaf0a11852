/*
 * Measures the form designer on a generated form, mostly in the real window. `largeForm` writes
 * the XML, which is first read and serialized in this process and then opened by the page script,
 * which edits, deletes, undoes, selects, searches and scrolls. The times for opening, editing,
 * deleting and undoing are compared with the unavoidable work, which is reading the metadata or
 * fetching the snapshot over the bridge. Selecting, searching and scrolling have limits in
 * milliseconds instead.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import {
  applyFormDesignerCommand,
  createFormDesignerSession,
  makeFormSetPropertyCommand,
  serializeFormDesigner,
} from '@tarn-forge/xml-metadata/designer/form/index'
import type { DesignerResult } from '@tarn-forge/xml-metadata/designer/result'
import { readMetadata } from '@tarn-forge/xml-metadata/metadata-record'
import { type Figure, type Measure, median, medianTime, percentile } from './figure'
import { pageTimers } from './page-timers'
import { runInWindow } from './run-in-window'
import { inTempFolder } from './temp-folder'

/**
 * Five groups of 1,000 controls, where each group counts as one of its own 1,000, give 5,000
 * controls.
 */
const GROUPS = 5
const CONTROLS_PER_GROUP = 1000
/**
 * The page script opens the form under this relative path, so the file has to lie at the same
 * place below the AOT root.
 */
const FORM_PATH = 'Fleet/Fleet/AxForm/Large.xml'

// Runs in the page. Each measurement ends when the frame is painted.
const script = `(async () => {
  ${pageTimers('#dock-bottom')}
  const find = (selector) => document.querySelector('.designer-panel ' + selector)
  const relPath = '${FORM_PATH}'
  const times = { open: [], snapshot: [], edit: [], undo: [], remove: [], select: [], search: [], frames: [] }
  const isDirty = () => !find('.designer-dirty').hidden
  const nameField = () => find('[data-key=Name] input')
  const rows = () => [...document.querySelectorAll('.designer-nodes [aria-level="3"]')]
  const select = (row) => {
    const name = row.querySelector('.row-text').textContent
    row.click()
    return until(() => nameField()?.value === name)
  }
  const undo = () => {
    find('[title^=Undo]').click()
    return until(() => !isDirty())
  }
  while (!(await tarnForge.aot.summary()).tier4Complete) await pause(200)

  for (let turn = 0; turn < 7; turn++) {
    if (turn > 0) {
      find('[title^=Close]').click()
      await until(() => find('.designer-message'))
    }
    times.open.push(await timed(() => {
      dispatchEvent(new CustomEvent('xpp:open-designer', { detail: { relPath } }))
      return until(() => find('.property-row'))
    }))
  }

  // Opening a file that has a session returns its snapshot.
  for (let turn = 0; turn < 7; turn++) {
    await pause(100)
    const start = performance.now()
    await tarnForge.designer.open({ relPath })
    times.snapshot.push(performance.now() - start)
  }

  for (let turn = 0; turn < 7; turn++) {
    await select(rows()[turn])
    times.edit.push(await timed(() => {
      nameField().value = 'Renamed'
      nameField().dispatchEvent(new Event('change'))
      return until(() => find('.designer-nodes .selected').textContent.includes('Renamed'))
    }))
    await undo()
    const group = () => find('.designer-nodes [title^=Group0]')
    times.remove.push(await timed(() => {
      group().querySelector('[title^=Delete]').click()
      return until(() => !group())
    }))
    times.undo.push(await timed(undo))
  }

  for (let turn = 0; turn < 60; turn++) times.select.push(await timed(() => select(rows()[turn % 10])))
  for (let turn = 0; turn < 60; turn++)
    times.search.push(await timed(() => {
      find('.designer-search').value = 'field2_45'.slice(0, (turn + 1) % 10)
      find('.designer-search').dispatchEvent(new Event('input'))
    }))

  const frame = () => new Promise(requestAnimationFrame)
  for (const list of [find('.designer-nodes'), find('.wireframe')]) {
    for (let step = 0, last = await frame(); step < 120; step++) {
      list.scrollTop += list.clientHeight
      const now = await frame()
      times.frames.push(now - last)
      last = now
    }
  }
  return times
})()`

/** The form designer in the real window, on a form of 5,000 controls. */
export const measure: Measure = async () => {
  const xml = largeForm()
  // Serves twice as a baseline: alone for saving, and together with the snapshot for opening.
  const read = await medianTime(() => readMetadata(xml))
  const save = await timeSave(xml)
  const { result: times } = await inTempFolder((aotRoot) => {
    mkdirSync(dirname(join(aotRoot, FORM_PATH)), { recursive: true })
    writeFileSync(join(aotRoot, FORM_PATH), xml)
    return runInWindow<Record<string, number[]>>('workbench', script, { aotRoot })
  })

  // The page times this call without waiting for a frame, so it contains the transfer but no
  // drawing.
  const snapshot = { name: 'the snapshot over the bridge', value: median(times.snapshot!) }
  // With a baseline, the aim is a multiple of it, such as 1.5 times the snapshot. Without one, it
  // is in milliseconds.
  const figure = (name: string, value: number, aim: number, baseline?: Figure['baseline']): Figure => ({
    name,
    value,
    unit: 'ms',
    aim,
    baseline,
  })
  // The lists hold seven times for each edit and for opening, 60 for selecting and for searching,
  // and 240 frames from 120 scroll steps in each of the two views. The single longest frame
  // counts, since one is enough to be seen.
  return [
    figure('open, until drawn', median(times.open!), 2, {
      name: 'readMetadata plus the snapshot',
      value: read + snapshot.value,
    }),
    figure('edit, until drawn', median(times.edit!), 1.5, snapshot),
    figure(`delete of ${CONTROLS_PER_GROUP} controls, until drawn`, median(times.remove!), 1.5, snapshot),
    figure('undo of that delete, until drawn', median(times.undo!), 1.5, snapshot),
    figure('the text to save', save, 4, { name: 'readMetadata', value: read }),
    figure('select a row, until its inspector shows (95th percentile)', percentile(times.select!, 95), 50),
    figure('a character in the search (95th percentile)', percentile(times.search!, 95), 50),
    figure('longest frame while scrolling tree and wireframe', Math.max(...times.frames!), 33),
  ]
}

/**
 * Renames a control first, so that the time isn't taken on an untouched form. Only the serializing
 * is repeated and timed.
 */
function timeSave(xml: string) {
  const session = unwrap(
    createFormDesignerSession(xml, { targetElementName: 'Large', model: '', module: '' }),
  )
  // `largeForm` puts nothing but groups at the top level of the design.
  const groupId = session.document.rootIds[0]!
  // The result is only checked for success; the session that was passed in is the one serialized
  // below.
  unwrap(
    applyFormDesignerCommand(
      session,
      unwrap(makeFormSetPropertyCommand(session, groupId, 'Name', 'Renamed')),
    ),
  )
  return medianTime(() => {
    // A refusal has to throw, or it would count as a very fast save.
    const result = serializeFormDesigner(session)
    if (!result.ok) throw new Error(result.reason)
  })
}

/**
 * Turns a failed designer result into an exception with its reason, so that a broken setup ends
 * the benchmark.
 */
function unwrap<T>(result: DesignerResult<T>): T {
  if (!result.ok) throw new Error(result.reason)
  return result.value
}

function largeForm() {
  // The root element sets a default namespace, which the empty `xmlns` undoes for the control. The
  // text ends with a line break, so controls can be joined without a separator.
  const control = (type: string, name: string, rest: string) => `<AxFormControl xmlns=""
\ti:type="AxForm${type}Control">
\t<Name>${name}</Name>
\t<Type>${type}</Type>
\t<FormControlExtension
\t\ti:nil="true" />
\t${rest}
</AxFormControl>
`
  const groups = Array.from({ length: GROUPS }, (_, group) => {
    // One field fewer than the constant, because the group itself is counted. The page script
    // relies on these names: it deletes `Group0` and types `field2_45`, the field with index 45 in
    // the group with index 2.
    const fields = Array.from({ length: CONTROLS_PER_GROUP - 1 }, (_, field) =>
      control('String', `Field${group}_${field}`, `<Label>@Fleet:Field${field}</Label>`),
    )
    // The pattern indents each line that has text. The empty rest after the last line break gets
    // nothing, so the closing tag keeps its own single tab. A field's first line gets two tabs
    // here and three more in the form, five in all.
    return control(
      'Group',
      `Group${group}`,
      `<Controls>\n${fields.join('').replace(/^(?=.)/gm, '\t\t')}\t</Controls>`,
    )
  })
  return `<?xml version="1.0" encoding="utf-8"?>
<AxForm xmlns:i="http://www.w3.org/2001/XMLSchema-instance" xmlns="Microsoft.Dynamics.AX.Metadata.V6">
\t<Name>Large</Name>
\t<DataSources />
\t<Design>
\t\t<Controls xmlns="">
${groups.join('').replace(/^(?=.)/gm, '\t\t\t')}\t\t</Controls>
\t</Design>
</AxForm>
`
}
