// Models are read from their descriptors for every request. A new one is created in `<Module>/<Model>`, and its
// descriptor in `<Module>/Descriptor`. The dialogs share their validation with the host through
// `@tarn-forge/common/model-rules`.
import { join } from 'node:path'
import { setImmediate } from 'node:timers/promises'
import { messageOf, type Result, refuse } from '@tarn-forge/common/ipc-result'
import { sameName } from '@tarn-forge/common/model-rules'
import { fieldsOf, isStringArray, optionalString } from '@tarn-forge/common/type-guards'
import { requireString } from '../bridge/arguments'
import type { OmitPrebuilt } from '../build/prebuilt-packages'
import { isInside } from '../disk/inside'
import type { ReportFileChanges } from '../explorer/report-file-changes'
import { findRepo } from '../git/find-repo'
import type { HostContext } from '../host-context'
import { textSetting } from '../settings/envelope'
import type { ModelRecord, ReferenceDiff } from './channels'
import { realPathOf } from './descriptors'
import { buildOrderForModel, modelDepsViewModel, suggestExtensionReference } from './model-refs'
import { createModelService, type ModelService } from './model-service'
import { buildReferenceGraph } from './reference-graph'

/**
 * The members of the host that the service and its helpers use, so callers can supply less than a
 * full context.
 */
type Host = Pick<
  HostContext,
  'shell' | 'router' | 'settings' | 'openContext' | 'status' | 'changeFiles' | 'runTextTask' | 'selfTest'
>

interface Dependencies {
  /**
   * Called again whenever the root is needed, since another folder may be opened while the service
   * runs.
   */
  getAotRoot(): string
  /**
   * Takes package folder names and returns those that have sources to build; the rest count as
   * prebuilt.
   */
  omitPrebuilt: OmitPrebuilt
  /** Paths relative to the metadata root. */
  reindexFiles(relPaths: string[]): Promise<unknown>
  reindexAot(): Promise<unknown>
  reportFileChanges: ReportFileChanges
}

/**
 * Without end punctuation because callers append to it, by default the word "first".
 */
const NO_MODELS =
  'no D365 models found — no Descriptor XML was readable under the AOT root; open an AOT folder'
const READ_ONLY_UNDER_UDE =
  'model descriptor writes target the local packages store — unavailable under a UDE environment profile'

/** Serves the models of the metadata root and their references. */
export function startModelsService(
  host: Host,
  { getAotRoot, omitPrebuilt, reindexFiles, reindexAot, ...deps }: Dependencies,
): void {
  const { shell, router, openContext, status, changeFiles, runTextTask } = host
  const service = createModelService({
    ...deps,
    changeFiles,
    runTextTask,
    aotRoot: getAotRoot,
    omitPrebuilt,
    // Evaluated on demand, so switching the environment profile takes effect without restarting
    // the service.
    mutationUnavailable: () =>
      openContext.current().environment.kind === 'ude' ? READ_ONLY_UNDER_UDE : undefined,
    confirm: (message, detail) => confirmDelete(host, message, detail),
    trash: shell.moveToRecycleBin,
    finishBeforeQuit: shell.finishBeforeQuit,
    reindexFiles,
    reindexAll: reindexAot,
    // Goes to the windows as a broadcast, so views other than the one that made the change can
    // refresh too.
    onChanged: (event) => router.broadcast('models:changed', event),
    log: (line) => status.logLine('aot', line),
  })
  handleQueries(host, service, { getAotRoot, omitPrebuilt })
  handleChanges(host, service, getAotRoot)
}

/**
 * `list` is taken out of the service here and called on its own, so it must not rely on `this`.
 */
