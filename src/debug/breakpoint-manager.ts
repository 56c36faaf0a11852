import { createDebounce } from '@tarn-forge/common/debounce'
import { createLatest } from '@tarn-forge/common/latest'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { BreakpointsSnapshot, StoredBreakpoint } from '../../host/debug/channels'
import { bridge } from '../bridge'
import { listen } from '../dom/listen'
import type { TextModel } from '../editor/editor-types'
import { normalizeUri } from '../editor/file-uri'
import { trackLineMarkers } from '../editor/line-markers'
import type { FormerLines } from '../editor/moved-lines'
import type { Workbench } from '../workbench/workbench'
import { glyphClassesOf, hoverOf, mergeBreakpoints, newBreakpoint } from './breakpoint'

export type BreakpointManager = ReturnType<typeof createBreakpointManager>

type BreakpointList = readonly StoredBreakpoint[]

const BREAKPOINT_SYNC_DELAY_MS = 400
/** The host may be unable to read its breakpoints for a moment. */
const RETRY_DELAY_MS = 2000

/**
 * Owns a window's breakpoints, draws them, and keeps them in step with the host's store and the other windows.
 * Glyphs follow edits on their own; their lines are read back only when needed, never while typing.
 */
export function createBreakpointManager({
  monaco,
  documents,
  movedLines,
}: Pick<Workbench, 'monaco' | 'documents' | 'movedLines'>) {
  const files = new Map<string, BreakpointList>()
  /** The host's breakpoints as last loaded or sent, with their lines in the saved files. */
  let stored: BreakpointsSnapshot['files'] = {}
  /** False while `stored` may be outdated: a sync would then erase breakpoints that this window doesn't know. */
  let isLoaded = false
  /** The lines in the saved file, by id, of breakpoints that unsaved edits may have moved. */
  const savedLines = new Map<string, number>()
  /** The lines of the program that is being debugged. */
  let program: FormerLines | undefined
  const loads = createLatest()
  const delayedSync = createDebounce(() => void sync().catch(reportUnexpected), BREAKPOINT_SYNC_DELAY_MS)
  const retry = createDebounce(() => void sync().catch(reportUnexpected), RETRY_DELAY_MS)
  const otherWindows = new BroadcastChannel('tarn-forge.breakpoints')
  const markers = trackLineMarkers(monaco, documents, movedLines, {
    markersIn: listOf,
    decorationOf: (breakpoint) => ({
      glyphMarginClassName: glyphClassesOf(breakpoint),
      glyphMarginHoverMessage: { value: hoverOf(breakpoint) },
      // Its own lane keeps the glyph visible beside a bookmark.
      glyphMargin: { position: monaco.editor.GlyphMarginLane.Right },
    }),
    onSave: keepMoves,
    onDiscard: discardMoves,
  })

  documents.onRename(({ newUriOf }) => {
    for (const uri of [...files.keys()]) {
      const newUri = newUriOf(uri)
      if (newUri === undefined) continue
      const moved = currentList(uri)
      show(uri, [])
      show(newUri, moved)
      delayedSync.schedule()
    }
  })
  // Their lines can be those of a text that this window is still reading.
  otherWindows.onmessage = () => documents.waitForWrites().then(load).catch(reportUnexpected)
  listen(window, 'beforeunload', delayedSync.flush)
  void load()

  return {
    /** Sends the breakpoints to the host, for a program that was built from the present or an earlier text. */
    syncFor(lines: FormerLines) {
      program = lines
      for (const uri of files.keys())
        files.set(
          uri,
          currentList(uri).map((other) => inProgram(uri, other)),
        )
      return sync()
    },
    /** Breakpoints that are added from now on belong to this program. */
    setProgram(lines: FormerLines) {
      program = lines
    },
    /** Syncs now if a change is waiting for the delay. */
    flushSync: delayedSync.flush,

    toggle(model: TextModel, line: number) {
      if (!canHoldBreakpoint(model, line)) return
      const uri = model.uri.toString()
      const existing = breakpointAt(uri, line)
      if (existing) change(uri, (list) => list.filter((other) => other !== existing))
      else add(uri, line)
    },

    find: (model: TextModel, line: number) => breakpointAt(model.uri.toString(), line),

    /** Changes the line's breakpoint, after adding one if it has none. */
    update(model: TextModel, line: number, patch: Partial<StoredBreakpoint>) {
      if (!canHoldBreakpoint(model, line)) return
      const uri = model.uri.toString()
      const { id } = breakpointAt(uri, line) ?? add(uri, line)
      change(uri, (list) => list.map((other) => (other.id === id ? { ...other, ...patch } : other)))
    },

    enableAll: (enabled: boolean) => changeAll((list) => list.map((other) => ({ ...other, enabled }))),
    removeAll: () => changeAll(() => []),
  }

  function listOf(uri: string): BreakpointList {
    return files.get(uri) ?? []
  }

  function modelOf(uri: string) {
    return monaco.editor.getModels().find((model) => model.uri.toString() === uri)
  }

  function currentList(uri: string): BreakpointList {
    const model = modelOf(uri)
    if (!model || !files.has(uri)) return listOf(uri)
    const list = listOf(uri).map((breakpoint) => {
      const line = markers.currentLine(model, breakpoint)
      if (line === breakpoint.line) return breakpoint
      if (!savedLines.has(breakpoint.id)) savedLines.set(breakpoint.id, breakpoint.line)
      return { ...breakpoint, line }
    })
    files.set(uri, list)
    return list
  }

  /** The host keeps the lines of the saved files: other windows show those, and unsaved edits may be discarded. */
  function toStored(breakpoint: StoredBreakpoint): StoredBreakpoint {
    return { ...breakpoint, line: savedLines.get(breakpoint.id) ?? breakpoint.line }
  }

  function snapshot(): BreakpointsSnapshot {
    return {
      version: 1,
      files: Object.fromEntries([...files.keys()].map((uri) => [uri, currentList(uri).map(toStored)])),
    }
  }

  function breakpointAt(uri: string, line: number) {
    return currentList(uri).find((breakpoint) => breakpoint.line === line)
  }

  /** The program keeps its text while the breakpoints follow the edits. */
  function inProgram(uri: string, breakpoint: StoredBreakpoint): StoredBreakpoint {
    return program ? { ...breakpoint, programLine: program.toFormer(uri, breakpoint.line) } : breakpoint
  }

  function add(uri: string, line: number) {
    const breakpoint = inProgram(uri, newBreakpoint(line))
    savedLines.set(breakpoint.id, movedLines.savedLine(uri, line))
    change(uri, (list) => [...list, breakpoint].sort((a, b) => a.line - b.line))
    return breakpoint
  }

  function change(uri: string, edit: (list: BreakpointList) => BreakpointList) {
    show(uri, edit(currentList(uri)))
    delayedSync.schedule()
  }

  function changeAll(edit: (list: BreakpointList) => BreakpointList) {
    for (const uri of [...files.keys()]) change(uri, edit)
  }

  function show(uri: string, list: BreakpointList) {
    if (list.length > 0) files.set(uri, list)
    else files.delete(uri)
    const model = modelOf(uri)
    if (model) markers.draw(model)
  }

  function keepMoves(uri: string, toSavedLine: (line: number) => number) {
    for (const breakpoint of currentList(uri)) {
      const line = toSavedLine(breakpoint.line)
      if (line !== toStored(breakpoint).line) delayedSync.schedule()
      savedLines.set(breakpoint.id, line)
    }
    // The window closes right after the save if the user chose Save in its unsaved-changes prompt.
    delayedSync.flush()
  }

  function discardMoves(uri: string) {
    show(uri, listOf(uri).map(toStored))
  }

  /** Merges the host's breakpoints into this window's. Returns false if they could not be read. */
  async function load(): Promise<boolean> {
    const isCurrent = loads.begin()
    isLoaded = false
    const response = await bridge.debug.getBreakpoints().catch(reportUnexpected)
    if (!response?.ok) {
      retry.schedule()
      return false
    }
    const entries = Object.entries(response.snapshot.files)
    const loaded = Object.fromEntries(entries.map(([uri, list]) => [normalizeUri(uri), list]))
    for (const uri of new Set([...Object.keys(loaded), ...files.keys()])) {
      const local = currentList(uri)
      const merged = mergeBreakpoints(stored[uri] ?? [], local.map(toStored), loaded[uri] ?? [])
      const shown = merged.map((breakpoint) => {
        const { id, line } = breakpoint
        const ours = local.find((other) => other.id === id)
        if (ours && toStored(ours).line === line) return { ...breakpoint, line: ours.line }
        savedLines.set(id, line)
        return { ...breakpoint, line: movedLines.atPresentLine({ file: uri, line }).line }
      })
      show(uri, shown)
    }
    stored = loaded
    isLoaded = isCurrent()
    return true
  }

  async function sync() {
    while (!isLoaded) if (!(await load())) return
    const sent = snapshot()
    if (!(await bridge.debug.syncBreakpoints(sent)).ok) {
      // The host has breakpoints that this window hasn't loaded.
      isLoaded = false
      retry.schedule()
      return
    }
    stored = sent.files
    otherWindows.postMessage(null)
  }
}

/** Only files can have breakpoints. */
export function canHoldBreakpoint(model: TextModel, line: number): boolean {
  return !model.isDisposed() && model.uri.scheme === 'file' && line >= 1 && line <= model.getLineCount()
}
