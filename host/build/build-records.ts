import { createHash } from 'node:crypto'
import { existsSync } from 'node:fs'
import { mkdir, readFile, stat, utimes } from 'node:fs/promises'
import { join, resolve } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { isMissing } from '@tarn-forge/common/is-missing'
import { sameName } from '@tarn-forge/common/model-rules'
import { parseJson } from '@tarn-forge/common/parse-json'
import { removePath } from '@tarn-forge/common/remove-path'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { fieldsOf } from '@tarn-forge/common/type-guards'
import { validateName } from '@tarn-forge/common/validate-name'
import type { PackageFolders } from '@tarn-forge/compile-bridge/types'
import { isSamePath, resolveLinks } from '../disk/inside'
import { replaceFile } from '../disk/replace-file'
import { createDeletedSources, type DeletedSources } from './deleted-sources'
import {
  findMovedModels,
  findOtherModels,
  hasSources,
  isSelected,
  isXml,
  type ModelFolders,
  newestTime,
  readLinkTimes,
  readModelFolders,
  readSourceTimes,
  type SourceFilter,
  type SourceTimes,
} from './package-sources'

/** The parts of a package that have a compiler, and a folder of compiled output, of their own. */
export type CompiledPart = 'code' | 'labels' | 'reports'

interface ElementRef {
  axType: string
  name: string
}

export interface PackagePart {
  folders: Pick<PackageFolders, 'sources' | 'compiled'>
  /** The package's folder name. */
  module: string
  /** The code unless given. */
  part?: CompiledPart
  /** Limits the question or the compile to these elements. */
  elements?: readonly ElementRef[]
  /** Whether to prepare an incremental compile. */
  incremental?: boolean
  /**
   * When the caller's own build began, as a `Date.now()` value. Later changes are ignored: the steps after a build use
   * what it has compiled, while the developer goes on working.
   */
  builtSince?: number
}

export interface CompileEnd {
  /** -1 if the tool was stopped, crashed or never started, which leaves half-written output without any error. */
  exitCode: number | null
  errors: number
  /** An incremental compile met elements that only a full one brings up to date. */
  asksForFullCompile?: boolean
}

export interface RunningCompile {
  /** Whether a compile of only what changed would give complete output. */
  allowsIncremental: boolean
  /** The package has no labels or reports that the tool could compile, nor had any. Never set for code. */
  isNothing?: boolean
  /** Sources in the compiled output that no longer exist. An incremental compile would keep them. */
  deleted: string[]
  /** Whether an incremental compile, or one of only some elements, doesn't compile this source again. */
  leavesOut(path: string): boolean
  end(result: CompileEnd): Promise<void>
}

/**
 * Knows which version of each source file is in a package's compiled output. A package that another program has built
 * last is judged by the times of its files.
 */
export interface BuildRecords {
  /** Returns why the compiled output doesn't match the sources, or null if it is up to date. Never rejects. */
  findOutdated(part: PackagePart): Promise<string | null>
  /** Whether a build of this application wrote the package's compiled code. Never rejects. */
  hasBuilt(part: Pick<PackagePart, 'folders' | 'module'>): Promise<boolean>
  /** Call this before a compile, and `end` after it. Neither rejects. Once aborted, nothing is recorded. */
  begin(part: PackagePart, signal: AbortSignal): Promise<RunningCompile>
}

interface BuildRecord {
  /** The metadata root that the package was compiled from. */
  root: string
  /** Where the package's models were then. */
  models: ModelFolders
  /** The time of the newest output file. Another time means that another program has built the package since. */
  outputTime: number
  /** Why the output as a whole can't be relied on. */
  problem?: string
  needsFullCompile?: boolean
  /** The compiled version of each source. */
  sources: SourceTimes
}

interface LastBuild {
  /** 0 if there is no output. */
  outputTime: number
  /** Null if this application has never built the package, or another program has built it since. */
  record: BuildRecord | null
  /** The record that no longer holds, because another program has built the package since. */
  former: BuildRecord | null
}

interface LoadedRecord {
  outputTime: number
  record: (Pick<BuildRecord, 'sources'> & Partial<BuildRecord>) | null
  /** Set if the output is that of a package of the same name in another place: what shows it. */
  otherOrigin?: string
}

interface OtherOrigin {
  models: Set<string>
  reason: string
}

