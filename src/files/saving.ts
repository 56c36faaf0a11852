import { messageOf } from '@tarn-forge/common/ipc-result'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { listNames } from '@tarn-forge/common/truncate'
import type * as Monaco from 'monaco-editor/editor.js'
import { bridge } from '../bridge'
import { dispatch } from '../dom/page-events'
import type { EditorGroups } from '../editor/editor-groups'
import type { TextModel } from '../editor/editor-types'
import { fileBaseName, fileUriToPath, isSameUri, languageIdForFile, pathToFileUri } from '../editor/file-uri'
import { withoutUnopened } from '../language/unopened-environment'
import { showToast } from '../toast/toast'
import { type Documents, hasFile, type SaveOptions } from './documents'
import type { FileOpener } from './file-opener'
import { createMethodMover } from './method-mover'
import { createWriteConsent } from './write-consent'

export interface SavingHost {
  monaco: typeof Monaco
  editorGroups: EditorGroups
  opener: Pick<FileOpener, 'openInTab' | 'documentPath'>
}

/** Edits that are held outside the text documents, such as a designer session. */
export interface UnsavedWork {
  /** The file name shown in the question. */
  name: string
  uri: string
  /** Changes with every edit. */
  version: number
  /** Resolves when the edits and saves that have begun have ended. */
  whenIdle?(): Promise<unknown>
  /**
   * Reports its own failure to the user. The work then stays listed, which keeps the window open. It asks for the
   * consent of `Saving` before it writes.
   */
  save(mayAsk: boolean): Promise<unknown>
}

/** The interactive save commands. Failures are shown to the user, and the text stays in the editor. */
export interface Saving {
  /** Saves the document if it is unsaved, using `saveAs` if it has no file. Returns false if canceled or failed. */
  save(model: TextModel): Promise<boolean>
  /** Asks for a path, writes the text there and replaces the document with the new file. */
  saveAs(model: TextModel): Promise<boolean>
  /**
   * Saves all dirty documents and other unsaved work, continuing after failures. Returns the number saved. It doesn't
   * bring back deleted files, but names them to the user.
   */
  saveAll(): Promise<number>
  /**
   * Does the same for a tool that works with the open metadata folder. It leaves out documents that were never saved and
   * the elements of other environments. Without `mayAsk`, files that need the user's consent stay unsaved, too: the
   * question of a build would take the focus from someone who is typing, perhaps in another window.
   */
  saveFiles(mayAsk: boolean): Promise<number>
  /** What every save of a file asks first, also those of designers and Auto Save. */
  consent: ReturnType<typeof createWriteConsent>
  /**
   * Resolves when the saves that have begun have ended, or after a second. Call it before you ask about unsaved text, or
   * warn of it.
   */
  waitForSaves(): Promise<void>
  /** The names of files with unsaved text or other unsaved work. */
  unsavedNames(): string[]
  /** The full paths of the files that `saveFiles` would save. */
  unsavedPaths(): Promise<string[]>
  /** Asks whether to save a dirty document. Returns false if its tab must stay open. */
  mayClose(uri: string): Promise<boolean>
  /** Asks whether to save all dirty documents. Returns false if the page must stay open. */
  mayLeave(): Promise<boolean>
  /** Returns a value that changes with every unsaved edit. */
  unsavedState(): string
  /** Includes other work in `saveAll` and in the question of `mayLeave`. `list` returns what is unsaved at that moment. */
  addUnsavedWork(list: () => UnsavedWork[]): void
}

/** If a save hangs, the user is asked after this time. */
const SAVES_TIMEOUT_MS = 1000

const CLOSE_BUTTONS = ['Save', "Don't Save", 'Cancel']

