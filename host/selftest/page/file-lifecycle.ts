import type { Probe } from '../probe-types'
import type { FileLifecycleProbes } from '../records/file-lifecycle'
import { hook, sleep, waitFor } from './page-access'

/** How much longer than its fixed sleep a step may take on a busy machine. */
const GRACE_MS = 10_000

export const fileLifecycleNew: Probe<FileLifecycleProbes['fileLifecycleNew']> = async (text) => {
  await sleep(500)
  await waitFor(() => isUntitled(activeTabUri()), GRACE_MS)
  const uri = activeTabUri()
  const model = hook().editor.getModel()
  if (!uri || !model) return { error: 'no tab after menu:file-new-text', uri }
  // If New Text File did nothing, the editor still shows a real file, which must keep its text.
  if (isUntitled(modelUri())) model.setValue(text)
  await sleep(300)
  return { uri, modelUri: model.uri.toString(), dirty: isTitleDirty() }
}

export const fileLifecycleSaved: Probe<FileLifecycleProbes['fileLifecycleSaved']> = async () => {
  const isUntitledGone = () => !allTabUris().some(isUntitled)
  await waitFor(() => isUntitledGone() && !isTitleDirty(), GRACE_MS)
  return {
    tabUri: activeTabUri(),
    modelUri: modelUri(),
    dirty: isTitleDirty(),
    untitledGone: isUntitledGone(),
  }
}

export const fileLifecycleClosed: Probe<FileLifecycleProbes['fileLifecycleClosed']> = async (fileName) => {
  const isOpen = () => allTabUris().some((uri) => uri.includes(fileName))
  await waitFor(() => !isOpen(), GRACE_MS)
  return { stillOpen: isOpen() }
}

export const fileLifecycleLsp: Probe<FileLifecycleProbes['fileLifecycleLsp']> = async (className) => {
  const { editor } = hook()
  const contentOk = (await waitFor(() => editor.getValue().includes(className), GRACE_MS)) === true
  const tabUri = activeTabUri()
  const model = editor.getModel()
  if (!model) return { error: 'no model after menu:file-open', tabUri }
  const uri = model.uri.toString()
  const positionInside = (text: string) => model.getPositionAt(model.getValue().indexOf(text) + 2)

  const { lineNumber, column } = positionInside('ttsBegin')
  const hover = await window.tarnForge.lsp.request('textDocument/hover', {
    textDocument: { uri },
    position: { line: lineNumber - 1, character: column - 1 },
  })

  editor.setPosition(positionInside('SalesTable salesTable'))
  editor.focus()
  await sleep(500)
  const record = { tabUri, modelUri: uri, contentOk, hover }
  const action = editor.getAction('xpp.goToDefinition')
  if (!action) return { ...record, hasAction: false, landed: null }
  await action.run()
  await sleep(1000)
  await waitFor(() => modelUri() !== uri, GRACE_MS)
  return { ...record, hasAction: true, landed: modelUri() }
}

const activeTabUri = () => hook().editorGroups.activeGroup().tabs.activeUri() ?? null
const allTabUris = () =>
  hook()
    .editorGroups.groups()
    .flatMap(({ tabs }) => tabs.uris())
const modelUri = () => hook().editor.getModel()?.uri.toString() ?? null
const isUntitled = (uri: string | null) => uri?.startsWith('untitled:')
const isTitleDirty = () => document.title.startsWith('●')
