/*
 * Keeps one Monaco text model per open document and pushes each document's label and its dirty and
 * deleted marks to the tab strips. State is keyed by URI, and only `add` normalizes it, so the
 * other methods need the URI that `add` returned. `strips()` is asked anew for each update. Labels
 * are computed from all documents together, so a change to one of them or to the open folders
 * relabels every tab.
 */
import type * as Monaco from 'monaco-editor/editor.js'
import type { TextModel } from './editor-types'
import { fileUriToPath, normalizeUri } from './file-uri'
import { measureLongLines } from './long-lines'
import type { TabLabel, TabStrip } from './tab-strip'
import { distinguishingFolder, locationOutside, pathParts, uriLabelParts } from './uri-label'

/** A new document: its URI, the name on its tab, its text and its language. */
export type NewDocument = [uri: string, label: string, text: string, languageId: string]

/** The text models of all tabs, and what the tabs show of their documents. */
export function createOpenDocuments(
  monaco: typeof Monaco,
  { strips, onOpened }: { strips(): TabStrip[]; onOpened(model: TextModel): void },
) {
  const models = new Map<string, TextModel>()
  const labels = new Map<string, string>()
  const dirty = new Set<string>()
  const deleted = new Set<string>()
  let openFolders: readonly string[] = []

  return {
    model: (uri: string) => models.get(uri),
    isDirty: (uri: string) => dirty.has(uri),

    /** Returns the normalized URI. A document that is open already keeps its text. */
    add(...[givenUri, label, text, languageId]: NewDocument): string {
      const uri = normalizeUri(givenUri)
      // Also replaces the label of a document that is already open, whereas its text and language
      // stay.
      labels.set(uri, label)
      updateLabels()
      if (!models.has(uri)) {
        const resource = monaco.Uri.parse(uri)
        // Monaco throws if a second model is created for the same URI, so an existing one is
        // adopted.
        const model =
          monaco.editor.getModel(resource) ?? monaco.editor.createModel(text, languageId, resource)
        measureLongLines(model)
        models.set(uri, model)
        onOpened(model)
      }
      return uri
    },

    release(uri: string) {
      models.get(uri)?.dispose()
      models.delete(uri)
      labels.delete(uri)
      // Must follow the removal of the label, so that this document no longer counts as a namesake
      // of the remaining ones.
      updateLabels()
      dirty.delete(uri)
      deleted.delete(uri)
    },

    tabLabel,
    labelOf(uri: string) {
      const [name, folder] = tabLabel(uri)
      return folder ? `${name} (${folder})` : name
    },

    setOpenFolders(folders: readonly string[]) {
      openFolders = folders
      updateLabels()
    },

    setDirty: (uri: string, isDirty: boolean) => mark(dirty, uri, isDirty),
    setDeleted: (uri: string, isDeleted: boolean) => mark(deleted, uri, isDeleted),
    updateTabState,
  }

  function mark(marked: Set<string>, uri: string, isMarked: boolean) {
    if (isMarked) marked.add(uri)
    else marked.delete(uri)
    for (const tabs of strips()) updateTabState(uri, tabs)
  }

  function updateTabState(uri: string, tabs: TabStrip) {
    tabs.setDirty(uri, dirty.has(uri))
    tabs.setDeleted(uri, deleted.has(uri))
  }

  function updateLabels() {
    for (const tabs of strips()) for (const uri of tabs.uris()) tabs.setLabel(uri, ...tabLabel(uri))
  }

  function tabLabel(uri: string): TabLabel {
    const label = labels.get(uri) ?? uriLabelParts(uri).label
    const location = locationOf(uri)
    // Documents with different locations are already told apart by these, so only those with equal
    // ones, including "", are compared.
    const namesakes = [...labels.keys()].filter(
      (other) => other !== uri && labels.get(other) === label && locationOf(other) === location,
    )
    const folder = distinguishingFolder(uri, namesakes)
    // With both, the location is made as deep as the distinguishing folder: if that has two parts,
    // `innermost` is 2 instead of 1.
    return [label, location && folder ? locationOf(uri, pathParts(folder).length) : location || folder]
  }

  /** Returns "" for a document from an open folder. */
  function locationOf(uri: string, innermost = 1): string {
    // A URI without a file path gives "", too.
    const path = fileUriToPath(uri)
    const folder = path && locationOutside(pathParts(path).slice(0, -1), openFolders, innermost)
    return folder ? folder.join('/') : ''
  }
}
