/*
 * Reports the state of tabs, title and editor after a document has been created, saved or closed,
 * and tries hover and go to definition on an opened file. The probes do not give the menu commands
 * themselves; each waits for the state expected after one and returns what it finds, even if the
 * wait runs out. The host must therefore give the matching command before each probe.
 */
import type { Probe } from '../probe-types'
import type { FileLifecycleProbes } from '../records/file-lifecycle'
import { goToDefinition, isTitleDirty, positionIn, requestAt, shownUri } from './editor-models'
import { hook, settle, sleep } from './page-access'

export const fileLifecycleNew: Probe<FileLifecycleProbes['fileLifecycleNew']> = async (text) => {
  await settle(500, () => isUntitled(activeTabUri()))
  const uri = activeTabUri()
  const model = hook().editor.getModel()
  if (!uri || !model) return { error: 'no tab after menu:file-new-text', uri }
  // If New Text File did nothing, the editor still shows a real file, which must keep its text.
  if (isUntitled(shownUri())) model.setValue(text)
  await sleep(300)
  return { uri, modelUri: model.uri.toString(), dirty: isTitleDirty() }
}

export const fileLifecycleSaved: Probe<FileLifecycleProbes['fileLifecycleSaved']> = async () => {
  const isUntitledGone = () => !allTabUris().some(isUntitled)
  // Both signs are awaited, since the tabs and the window title may change at different moments.
  await settle(0, () => isUntitledGone() && !isTitleDirty())
  return {
    tabUri: activeTabUri(),
    modelUri: shownUri(),
    dirty: isTitleDirty(),
    untitledGone: isUntitledGone(),
  }
}

export const fileLifecycleClosed: Probe<FileLifecycleProbes['fileLifecycleClosed']> = async (fileName) => {
  const isOpen = () => allTabUris().some((uri) => uri.includes(fileName))
  await settle(0, () => !isOpen())
  return { stillOpen: isOpen() }
}

export const fileLifecycleLsp: Probe<FileLifecycleProbes['fileLifecycleLsp']> = async (className) => {
  const { editor } = hook()
  // The wait gives true or null, so a missing class name is recorded as false and the probe
  // carries on.
  const contentOk = (await settle(0, () => editor.getValue().includes(className))) === true
  const tabUri = activeTabUri()
  const model = editor.getModel()
  if (!model) return { error: 'no model after menu:file-open', tabUri }
  const uri = model.uri.toString()
  const hover = await requestAt('textDocument/hover', model, positionIn(model, 'ttsBegin'))

  // The longer text singles out the declaration; the cursor then lands two characters into its
  // type name.
  editor.setPosition(positionIn(model, 'SalesTable salesTable'))
  editor.focus()
  await sleep(500)
  const hasAction = await goToDefinition(1000)
  return { tabUri, modelUri: uri, contentOk, hover, hasAction, landed: hasAction ? shownUri() : null }
}

const activeTabUri = () => hook().editorGroups.activeGroup().tabs.activeUri() ?? null
const allTabUris = () =>
  hook()
    .editorGroups.groups()
    .flatMap(({ tabs }) => tabs.uris())
const isUntitled = (uri: string | null) => uri?.startsWith('untitled:')