function handleQueries(
  { router, status, openContext }: Host,
  { list }: ModelService,
  { getAotRoot, omitPrebuilt }: Pick<Dependencies, 'getAotRoot' | 'omitPrebuilt'>,
) {
  // Rejects when the scan finds nothing, and `toResult` turns that into a refusal with this
  // message. Handlers for which an empty result is valid call `list` directly.
  async function requireModels(message = `${NO_MODELS} first`) {
    const models = await list()
    if (models.length === 0) throw new Error(message)
    return models
  }

  /** Adds what `ownModels` needs. Only the few packages that aren't Microsoft's are looked at. */
  async function markOwn(models: ModelRecord[]): Promise<ModelRecord[]> {
    const root = getAotRoot()
    const workspace = openContext.current().workspace.root
    const own = models.filter(({ microsoft }) => !microsoft)
    // Models can share a package, such as Foundation and Scm in Suite, so each folder is looked up
    // once.
    const packages = [...new Set(own.map(({ packageFolder }) => packageFolder))]
    const withSources = new Set(await omitPrebuilt(packages))
    // Falls back to the workspace itself if it isn't in a repository, and stays falsy if no
    // workspace is open, which skips the check below. Links are resolved on both sides of the
    // comparison; otherwise a package linked into the AOT root from the repository would seem to
    // be outside it.
    const repository = workspace && (await realPathOf((await findRepo(workspace)) ?? workspace))
    const inWorkspace = new Set<string>()
    if (repository)
      await Promise.all(
        packages.map(async (name) => {
          if (isInside(repository, await realPathOf(join(root, name)))) inWorkspace.add(name)
        }),
      )
    // Copies the records instead of changing the scan's own. The flags are left out rather than
    // set to false, so a missing flag means no.
    return models.map((model) => ({
      ...model,
      ...(!model.microsoft && !withSources.has(model.packageFolder) && { isPrebuilt: true }),
      ...(inWorkspace.has(model.packageFolder) && { isInWorkspace: true }),
    }))
  }

  router.handle('models:list', () =>
    toResult(
      async () => ({
        models: await markOwn(await requireModels(`${NO_MODELS} (File → Open AOT Folder…) first`)),
      }),
      { models: [] },
    ),
  )
  // An empty scan gives an empty graph here, not a failure.
  router.handle('models:graph', () =>
    toResult(async () => buildReferenceGraph(await list()), {
      models: [],
      edges: [],
      referencedBy: {},
      closures: {},
    }),
  )
  router.handle('modelrefs:suggest', (_from, request) =>
    toResult(
      async () => {
        const { projectModel, elementFilePath } = fieldsOf(request)
        if (typeof projectModel !== 'string' || typeof elementFilePath !== 'string')
          throw new Error('modelrefs:suggest needs { projectModel, elementFilePath }')
        // Blank names are refused, but the values are passed on untrimmed.
        if (!projectModel.trim() || !elementFilePath.trim())
          throw new Error('modelrefs:suggest needs a non-empty project model and element path')
        return suggestExtensionReference(await requireModels(), projectModel, elementFilePath)
      },
      { missing: [], addable: [] },
    ),
  )
  router.handle('modeldeps:view', (_from, request) =>
    toResult(
      async () => {
        const model = requestedModel(request, 'modeldeps:view')
        return modelDepsViewModel(await list(), model)
      },
      { found: false as const, references: [], referencedBy: [], closure: [], closureModels: [] },
    ),
  )
  router.handle('modeldeps:buildOrder', (_from, request) =>
    toResult(async () => {
      const model = requestedModel(request, 'modeldeps:buildOrder')
      const models = await requireModels()
      // "modeldeps:view" waits for the same scan; computing both in one turn would block the host for over a frame.
      await setImmediate()
      // Microsoft's packages are never built, so don't look for their sources.
      const own = models.filter(({ microsoft }) => !microsoft)
      const packages = [...new Set(own.map(({ packageFolder }) => packageFolder))]
      // Gets the full model list to resolve references, but as buildable packages just those with
      // sources.
      const order = buildOrderForModel(models, model, await omitPrebuilt(packages))
      status.logLine('aot', `modeldeps: build-order preview for ${model}: ${order.ordered.join(', ')}`)
      return order
    }, {}),
  )
}

