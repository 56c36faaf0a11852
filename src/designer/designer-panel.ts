import './designer-panel.css'
import { canonicalFileUriKey } from '@tarn-forge/common/canonical-file-uri'
import { createDebounce } from '@tarn-forge/common/debounce'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { createLatest } from '@tarn-forge/common/latest'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { OpenedDesigner } from '../../host/designer/channels'
import type { LeaveQuestion } from '../../host/files/channels'
import { bridge } from '../bridge'
import { h } from '../dom/h'
import { keepFocusIn } from '../dom/keep-focus-in'
import { listen } from '../dom/listen'
import { dispatch } from '../dom/page-events'
import { fileUriToPath, normalizeUri, pathToFileUri } from '../editor/file-uri'
import type { Rename } from '../files/rename'
import { askAboutChanges, showSaveFailure } from '../files/saving'
import type { View } from '../layout/view'
import { showToast } from '../toast/toast'
import type { Workbench } from '../workbench/workbench'
import { isDesignablePath, relativeToRoot } from './designer-paths'
import {
  asRefusal,
  createPanelSession,
  type DesignerPanelSession,
  type Outcome,
  type SessionHost,
  stateOf,
} from './panel-session'
import { createSessionView, type SessionView } from './session-view'

export interface DesignerPanel extends View {
  /** Opens a file, given by its path relative to the metadata root. */
  openDesigner(relPath: string): Promise<void>
  /** Opens the file of an editor's document. */
  openDocument(uri: string): Promise<void>
}

const HINT = 'Open a table, enum, EDT or form and choose “Open Designer”.'

/** Several changes are often reported at once. */
const DISK_CHECK_DELAY_MS = 100