const PARTS: Record<CompiledPart, { output: string; remedy: string; filter: SourceFilter }> = {
  code: { output: 'bin', remedy: 'rebuild the model first', filter: { includesFile: isXml } },
  labels: {
    output: 'Resources',
    remedy: 'build the model with "Build labels (LabelC)" first',
    filter: { includesType: (typeFolder) => sameName(typeFolder, 'AxLabelFile'), includesFile: () => true },
  },
  reports: {
    output: 'Reports',
    remedy: 'build the model with "Build reports (reportsc)" first',
    filter: { includesType: (typeFolder) => sameName(typeFolder, 'AxReport'), includesFile: isXml },
  },
}
/** The compiler's own files. A package's `bin` also holds assemblies that other compilers write. */
const COMPILER_OUTPUT = /^Dynamics\.AX\./i
/** The output time in a record that is written when a compile begins, and which holds if the application is killed. */
const NO_END = -1
/** During a compile, the time of its record is renewed this often. */
const SIGN_OF_LIFE_MS = 2000
/** Output that is this much newer than the last sign of life comes from a later build by another program. */
const MAX_SILENCE_MS = 3 * SIGN_OF_LIFE_MS
/** The compiled version of a source that was compiled from another folder. It equals no file's time. */
const OTHER_FOLDER = -1
const PROJECT_ONLY = 'only a project was built since the last build of the whole model, which did not succeed'
const NO_RECORD: RunningCompile = {
  allowsIncremental: false,
  deleted: [],
  leavesOut: () => false,
  end: async () => {},
}
const MAX_EXAMPLES = 3
/** A package can have 100,000s of sources. The host does other work after each group of them. */
const GROUP_SIZE = 10_000

/**
 * Whether the output of a compile can be used. The compiler can exit with 1 although it has compiled everything. For the
 * tools of the later stages, that is a failure. A crash on Windows gives a negative exit code, such as -1073741819.
 */
export function hasCompiled({ exitCode, errors }: Pick<CompileEnd, 'exitCode' | 'errors'>): boolean {
  return errors === 0 && (exitCode ?? 0) >= 0
}

/** Names the first files of a list that can be long. */
export function listSome(paths: string[]): string {
  const omitted = paths.length - MAX_EXAMPLES
  return paths.slice(0, MAX_EXAMPLES).join('; ') + (omitted > 0 ? `; and ${omitted} more` : '')
}

/**
 * The records are files in `folder`, one for each part of a package. Call `noteDeleted` with the paths of deleted and
 * renamed files and folders.
 */
