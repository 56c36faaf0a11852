/*
 * Edits X++ documents in the page's editor and reports whether the window title marks them as
 * unsaved. Two probes share one edit routine. The verifying probe only waits for a title without
 * the mark, so it depends on a save that takes place after an edit.
 */
import type { Probe } from '../probe-types'
import { DIRTY_BUILD_TEXT, SAVE_TEST_TEXT, type SaveProbes } from '../records/save'
import { findOrCreateModel, isTitleDirty, uriUnderRoot } from './editor-models'
import { hook, settle, sleep } from './page-access'
import { buildOutput } from './workbench-access'

export const saveTestProbe: Probe<SaveProbes['saveTestProbe']> = (fileName) =>
  editDocument(fileName, 'class SaveTest { void run() { } }\n', SAVE_TEST_TEXT)

export const saveVerifyProbe: Probe<SaveProbes['saveVerifyProbe']> = async () => {
  await settle(0, () => !isTitleDirty())
  return { dirtyAfter: isTitleDirty() }
}

export const saveBeforeBuildProbe: Probe<SaveProbes['saveBeforeBuildProbe']> = async (fileName) => {
  const { dirtyBefore } = await editDocument(fileName, '', DIRTY_BUILD_TEXT)
  // The output may still hold text from earlier builds, so only what follows this length is
  // reported. With 120 characters before the start, `slice(120)` begins at the first character of
  // this build.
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
  await settle(300, isTitleDirty)
  return { uri, dirtyBefore: isTitleDirty() }
}
