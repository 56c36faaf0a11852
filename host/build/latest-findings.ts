import { stat } from 'node:fs/promises'
import { join, relative, resolve } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import type { ChangedLines } from '@tarn-forge/common/changed-lines'
import { createTaskQueue } from '@tarn-forge/common/task-queue'
import { textHash } from '@tarn-forge/common/text-hash'
import { isSamePath } from '../disk/inside'
import { readTextFile } from '../disk/text-file'
import { pathAfterRename } from '../explorer/renamed-path'
import type { RunTextTask } from '../text-tasks/text-tasks'
import type { BuildDiagnostic, BuildFindings, BuildTask } from './channels'
import { distinctTasks } from './findings'
import { moveLine } from './move-line'

/** What a tool has reported in one package. */
export interface ToolReport {
  /** The metadata root that was built, as an absolute path. */
  root: string
  module: string
  source: string
  diagnostics: BuildDiagnostic[]
  tasks?: BuildTask[]
  /** The texts in which the tool has counted the lines, by file URI. */
  texts: ReadonlyMap<string, string>
  /** Whether an earlier finding of any tool in this package stays. Unless given, those of `source` go. */
  stays?(finding: EarlierFinding): boolean
}

export interface EarlierFinding {
  source: string
  isError: boolean
  /** The source file's path relative to the package, with "/"; undefined without one. */
  path: string | undefined
}

/** A source file with findings, whose lines are those of `text`. */
interface SourceFile {
  text: string
  textHash: string
  /** Changes with every write; null if the file is gone. */
  version?: string | null
  /** How the file differs from `text` now. */
  changes: ChangedLines[]
  /** The `textHash` of the file's present text. */
  hash: string
}

type FoundTask = BuildTask & { module: string }

/** The findings in one metadata folder. */
interface Folder {
  diagnostics: BuildDiagnostic[]
  tasks: FoundTask[]
  files: Map<string, SourceFile>
}

export type LatestFindings = ReturnType<typeof createLatestFindings>

/** Reading thousands of files one after another would take several times as long. */
const FILES_AT_ONCE = 32

/**
 * Knows the findings of the last build of each package, so that a build of another one, a cancelled or an incremental
 * one leaves the list on which the developer works. They follow the files, whoever changes them.
 */
export function createLatestFindings(runTextTask: RunTextTask) {
  const folders = new Map<string, Folder>()
  const keyOf = (root: string) =>
    [...folders.keys()].find((known) => isSamePath(known, root)) ?? resolve(root)
  /** The files change while they are read, and one report comes after the other. */
  const enqueue = createTaskQueue()

  return {
    /** Call this when a tool has run to its end. */
    replace: (report: ToolReport) =>
      enqueue(async () => {
        const root = keyOf(report.root)
        const former = folders.get(root) ?? { diagnostics: [], tasks: [], files: new Map() }
        const merged = merge(await countIn(report.texts, former), { ...report, root })
        await readAgain(merged.files)
        folders.set(root, merged)
      }),

    /**
     * Compares the files in the folder with what was found in them. Returns the URIs of those that have changed. With
     * `changed`, only those files and what is in those folders can have changed.
     */
    refresh: (root: string, changed?: readonly string[]) =>
      enqueue(async () => {
        const files = folders.get(keyOf(root))?.files ?? new Map<string, SourceFile>()
        return readAgain(changed ? filesNamed(changed, files) : files)
      }),

    /** Moves the findings along with a renamed file or folder. Returns the old and the new URIs of the files. */
    rename: (from: string, to: string) =>
      enqueue(() => [...folders.values()].flatMap((folder) => renameIn(folder, from, to))),

    /** Returns what was found below the metadata root or in some of its files, except in files that are gone. */
    in(root: string, uris?: ReadonlySet<string>): BuildFindings {
      const { diagnostics, tasks, files } = folders.get(keyOf(root)) ?? {
        diagnostics: [],
        tasks: [],
        files: new Map<string, SourceFile>(),
      }
      function present<Finding extends BuildTask>(finding: Finding): Finding[] {
        const { file = '', line } = finding
        if (uris?.has(file) === false) return []
        const source = files.get(file)
        if (!source) return [finding]
        if (source.version === null) return []
        const { hash, textHash, changes } = source
        if (!line || hash === textHash) return [{ ...finding, textHash: hash }]
        return [{ ...finding, line: moveLine(changes, line), textHash: hash, found: { line, textHash } }]
      }
      return {
        diagnostics: diagnostics.flatMap(present),
        tasks: distinctTasks(tasks.flatMap(present)).map(({ module: _, ...task }) => task),
      }
    },
  }

  /** Returns the findings with the lines of the texts that a tool has read since. */
  async function countIn(texts: ReadonlyMap<string, string>, folder: Folder): Promise<Folder> {
    const changes = new Map<string, ChangedLines[]>()
    for (const [file, { text }] of folder.files) {
      const newText = texts.get(file)
      if (newText !== undefined && newText !== text)
        changes.set(file, await runTextTask('compareLines', text, newText))
    }
    const counted = <Finding extends BuildTask>(finding: Finding): Finding => {
      const moved = finding.line && changes.get(finding.file ?? '')
      return moved ? { ...finding, line: moveLine(moved, finding.line!) } : finding
    }
    return { ...folder, diagnostics: folder.diagnostics.map(counted), tasks: folder.tasks.map(counted) }
  }

  /** Returns the URIs of the files that have changed. */
  async function readAgain(files: Iterable<[string, SourceFile]>): Promise<string[]> {
    const all = [...files]
    const changed: string[] = []
    for (let start = 0; start < all.length; start += FILES_AT_ONCE)
      await Promise.all(
        all.slice(start, start + FILES_AT_ONCE).map(async ([file, source]) => {
          if (await readFileAgain(fileURLToPath(file), source)) changed.push(file)
        }),
      )
    return changed
  }

  async function readFileAgain(path: string, source: SourceFile): Promise<boolean> {
    const version = await stat(path).then(
      ({ mtimeMs, size }) => `${mtimeMs} ${size}`,
      () => null,
    )
    if (version === source.version) return false
    const isBack = source.version === null
    source.version = version
    if (version === null) return true
    const text = await readTextFile(path).catch(() => null)
    if (text === null) {
      // Another program may be writing it. It is read again with the next change.
      source.version = undefined
      return isBack
    }
    const hash = textHash(text)
    if (hash === source.hash) return isBack
    source.changes = await runTextTask('compareLines', source.text, text)
    source.hash = hash
    return true
  }
}