function handleChanges(
  { router, settings, openContext }: Host,
  service: ModelService,
  getAotRoot: () => string,
) {
  router.handle('models:create', (_from, request) =>
    toResult(() => service.create(textFieldsAndList(request, 'references')), {}),
  )
  // The reference changes come either as a complete list in the patch or as a diff in the third
  // argument. A null or absent diff is passed on as undefined.
  router.handle('models:update', (_from, name, patch, references) =>
    toResult(
      () =>
        service.update(
          requireString(name, 'models:update needs a model name'),
          textFieldsAndList(patch, 'moduleReferences'),
          references == null ? undefined : requestedDiff(references),
        ),
      {},
    ),
  )
  // The argument types are checked before the service is called, so a malformed request never
  // reaches its validation.
  router.handle('models:addReference', (_from, name, reference) =>
    typeof name === 'string' && typeof reference === 'string'
      ? toResult(() => service.addReference(name, reference), {})
      : refuse('models:addReference needs (name, reference)'),
  )
  router.handle('models:removeReference', (_from, name, reference) =>
    typeof name === 'string' && typeof reference === 'string'
      ? toResult(() => service.removeReference(name, reference), {})
      : refuse('models:removeReference needs (name, reference)'),
  )
  router.handle('models:delete', async (_from, name, permanent) => {
    if (typeof name !== 'string') return refuse('models:delete needs a model name')
    // `permanent` must be the boolean true, so a truthy string such as 'true' can't skip the
    // recycle bin. A rejection becomes a refusal here, so the next line can read `ok` either way.
    const result = await service.delete(name, permanent === true).catch((error) => refuse(messageOf(error)))
    // Runs after a successful deletion alone; a canceled or failed one keeps the setting. `void`
    // drops the boolean that `delete` yields, so the callback returns nothing.
    if (result.ok && isActiveModel(name)) settings.update((all) => void delete all.activeModel)
    return result
  })

  /** New extensions must not go into the folder of a deleted model. */
  function isActiveModel(name: string) {
    // The setting names a model of the open root.
    if (openContext.follow(getAotRoot) !== getAotRoot()) return false
    // Compared without regard to case, so a setting of "b" matches the deleted model B.
    return sameName(textSetting(settings.load(), 'activeModel') ?? '', name)
  }
}

/**
 * Without a window to own the question, nobody can answer it, so the deletion counts as not
 * confirmed. A self-test has no one to ask and goes ahead.
 */
async function confirmDelete({ shell, selfTest }: Host, message: string, detail: string): Promise<boolean> {
  if (selfTest) return true
  const owner = shell.focusedWindow() ?? shell.windows()[0]
  if (!owner) return false
  // The order matters: the answer is the index of the button, and 0 is taken as consent.
  const buttons = ['Delete', 'Cancel']
  return (
    (await shell.showMessage({ type: 'warning', title: 'Delete Model', message, detail, buttons }, owner)) ===
    0
  )
}

/** `empty` has the fields that a failure carries besides its reason. */
async function toResult<T, Empty>(work: () => Promise<T>, empty: Empty): Promise<Result<T, Empty>> {
  try {
    // The result is spread last, so work that returns its own `ok: false`, such as a refusal from
    // the service, overrides the success set here.
    return { ok: true, ...(await work()) }
  } catch (error) {
    // The empty lists let a caller read the usual fields without first checking for failure.
    return { ...refuse(messageOf(error)), ...empty }
  }
}

function requestedModel(request: unknown, channel: string): string {
  const model = optionalString(fieldsOf(request).model)
  // Whitespace alone is refused, but a valid name is returned as it was sent, without trimming.
  if (!model?.trim()) throw new Error(`${channel} needs a model name`)
  return model
}

function requestedDiff(value: unknown): ReferenceDiff {
  const { added, removed } = fieldsOf(value)
  // Both lists are required, even if one of them is empty; a diff with just `added` is refused.
  if (!isStringArray(added) || !isStringArray(removed))
    throw new Error('models:update needs the added and removed references as lists of names')
  return { added, removed }
}

/** Keeps the string fields of an argument, and `listField`, which must be a list of strings if it is present. */
function textFieldsAndList(value: unknown, listField: string): object {
  // The list is split off first, because the filter below would drop it as a non-string. A list of
  // the wrong type is an error, so that a bare 'A' isn't silently ignored.
  const { [listField]: list, ...fields } = fieldsOf(value)
  if (list != null && !isStringArray(list)) throw new Error(`${listField} must be a list of names`)
  // Other non-string fields are dropped without an error: `{ layer: '8' }` is kept, while `{
  // layer: 8 }` is treated as if no layer was given.
  const texts = Object.entries(fields).filter(([, field]) => typeof field === 'string')
  // Null becomes undefined, so the service sees one form of "no list given". An empty list stays
  // an empty list.
  return { ...Object.fromEntries(texts), [listField]: list ?? undefined }
}
