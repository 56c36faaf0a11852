import type { Probe } from '../probe-types'
import type { SaveProbes } from '../records/save'
import { findOrCreateModel, uriUnderRoot } from './editor-models'
import { byId, hook, sleep, waitFor } from './page-access'

const SETTLE_TIMEOUT_MS = 5000
const DIRTY_BUILD_TEXT = `class S2DirtyBuild {
    void run() {
        info(424242);
    }
}
`

const isDirty = () => document.title.startsWith('●')
const buildOutput = () => byId('build-output')?.textContent ?? ''

export const saveTestProbe: Probe<SaveProbes['saveTestProbe']> = (fileName) =>
  editDocument(
    fileName,
    'class SaveTest { void run() { } }\n',
    'class SaveTest { void run() { info(1); } }\n',
  )

export const saveVerifyProbe: Probe<SaveProbes['saveVerifyProbe']> = async () => {
  await waitFor(() => !isDirty(), SETTLE_TIMEOUT_MS)
  return { dirtyAfter: isDirty() }
}

export const saveBeforeBuildProbe: Probe<SaveProbes['saveBeforeBuildProbe']> = async (fileName) => {
  const { dirtyBefore } = await editDocument(fileName, '', DIRTY_BUILD_TEXT)
  const earlierLength = buildOutput().length
  const state = await window.tarnForge.build.start('Foundation')
  await sleep(800)
  return { dirtyBefore, titleAfter: document.title, state, output: buildOutput().slice(earlierLength) }
}

/** Shows an X++ document in the editor and changes its text without saving. */
async function editDocument(fileName: string, initialText: string, editedText: string) {
  const { editor } = hook()
  const uri = await uriUnderRoot(fileName)
  const model = findOrCreateModel(uri, initialText, 'xpp')
  editor.setModel(model)
  model.setValue(editedText)
  editor.focus()
  await sleep(300)
  await waitFor(isDirty, SETTLE_TIMEOUT_MS)
  return { uri, dirtyBefore: isDirty() }
}