export function createBuildRecords(folder: string): BuildRecords & { noteDeleted: DeletedSources['note'] } {
  const deletedSources = createDeletedSources(join(folder, 'deleted.json'))
  /** A package that is linked as a whole has its output behind the link, where each customer's has its own record. */
  async function pathOf(outputFolder: string) {
    const realFolder = await resolveLinks(outputFolder).catch(() => outputFolder)
    const hash = createHash('sha1').update(realFolder.toLowerCase()).digest('hex')
    return join(folder, `${hash.slice(0, 16)}.txt`)
  }

  async function readLastBuild(outputFolder: string): Promise<LastBuild> {
    const outputTime = await newestOutput(outputFolder)
    const path = await pathOf(outputFolder)
    const stored = await readRecord(path)
    const isValid =
      stored?.outputTime === NO_END
        ? outputTime <= (await stat(path)).mtimeMs + MAX_SILENCE_MS
        : stored?.outputTime === outputTime
    return { outputTime, record: isValid ? stored : null, former: isValid ? null : stored }
  }

  /** Returns no record if another program has built the package since, unless it has compiled other sources. */
  async function load(
    { folders, module, part = 'code' }: PackagePart,
    models: ModelFolders,
  ): Promise<LoadedRecord> {
    const { output, filter } = PARTS[part]
    const last = await readLastBuild(join(folders.compiled, module, output))
    const { outputTime, record, former } = last
    const other = outputTime ? await findOtherOrigin({ folders, module }, models, last) : null
    if (!other) return { outputTime, record }
    const compiled = record?.sources ?? [
      ...(former?.sources ?? []),
      ...notNewerThan(outputTime, await readSourceTimes(join(folders.compiled, module), filter)),
    ]
    const sources: SourceTimes = new Map()
    for (const [path, time] of compiled)
      sources.set(path, other.models.has(path.slice(0, path.indexOf('/'))) ? OTHER_FOLDER : time)
    return {
      outputTime,
      record: { problem: record?.problem, needsFullCompile: true, sources },
      otherOrigin: other.reason,
    }
  }

  /** Returns what another program's build has compiled, with the sources that were deleted since. */
  async function compiledByOthers(outputTime: number, sources: SourceTimes, packageFolder: string) {
    const deleted = outputTime ? await deletedSources.listSince(outputTime, packageFolder) : []
    return new Map([...deleted, ...notNewerThan(outputTime, sources)])
  }

  async function findOutdated({ folders, module, part = 'code', elements, builtSince }: PackagePart) {
    const { output, remedy, filter } = PARTS[part]
    if (validateName(module)) return `invalid package name: ${module}`
    const packageFolder = join(folders.sources, module)
    const outputFolder = join(folders.compiled, module, output)
    if (part === 'code' && !existsSync(outputFolder)) {
      return `model ${module}: no model-level bin at ${outputFolder} — build the model first (payload must come from the model-level bin, never <Model>/<Module>/bin)`
    }
    const models = await readModelFolders(packageFolder)
    const { record, outputTime, otherOrigin } = await load({ folders, module, part }, models)
    if (part === 'code' && outputTime === 0)
      return `model ${module}: bin folder ${outputFolder} is empty — build the model first`
    const selected = elements ? elementFilter(elements) : filter
    const current = await readSourceTimes(packageFolder, selected)
    // A package without labels or reports lacks nothing, even if their compiler has failed.
    const needsOutput = part === 'code' || current.size > 0
    // The last compile of these elements succeeded, whatever an earlier one of the package did.
    if (record?.problem && needsOutput && !elements) return `model ${module}: ${record.problem}; ${remedy}`
    const compiled = record?.sources ?? (await compiledByOthers(outputTime, current, packageFolder))
    const outdated: string[] = []
    for (const [path, time] of current)
      if (compiled.get(path) !== time && time < (builtSince ?? Infinity)) outdated.push(path)
    await setImmediate()
    const deleted = builtSince === undefined ? listDeleted(compiled, current, selected) : []
    for (const path of deleted) outdated.push(`${path}, deleted`)
    if (outdated.length === 0) return null
    if (outputTime === 0 && !record)
      return `model ${module}: its ${part} have never been compiled (${listSome(outdated)}); ${remedy}`
    const reason =
      otherOrigin ??
      `${outdated.length} source file(s) changed since they were compiled (${listSome(outdated)})`
    const subject = part === 'code' ? 'bin payload' : `compiled ${part}`
    return `model ${module}: ${subject} at ${outputFolder} ${part === 'code' ? 'is' : 'are'} stale — ${reason}; ${remedy}`
  }

  async function begin(
    { folders, module, part = 'code', elements, incremental }: PackagePart,
    signal: AbortSignal,
  ) {
    if (validateName(module)) return NO_RECORD
    const { output, filter } = PARTS[part]
    const root = resolve(folders.sources)
    const packageFolder = join(root, module)
    const outputFolder = join(folders.compiled, module, output)
    const path = await pathOf(outputFolder)
    const models = await readModelFolders(packageFolder)
    const { record, outputTime } = await load({ folders, module, part }, models)
    // Read before the compile: a file that is saved while it runs counts as not compiled.
    const selected = elements ? elementFilter(elements) : filter
    const current = await readSourceTimes(packageFolder, selected)
    const all = elements && !record ? await readSourceTimes(packageFolder, filter) : current
    const compiled = record?.sources ?? (await compiledByOthers(outputTime, all, packageFolder))
    if (part !== 'code' && current.size === 0 && compiled.size === 0) return { ...NO_RECORD, isNothing: true }
    // Without a record, nobody knows what was deleted since the last full compile.
    const before: Omit<BuildRecord, 'outputTime'> = {
      ...(record ?? { needsFullCompile: true }),
      root,
      models,
      sources: compiled,
    }
    // A project's compile that fails or is stopped leaves the rest of the package as it was.
    const unfinished: BuildRecord = elements
      ? {
          ...before,
          outputTime: NO_END,
          sources: new Map([...compiled].filter(([path]) => !current.has(path))),
          // An incremental compile doesn't repeat the errors of elements that haven't changed, so it could succeed.
          needsFullCompile: true,
        }
      : { ...before, outputTime: NO_END, problem: 'its last build has not finished' }
    const isRecorded = !signal.aborted
    if (isRecorded) await writeRecord(path, unfinished)
    const signsOfLife = isRecorded && giveSignsOfLife(path)

    function recordAfter({ exitCode, errors, asksForFullCompile }: CompileEnd): Partial<BuildRecord> {
      const hasFailed = part === 'code' ? !hasCompiled({ exitCode, errors }) : errors > 0 || exitCode !== 0
      if (elements) {
        if (hasFailed) return unfinished
        return { sources: new Map([...compiled, ...current]), problem: before.problem && PROJECT_ONLY }
      }
      // The compiler itself exits with -1, too, after it has reported errors.
      if ((exitCode ?? 0) < 0 && errors === 0) return unfinished
      if (hasFailed) {
        return {
          problem: `the last build FAILED with ${errors} error(s) — the ${output} payload is from a failed compile`,
        }
      }
      return {
        sources: current,
        problem: asksForFullCompile ? 'the compiler asked for a full build' : undefined,
        needsFullCompile: exitCode !== 0,
      }
    }

    async function end(result: CompileEnd) {
      if (!signsOfLife) return
      clearInterval(signsOfLife)
      const outputTime = await newestOutput(outputFolder)
      await writeRecord(path, { ...before, ...recordAfter(result), outputTime })
    }

    const isKnown = record?.root === root && !record.problem && !record.needsFullCompile
    const deleted = isKnown ? listDeleted(compiled, current, selected) : []
    function leavesOut(path: string) {
      if (elements && !isSelected(path, selected)) return true
      return !elements && current.has(path) && current.get(path) === compiled.get(path)
    }
    /**
     * The compiler leaves out what is older than its output, such as a source that was saved while it was running. Gives
     * these changes the present time. Returns whether that was possible.
     */
    async function renewOldChanges(): Promise<boolean> {
      try {
        for (const [source, time] of current) {
          if (time > outputTime || time === compiled.get(source)) continue
          const path = join(packageFolder, source)
          const now = new Date()
          await utimes(path, now, now)
          current.set(source, (await stat(path)).mtimeMs)
        }
        return true
      } catch {
        return false
      }
    }
    const allowsIncremental = isKnown && deleted.length === 0 && (!incremental || (await renewOldChanges()))
    return { allowsIncremental, deleted, leavesOut, end }
  }

  return {
    findOutdated: (part) => findOutdated(part).catch(messageOf),
    noteDeleted: deletedSources.note,
    hasBuilt: ({ folders, module }) =>
      readLastBuild(join(folders.compiled, module, PARTS.code.output)).then(
        ({ record }) => record !== null,
        () => false,
      ),
    async begin(part, signal) {
      try {
        const { end, ...compile } = await begin(part, signal)
        return { ...compile, end: (result) => end(result).catch(reportUnexpected) }
      } catch (error) {
        // The build itself reports a missing package. Without a record, the times of the files decide.
        if (!isMissing(error)) reportUnexpected(error)
        return NO_RECORD
      }
    },
  }

  async function writeRecord(path: string, { sources, models, ...header }: BuildRecord) {
    const lines = [JSON.stringify({ ...header, models: [...models] })]
    for (const [path, time] of sources) {
      lines.push(`${time} ${path}`)
      if (lines.length % GROUP_SIZE === 0) await setImmediate()
    }
    try {
      await mkdir(folder, { recursive: true })
      await replaceFile(path, lines.join('\n'))
    } catch (error) {
      // An old record would be wrong from now on.
      await removePath(path).catch(reportUnexpected)
      throw error
    }
  }
}