export function createSaving(documents: Documents, { monaco, editorGroups, opener }: SavingHost): Saving {
  const unsavedWorkSources: (() => UnsavedWork[])[] = []
  const consent = createWriteConsent()
  monaco.editor.onWillDisposeModel(({ uri }) => consent.forget(uri.toString()))
  const { moveTypedMethods, wasEdited } = createMethodMover(monaco, documents, editorGroups)
  const labelOf = (model: TextModel) => editorGroups.labelOf(documents.latest(model).uri.toString())
  const saveOne = (model: TextModel, options: SaveOptions, mayAsk = true) =>
    hasFile(model) ? saveFile(model, options, mayAsk) : saveAs(model)
  /** These may still be moving methods, before they write. */
  const runningSaves = new Set<Promise<unknown>>()
  const saving: Saving = {
    save: (given) =>
      track(async () => {
        const model = await prepare(given)
        const isUnsaved = documents.isUriDirty(model.uri.toString()) || documents.isDeleted(model)
        return !isUnsaved || saveOne(model, { restoreFile: true })
      }),
    saveAs: (model) => saveAs(model),

    saveAll: () => track(() => saveUnsaved(async (files) => files, true)),
    saveFiles: (mayAsk) => track(() => saveUnsaved(toolFiles, mayAsk)),
    async waitForSaves() {
      const others = otherUnsavedWork().map(({ whenIdle }) => whenIdle?.())
      await Promise.race([
        Promise.allSettled([...runningSaves, documents.waitForWrites(), ...others]),
        new Promise((resolve) => setTimeout(resolve, SAVES_TIMEOUT_MS)),
      ])
    },
    consent,

    async mayClose(uri) {
      await saving.waitForSaves()
      const model = monaco.editor.getModel(monaco.Uri.parse(uri))
      if (!model || !documents.isUriDirty(uri)) return true
      const answer = await askAboutChanges(editorGroups.labelOf(uri))
      if (answer !== 'save') return answer === 'discard'
      if (!hasFile(model)) return saveAs(model, { closing: true })
      do {
        if (!(await saveFile(model, { restoreFile: true }))) return false
      } while (documents.isUriDirty(uri))
      return true
    },

    async mayLeave() {
      await saving.waitForSaves()
      const [name, ...others] = unsavedNames()
      if (name === undefined) return true
      const answer = await askAboutChanges(others.length === 0 ? name : `${others.length + 1} files`)
      if (answer !== 'save') return answer === 'discard'
      await saveEach(documents.dirtyModels(), { restoreFile: true })
      return unsavedNames().length === 0
    },

    unsavedState: () =>
      [
        ...documents.dirtyModels().map((model) => `${model.id}@${model.getVersionId()}`),
        ...otherUnsavedWork().map(({ name, version }) => `${name}@${version}`),
      ].join(),

    unsavedNames,
    async unsavedPaths() {
      const files = await toolFiles([...documents.dirtyModels(), ...otherUnsavedWork()])
      return files.flatMap(({ uri }) => fileUriToPath(uri.toString()) ?? [])
    },
    addUnsavedWork: (list) => void unsavedWorkSources.push(list),
  }
  return saving

  function track<T>(save: () => Promise<T>): Promise<T> {
    const running = save().finally(() => runningSaves.delete(running))
    runningSaves.add(running)
    return running
  }

  /** `choose` returns the files to save of the given ones. */
  async function saveUnsaved(choose: typeof toolFiles, mayAsk: boolean) {
    // Auto Save leaves typed methods where they are, so saved documents can have some, too.
    for (const model of await choose(documents.all().filter(wasEdited))) await prepare(model)
    const models = await choose(documents.dirtyModels())
    const deleted = models.filter(documents.wouldRestoreFile)
    if (deleted.length > 0) {
      const names = listNames(deleted.map(labelOf))
      showToast(`not saved, because the file was deleted: ${names}. Save creates it again`, 'error')
    }
    return saveEach(
      models.filter((model) => !deleted.includes(model)),
      {},
      mayAsk,
      await choose(otherUnsavedWork()),
    )
  }

  /** Moves typed methods. Returns the document to save, which is another one if the file was renamed meanwhile. */
  async function prepare(model: TextModel): Promise<TextModel> {
    await moveTypedMethods(model)
    const latest = documents.latest(model)
    return latest === model ? model : prepare(latest)
  }

  async function saveEach(
    models: TextModel[],
    options: SaveOptions,
    mayAsk = true,
    others = otherUnsavedWork(),
  ) {
    let saved = 0
    for (const listed of models) {
      const model = documents.latest(listed)
      // It may have been closed while the Save As dialog for an earlier document was open.
      if (!model.isDisposed() && (await saveOne(model, options, mayAsk))) saved++
    }
    const countOthers = () => otherUnsavedWork().length
    const before = countOthers()
    for (const work of others) await work.save(mayAsk)
    return saved + Math.max(0, before - countOthers())
  }

  function otherUnsavedWork() {
    return unsavedWorkSources.flatMap((list) => list())
  }

  /** Returns those that a tool reads which works with the open metadata folder. */
  function toolFiles<File extends { uri: Monaco.Uri | string }>(files: File[]): Promise<File[]> {
    return withoutUnopened(files.filter(hasFile))
  }

  function unsavedNames() {
    return [...documents.dirtyModels().map(labelOf), ...otherUnsavedWork().map(({ name }) => name)]
  }

  async function saveFile(model: TextModel, options: SaveOptions, mayAsk = true) {
    if (!(await consent.mayWrite(model.uri.toString(), labelOf(model), mayAsk))) return false
    try {
      await documents.saveEditorModel(model, options)
      return true
    } catch (error) {
      showSaveFailure(labelOf(model), error)
      return false
    }
  }

  /** With `closing`, the chosen file isn't opened. */
  async function saveAs(model: TextModel, { closing = false } = {}) {
    const chosenPath = await bridge.files.saveAsDialog(proposedName(model))
    if (!chosenPath) return false
    const path = await opener.documentPath(chosenPath)
    // The dialog has already confirmed overwriting an existing file.
    const isOwnFile = isSameUri(pathToFileUri(path), model.uri.toString())
    const saved = await (isOwnFile ? saveFile(model, { overwrite: true }) : moveTo(path, model, closing))
    if (saved) rememberFile(path)
    return saved
  }

  async function moveTo(path: string, model: TextModel, closing: boolean) {
    const uri = pathToFileUri(path)
    if (!(await consent.mayWrite(uri, fileBaseName(path), true))) return false
    try {
      let version: number
      do {
        version = model.getVersionId()
        await bridge.file.save(uri, model.getValue())
      } while (model.getVersionId() !== version) // write again if it was edited during the save
    } catch (error) {
      showSaveFailure(fileBaseName(path), error)
      return false
    }
    documents.notifyWritten(uri, model.getValue())
    const oldUri = model.uri.toString()
    if (closing) for (const tabs of tabStripsOf(oldUri)) tabs.close(oldUri)
    else {
      const document = [uri, fileBaseName(path), model.getValue(), languageIdForFile(path)] as const
      const isActive = editorGroups.activeEditor().getModel() === model
      editorGroups.replaceDocument(oldUri, ...document)
      if (isActive) opener.openInTab(...document)
    }
    dispatch('xpp:aot-reload')
    return true
  }

  function tabStripsOf(uri: string) {
    return editorGroups
      .groups()
      .map(({ tabs }) => tabs)
      .filter((tabs) => tabs.uris().includes(uri))
  }
}

export function showSaveFailure(name: string, error: unknown): void {
  const reason = messageOf(error)
  const shortReason = reason.startsWith(`${name} `) ? `it${reason.slice(name.length)}` : reason
  showToast(`could not save ${name}: ${shortReason}`, 'error')
}

/** Adds the file to Open Recent. */
export function rememberFile(path: string): void {
  bridge.workspace.addRecent(path, 'file').catch(reportUnexpected)
}

/** `detail` tells what happens without a save. */
export async function askAboutChanges(
  what: string,
  detail = "Your changes will be lost if you don't save them.",
): Promise<'save' | 'discard' | 'cancel'> {
  const pressed = await bridge.files.confirm({
    message: `Do you want to save the changes you made to ${what}?`,
    detail,
    buttons: CLOSE_BUTTONS,
  })
  return (['save', 'discard'] as const)[pressed] ?? 'cancel'
}

/** Returns the default for Save As: the full path of an existing file, so that the dialog starts in its folder. */
function proposedName(model: TextModel): string {
  if (hasFile(model)) return fileUriToPath(model.uri.toString()) ?? fileBaseName(model.uri.path)
  const name = fileBaseName(model.uri.path)
  return model.uri.scheme === 'file' ? name : `${name}.xpp`
}