function merge(
  former: Folder,
  { root, module, source, texts, stays = (earlier) => earlier.source !== source, ...report }: ToolReport,
): Folder {
  const { diagnostics: found, tasks: foundTasks = [] } = report
  // A tool that reports something in a file has read it again.
  const readFiles = new Set([...found, ...foundTasks].map(({ file }) => file))
  function remains(finding: FoundTask & { severity?: string }, foundBy: string) {
    if (finding.module !== module) return true
    if (foundBy === source && readFiles.has(finding.file)) return false
    const path = pathInPackage(finding.file, join(root, module))
    return stays({ source: foundBy, isError: finding.severity === 'error', path })
  }
  const diagnostics = [...former.diagnostics.filter((finding) => remains(finding, finding.source)), ...found]
  const tasks = [
    // Only the compiler reports tasks.
    ...former.tasks.filter((task) => remains(task, 'xppc')),
    ...foundTasks.map((task) => ({ ...task, module })),
  ]
  const files = new Map<string, SourceFile>()
  for (const { file } of [...diagnostics, ...tasks]) {
    if (!file?.startsWith('file:') || files.has(file)) continue
    const text = texts.get(file)
    const known = former.files.get(file)
    if (text === undefined && known) files.set(file, known)
    else {
      const hash = textHash(text ?? '')
      files.set(file, { text: text ?? '', textHash: hash, changes: [], hash })
    }
  }
  return { diagnostics, tasks, files }
}

function renameIn(folder: Folder, from: string, to: string): string[] {
  const renamed = new Map<string, string>()
  for (const [file, source] of [...folder.files]) {
    const newPath = pathAfterRename({ from, to }, fileURLToPath(file))
    if (newPath === null) continue
    const newFile = pathToFileURL(newPath).href
    renamed.set(file, newFile)
    folder.files.delete(file)
    folder.files.set(newFile, source)
  }
  const follow = <Finding extends BuildTask>(finding: Finding): Finding => {
    const file = renamed.get(finding.file ?? '')
    return file ? { ...finding, file } : finding
  }
  folder.diagnostics = folder.diagnostics.map(follow)
  folder.tasks = folder.tasks.map(follow)
  return [...renamed].flat()
}

/**
 * Returns the files that can be one of the paths or in it, and those that couldn't be read. Names decide, since a file in
 * a linked package or model has several paths.
 */
function filesNamed(paths: readonly string[], files: Map<string, SourceFile>): [string, SourceFile][] {
  const segmentsOf = (uri: string) => uri.toLowerCase().split('/')
  const names = new Set(paths.map((path) => segmentsOf(pathToFileURL(path).href).at(-1)!))
  return [...files].filter(
    ([file, { version }]) => version === undefined || segmentsOf(file).some((name) => names.has(name)),
  )
}

function pathInPackage(file: string | undefined, packageFolder: string): string | undefined {
  if (!file?.startsWith('file:')) return undefined
  return relative(packageFolder, fileURLToPath(file)).replaceAll('\\', '/')
}