/** Shows a later start until when the compile has been running, in case that the application is killed. */
function giveSignsOfLife(recordPath: string) {
  return setInterval(() => {
    const now = new Date()
    // Without the file there is no record that could be misjudged.
    utimes(recordPath, now, now).catch(() => {})
  }, SIGN_OF_LIFE_MS).unref()
}

/** A missing or damaged file is no record. */
async function readRecord(path: string): Promise<BuildRecord | null> {
  const text = await readFile(path, 'utf8').catch((error: unknown) => {
    if (!isMissing(error)) reportUnexpected(error)
    return ''
  })
  const [firstLine = '', ...lines] = text.split('\n')
  const { root, models, outputTime, problem, needsFullCompile } = fieldsOf(parseJson(firstLine))
  if (typeof root !== 'string' || !Array.isArray(models) || typeof outputTime !== 'number') return null
  const sources: SourceTimes = new Map()
  for (const line of lines) {
    const separator = line.indexOf(' ')
    sources.set(line.slice(separator + 1), Number(line.slice(0, separator)))
    if (sources.size % GROUP_SIZE === 0) await setImmediate()
  }
  return {
    root,
    models: new Map(models),
    outputTime,
    sources,
    ...(typeof problem === 'string' && { problem }),
    ...(needsFullCompile === true && { needsFullCompile }),
  }
}