/** Shows one designer session at a time, and tracks the unsaved edits of those it showed before. */
export function createDesignerPanel({ layout, documents, saving, editorGroups }: Workbench): DesignerPanel {
  const element = h('div', { className: 'designer-panel', tabIndex: -1 })
  const latestOpen = createLatest()
  const labelOf = (uri: string) => editorGroups.labelOf(normalizeUri(uri))
  /** By file URI: the shown session, and earlier ones that were left with unsaved edits. */
  const sessions = new Map<string, DesignerPanelSession>()
  let shown: { uri: string; session: DesignerPanelSession; view: SessionView } | undefined
  /** Set while the panel says that an editor's unsaved text keeps this file from being opened. */
  let refusedOpen: { uri: string; relPath: string } | undefined

  const diskCheck = createDebounce(() => void followDisk().catch(reportUnexpected), DISK_CHECK_DELAY_MS)
  documents.onRename((rename) => void followRename(rename).catch(reportUnexpected))
  bridge.fsops.onChanged(diskCheck.schedule)
  listen(window, 'focus', diskCheck.schedule)
  // Warnings about names can come from an incomplete index.
  bridge.aot.onIndexed(diskCheck.schedule)
  // The element stays open, and the other folder can have one of the same name.
  bridge.context.onChanged(() => shown?.view.drawToolbar())
  documents.onDidChangeDirty(() => {
    if (refusedOpen && !editorConflict(refusedOpen.uri, refusedOpen.relPath)) showDesignerMessage(HINT)
  })

  showDesignerMessage(HINT)
  saving.addUnsavedWork(() => {
    shown?.view.commit()
    return [...sessions]
      .filter(([, session]) => session.isUnsaved())
      .map(([uri, { version, whenIdle, save, refusedValues }]) => ({
        name: labelOf(uri),
        uri,
        version: version(),
        whenIdle,
        async save(mayAsk) {
          const isSaved = await save({ mayAsk })
          const [refused] = refusedValues()
          if (isSaved && refused) showSaveFailure(labelOf(uri), refused.message)
        },
      }))
  })

  return {
    element,
    openDesigner: (relPath) => open(() => relPath),
    openDocument: (uri) =>
      open((root) => {
        const path = fileUriToPath(uri)
        if (!path)
          throw new Error('The designer needs a file-backed document (AxTable/AxEnum/AxEdt/AxForm XML).')
        const relPath = relativeToRoot(root, path)
        if (!relPath) throw new Error('The active file is not under the AOT root.')
        return relPath
      }),
  }

  function showDesignerMessage(text: string) {
    if (shown) {
      shown.view.commit()
      if (!shown.session.isUnsaved()) sessions.delete(shown.uri)
    }
    shown = undefined
    refusedOpen = undefined
    const message = h('p', { className: 'empty-message designer-message', role: 'status' }, text)
    keepFocusIn(element, () => element.replaceChildren(message))
  }

  async function open(findRelPath: (root: string) => string) {
    const isCurrent = latestOpen.begin()
    showDesignerMessage('Opening designer…')
    let isTyping = false
    const stopWatching = listen(window, 'keydown', () => (isTyping = true), true)
    try {
      const root = await bridge.aot.root()
      const relPath = findRelPath(root)
      if (!isDesignablePath(relPath))
        throw new Error(`No designer for ${relPath} — tables, enums, EDTs and forms only.`)
      // The URI is kept, because the session stays with this file when the root is switched.
      const uri = canonicalFileUriKey(pathToFileUri(`${root.replace(/[/\\]$/, '')}/${relPath}`))
      await saving.waitForSaves()
      const conflict = sessions.get(uri)?.isUnsaved() ? undefined : editorConflict(uri, relPath)
      if (conflict) {
        if (!isCurrent()) return
        showDesignerMessage(conflict)
        refusedOpen = { uri, relPath }
        return
      }
      await sessions.get(uri)?.whenIdle()
      const opened = await bridge.designer.open({ relPath })
      if (!opened.ok) throw new Error(opened.reason || 'The designer could not open this file.')
      if (!isCurrent()) return
      const view = showSession(uri, opened)
      // Its file may have changed in a way that it can't follow.
      if (stateOf(opened).dirty) diskCheck.schedule()
      layout.raisePanel()
      // Showing the tab has focused it, or something in it.
      const focused = document.activeElement
      if ((focused?.contains(element) || element.contains(focused)) && !isTyping) view.focus()
    } catch (error) {
      if (isCurrent()) showDesignerMessage(messageOf(error))
    } finally {
      stopWatching()
    }
  }

  /** Takes over what other programs and editors have changed in the shown element's file, or other windows in the session. */
  async function followDisk() {
    if (!shown || shown.session.isBusy()) return
    const { uri, session, view } = shown
    const version = session.version()
    const result = await bridge.designer.refresh({
      sessionId: session.sessionId,
      revision: stateOf(session.snapshot()).revision,
    })
    // An edit made meanwhile ends with a check of its own.
    if (!result.ok || shown?.session !== session || session.version() !== version) return
    const { reloaded, conflict } = result
    const isHidden = !view.element.checkVisibility()
    const undecided = (current: DesignerPanelSession) => stateOf(current.snapshot()).unrepeated?.length ?? 0
    const undecidedBefore = undecided(session)
    if (reloaded && reloaded.name === session.name && reloaded.kind === session.kind) {
      // What is being typed stays in its field.
      session.update(reloaded)
      view.draw()
    } else if (reloaded) {
      view.commit()
      // The response to what was still being typed has the same changes.
      if (session.isBusy()) return
      replaceView(view, uri, reloaded)
    }
    if (isHidden && undecided(shown.session) > undecidedBefore)
      showToast(
        `some of your edits of ${session.name} don't fit its changed file; the designer lists them`,
        'error',
      )
    if (shown.session.conflict === conflict) return
    shown.session.conflict = conflict
    shown.view.draw()
    // While the user types XML, Auto Save often writes a text that can't be loaded yet.
    const isInEditor = documents.all().some((model) => canonicalFileUriKey(model.uri.toString()) === uri)
    if (conflict && shown.session.isUnsaved() && isHidden && !isInEditor) showToast(conflict, 'error')
  }

  /** The host has moved the sessions of a renamed file or folder, with their unsaved edits, to the new name. */
  async function followRename({ newUriOf }: Rename) {
    for (const [uri, session] of [...sessions]) {
      const newUri = newUriOf(uri)
      if (newUri === undefined) continue
      const movedUri = canonicalFileUriKey(newUri)
      sessions.delete(uri)
      sessions.set(movedUri, session)
      if (shown?.session !== session) continue
      shown.uri = movedUri
      shown.view.commit()
      await showUnderNewName(session, movedUri)
    }
  }

  async function showUnderNewName(session: DesignerPanelSession, uri: string) {
    const relPath = relativeToRoot(await bridge.aot.root(), fileUriToPath(uri) ?? '')
    if (!relPath || !isDesignablePath(relPath)) return
    for (;;) {
      await session.whenIdle()
      const version = session.version()
      const opened = await bridge.designer.open({ relPath })
      if (!opened.ok || shown?.session !== session) return
      // Otherwise an edit made meanwhile would be missing.
      if (session.version() === version) return replaceView(shown.view, uri, opened)
    }
  }

  /** Keeps the selection and the focus. */
  function replaceView(view: SessionView, uri: string, opened: OpenedDesigner) {
    const hadFocus = view.element.contains(document.activeElement)
    const newView = showSession(uri, opened, view.selectedNodeId())
    newView.revealSelected()
    if (hadFocus) newView.focus()
  }

  function showSession(uri: string, opened: OpenedDesigner, nodeId?: string) {
    const host: SessionHost = {
      // The host checks that editors can add the changes to the text that they haven't saved.
      beforeSave: () => (window as LeaveQuestion).__tarnForgeKeepUnsaved?.(),
      mayWrite: (mayAsk) => saving.consent.mayWrite(uri, labelOf(uri), mayAsk),
      onSaved() {
        documents.refresh()
        dispatch('xpp:aot-reload')
      },
      onSettled: (outcome) => report(uri, session, outcome),
    }
    const session = createPanelSession(opened, host, sessions.get(uri)?.refusedValues())
    const folder = () => editorGroups.tabLabel(normalizeUri(shown?.uri ?? uri))[1]
    const view = createSessionView(session, { close: () => close(uri, session), folder }, nodeId)
    sessions.set(uri, session)
    shown = { uri, session, view }
    element.replaceChildren(view.element)
    view.draw()
    return view
  }

  function report(uri: string, session: DesignerPanelSession, outcome: Outcome) {
    const view = shown?.session === session ? shown.view : undefined
    view?.draw(outcome)
    if (session.conflict && !session.isUnsaved()) diskCheck.schedule()
    const { failure } = outcome
    if (!failure || view?.element.checkVisibility()) return
    if (failure.request === 'save') showSaveFailure(labelOf(uri), failure.reason)
    else showToast(failure.reason, 'error')
  }

  /** Returns a message if an editor has unsaved text of the file. */
  function editorConflict(uri: string, relPath: string) {
    if (!documents.dirtyModels().some((model) => canonicalFileUriKey(model.uri.toString()) === uri)) return
    return `${relPath} has unsaved editor changes — save or revert the editor buffer before designing.`
  }

  /** Returns whether the session stays open with its unsaved edits when this window closes it. */
  async function isKeptByOtherWindow({ sessionId, snapshot, refusedValues }: DesignerPanelSession) {
    if (refusedValues().length > 0) return false
    const { revision } = stateOf(snapshot())
    const result = await bridge.designer.refresh({ sessionId, revision }).catch(asRefusal)
    return result.ok && result.isKeptByOtherWindow === true
  }

  async function close(uri: string, session: DesignerPanelSession) {
    await session.whenIdle()
    if (session.isUnsaved() && !(await isKeptByOtherWindow(session))) {
      const answer = await askAboutChanges(labelOf(uri))
      if (answer === 'cancel') return
      if (answer === 'save') {
        const isSaved = await session.save({ restoreFile: true })
        if (!isSaved || session.isUnsaved()) return
      }
    }
    await bridge.designer.close({ sessionId: session.sessionId })
    if (sessions.get(uri) === session) sessions.delete(uri)
    saving.consent.forget(uri)
    if (shown?.session !== session) return
    const hadFocus = element.contains(document.activeElement)
    showDesignerMessage('Designer closed.')
    if (hadFocus) editorGroups.activeEditor().focus()
  }
}
