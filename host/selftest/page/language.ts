/*
 * Tests hover, go to definition and diagnostics on an X++ sample and on XML element files. Models
 * are found or created by URI, and those created or opened here are attached to the language
 * features before anything is asked about them. Go to definition works on the editor's current
 * model and cursor, so both must be set, and the editor focused, before the action runs. Where it
 * landed is then read back from the same editor.
 */
import type { TextModel } from '../../../src/editor/editor-types'
import type { Probe } from '../probe-types'
import type { LanguageProbes } from '../records/language'
import {
  findModel,
  findOrCreateModel,
  GO_TO_DEFINITION,
  goToDefinition,
  positionIn,
  requestAt,
  shownUri,
  uriUnderRoot,
} from './editor-models'
import { byId, hook, sleep, waitFor } from './page-access'

const EDT_FILE = 'ApplicationSuite/Foundation/AxEdt/SalesId.xml'
const HOVER_SAMPLE = `class SelfTestHover
{
    void run()
    {
        ttsBegin;
        ttsCommit;
    }
}
`
const DIAGNOSTICS_TIMEOUT_MS = 8000

export const definitionProbe: Probe<LanguageProbes['definitionProbe']> = async () => {
  const { editor } = hook()
  const sample =
    findModel('file:///sample.xpp') ??
    attach(findOrCreateModel('file:///selftest-sample.xpp', HOVER_SAMPLE, 'xpp'))
  const hoverOnTtsBegin = await requestAt('textDocument/hover', sample, positionIn(sample, 'ttsBegin'))
  const { modelTypes } = await window.tarnForge.aot.summary()
  await sleep(500)
  const statusBarText = byId('statusbar')?.textContent ?? ''

  const edt = await openElementFile(EDT_FILE)
  const tag = '<ReferenceTable>'
  // The position starts two characters into the tag, and adding the tag's length of 16 carries it
  // past the end. With the tag at offset 100, the cursor is at 118, two characters into the name
  // that starts at 116.
  const position = positionIn(edt, tag).delta(0, tag.length)
  editor.setModel(edt)
  editor.setPosition(position)
  editor.focus()
  await sleep(800)
  // The server is asked directly while the cursor is still at the origin, so the record separates
  // its answer from what the editor's action made of it.
  const directLspResult = await requestAt('textDocument/definition', edt, position)
  if (!(await goToDefinition(800))) return { error: `${GO_TO_DEFINITION} not registered` }
  return {
    hoverOnTtsBegin,
    treeModelCount: new Set(modelTypes.map(({ model }) => model)).size,
    statusBarText,
    invokedOn: `SalesTable inside ${tag} of ${EDT_FILE}`,
    directLspResult,
    landedModel: shownUri(),
    isOnName: isOnElementName(),
    landedPosition: String(editor.getPosition()),
  }
}

export const cdataProbe: Probe<LanguageProbes['cdataProbe']> = async (fixture, brokenLines) => {
  const { editor } = hook()
  const { languageFeatures } = (await window.tarnForge.status.get()).lsp
  const model = await openElementFile(fixture)
  editor.setModel(model)
  const marker = await waitFor(() => {
    const markers = markersOf(model)
    return markers.find(({ startLineNumber }) => brokenLines.includes(startLineNumber)) ?? markers[0]
  }, DIAGNOSTICS_TIMEOUT_MS)

  editor.setPosition(positionIn(model, 'SalesTable salesTable'))
  editor.focus()
  await sleep(500)
  const hasAction = await goToDefinition(1000)
  const landed = hasAction ? shownUri() : null
  const isOnName = isOnElementName()

  let edt = findModel(await uriUnderRoot(EDT_FILE))
  // Only a file opened just now needs the extra time for its markers to arrive.
  if (!edt) {
    edt = await openElementFile(EDT_FILE)
    await sleep(1200)
  }
  return {
    languageFeatures,
    marker: marker && {
      line: marker.startLineNumber,
      message: marker.message.slice(0, 80),
      source: marker.source,
    },
    markerCount: markersOf(model).length,
    hasAction,
    landed,
    isOnName,
    edtMarkers: markersOf(edt).length,
  }
}

/** The element's own name is in the first `<Name>` of its file. */
function isOnElementName(): boolean {
  const { editor } = hook()
  const [model, position] = [editor.getModel(), editor.getPosition()]
  // The lookbehind keeps the tag out of the match, so the range covers the name alone, and the
  // limit of 1 stops at the first hit. Without a model or a match, the name is undefined and the
  // result false.
  const [name] = model?.findMatches('(?<=<Name>)[^<]+', false, true, true, null, false, 1) ?? []
  return Boolean(name && position && name.range.containsPosition(position))
}

async function openElementFile(relPath: string) {
  const [uri, text] = await Promise.all([uriUnderRoot(relPath), window.tarnForge.aot.readFile(relPath)])
  return attach(findOrCreateModel(uri, text, 'xml'))
}

function attach(model: TextModel) {
  const { editorApi, attachDocument } = hook()
  attachDocument(editorApi, model, model.uri.toString())
  return model
}

function markersOf(model: TextModel) {
  return hook().editorApi.editor.getModelMarkers({ resource: model.uri })
}