/**
 * Decides whose output is there. Returns the models whose present folders, which `models` has, aren't those that were
 * compiled, and what shows it; null if there are none.
 */
async function findOtherOrigin(
  { folders, module }: PackagePart,
  models: ModelFolders,
  { outputTime, record, former }: LastBuild,
): Promise<OtherOrigin | null> {
  if (record) return compiledFrom(record.models, models, findMovedModels(models, record.models))

  // Another program has built the package. It has compiled what the store's links led to at that time.
  const storedPackage = join(folders.compiled, module)
  const linkTimes = await readLinkTimes(storedPackage)
  const isLinkedSince = (time: number) => (model: string) => (linkTimes.get(model) ?? 0) > time
  const linked = [...linkTimes.keys()].filter(isLinkedSince(outputTime))
  if (linked.length > 0) {
    const reason = `compiled before its model ${linked[0]} was linked to the present folder`
    return { models: new Set(linked), reason }
  }
  // A model can be in another place than at the last build here although no link is new. Nobody knows then which one was
  // compiled, and an unneeded build is better than the code of another customer.
  const isStored = await hasSources(storedPackage)
  if (former && (!isStored || isSamePath(former.root, folders.compiled))) {
    const isLinkedBetween = isLinkedSince(former.outputTime)
    const moved = findMovedModels(models, former.models).filter((model) => !isLinkedBetween(model))
    if (moved.length > 0) return compiledFrom(former.models, models, moved)
  }
  // The store can hold just the output, and the metadata root a package that came compiled.
  if (!isStored || !(await hasSources(join(folders.sources, module)))) return null
  const stored = await readModelFolders(storedPackage)
  return compiledFrom(stored, models, findOtherModels(models, stored))
}

/** Names the folder of the first of these models, or of any if the compiled package didn't have it. */
function compiledFrom(compiled: ModelFolders, present: ModelFolders, models: string[]): OtherOrigin | null {
  const [model] = models
  if (model === undefined) return null
  const [anyFolder] = compiled.values()
  const reason = `compiled from ${compiled.get(model) ?? anyFolder}, not from ${present.get(model)}`
  return { models: new Set(models), reason }
}

/** Returns 0 if there is no output. */
async function newestOutput(outputFolder: string): Promise<number> {
  if (!existsSync(outputFolder)) return 0
  const compilerOutput = await newestTime(outputFolder, (name) => COMPILER_OUTPUT.test(name))
  return compilerOutput || newestTime(outputFolder, () => true)
}

function elementFilter(elements: readonly ElementRef[]): Required<SourceFilter> {
  const keyOf = (axType: string, name: string) => `${axType}/${name}`.toLowerCase()
  const types = new Set(elements.map(({ axType }) => axType.toLowerCase()))
  const files = new Set(elements.map(({ axType, name }) => keyOf(axType, `${name}.xml`)))
  return {
    includesType: (typeFolder) => types.has(typeFolder.toLowerCase()),
    // The compiler can't select single enums.
    includesFile: (name, typeFolder) =>
      sameName(typeFolder, 'AxEnum') ? isXml(name) : files.has(keyOf(typeFolder, name)),
  }
}

/** What another program's build has compiled. */
function notNewerThan(outputTime: number, sources: SourceTimes): SourceTimes {
  const compiled: SourceTimes = new Map()
  for (const [path, time] of sources) if (time <= outputTime) compiled.set(path, time)
  return compiled
}

function listDeleted(compiled: SourceTimes, current: SourceTimes, filter: SourceFilter): string[] {
  const deleted: string[] = []
  for (const path of compiled.keys()) if (!current.has(path) && isSelected(path, filter)) deleted.push(path)
  return deleted
}
