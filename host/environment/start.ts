/*
 * Answers the window's requests about environment profiles and tells it when the open context
 * changes. Settings are stored first and then applied, so activating a profile can fail with its
 * name already saved. A download holds a single slot from its checks until its root has been
 * stored. Because it can outlast edits and switches, its result is merged into the settings of
 * that later moment, and the root is switched only if those settings lead to it.
 */
import { messageOf, toErrorResult } from '@tarn-forge/common/ipc-result'
import { optionalString } from '@tarn-forge/common/type-guards'
import { validateEnvironmentProfile } from '@tarn-forge/environment'
import { sourceUrlRefusal } from '@tarn-forge/environment/source-url'
import { requirePackagesFolder } from '../aot/find-packages-folder'
import type { HostContext } from '../host-context'
import type { acquireUdeMetadata } from '../ude-metadata/acquire'
import type { ShownContext } from './channels'
import { belongsToOthers, explainOtherFolder } from './folder-owners'
import type { ApplyRootSettings } from './follow-settings'
import { resolveCurrentMetadataRoot } from './metadata-root'
import type { OpenContext } from './open-context'
import { environmentProfiles } from './stored-entries'

/**
 * The import at the top is of the type alone, so the download code is loaded by the first download
 * and not at startup.
 */
const acquireOnDemand: typeof acquireUdeMetadata = async (options) =>
  (await import('../ude-metadata/acquire')).acquireUdeMetadata(options)

/** How many of the developer's own files the question names. */
const MAX_NAMED_FILES = 12
/** It is named last, since it can be made again. */
const COMPILER_OUTPUT = /(^|[\\/])(bin|XppMetadata)[\\/]/i

/** Lists, stores and activates environment profiles, and downloads the metadata of a UDE profile. */
export function startEnvironmentService(
  {
    shell,
    router,
    settings,
    openContext,
    status,
    changeFiles,
  }: Pick<HostContext, 'shell' | 'router' | 'settings' | 'openContext' | 'status' | 'changeFiles'>,
  applyRootSettings: ApplyRootSettings,
  { acquire = acquireOnDemand } = {},
): void {
  const log = (line: string) => status.logLine('aot', line)
  const printSwitch = (root: string) => console.log(`[env] active profile re-rooted to ${root}`)
  let acquiring: AbortController | undefined

  const initial = openContext.current().environment
  console.log(`[env] active profile: ${initial.kind} (${initial.name})`)

  router.handle('context:get', () => toShown(openContext.current()))
  openContext.onReplaced((now, before) =>
    router.broadcast('context:changed', toShown(now), now.metadata.root !== before.metadata.root),
  )
  router.handle('env:list', () => {
    const { entries, active, errors } = environmentProfiles.list(settings.load())
    return { profiles: entries, active, errors }
  })
  // Reads the open context, not the settings, which can already hold an edit that hasn't been
  // applied.
  router.handle('env:active', () => openContext.current().environment)
  router.handle('env:set-active', (_from, name) =>
    toErrorResult(async () => {
      // The name stays stored if the switch fails.
      settings.update((all) => environmentProfiles.setActive(all, name))
      // Has to follow the update above, so that the root is resolved for the new name.
      const activated = await applyRootSettings()
      printSwitch(activated.root)
      return {
        ...activated,
        unavailableReason: activated.unavailableReason ?? explainOtherFolder(openContext.current()),
      }
    }),
  )
  router.handle('env:upsert', (_from, profile) =>
    toErrorResult(async () => {
      // Both checks throw before anything is stored. A valid profile is just saved; even if it is
      // the active one, its folder isn't opened here.
      await requirePackagesFolder(validateEnvironmentProfile(profile).metadataRoot)
      settings.update((all) => environmentProfiles.upsert(all, profile))
    }),
  )
  router.handle('env:acquire-metadata', async (_from, source) => {
    const cancel = new AbortController()
    const result = await toErrorResult(() => acquireForActiveProfile(optionalString(source) ?? '', cancel))
    // An aborted signal alone isn't enough: if the cancel comes too late and the download
    // succeeds, the result stays a success.
    return !result.ok && cancel.signal.aborted ? { ...result, canceled: true as const } : result
  })

  // Does nothing when no download is running. The reason given here is what the download throws
  // and the user reads.
  router.handle('env:cancel-acquire', () => acquiring?.abort(new Error('the metadata download was canceled')))

  async function acquireForActiveProfile(sourceUrl: string, cancel: AbortController) {
    const { kind, name, metadataRoot } = openContext.current().environment
    if (kind !== 'ude') throw new Error('metadata acquisition only applies to ude profiles')
    const refusal = sourceUrlRefusal(sourceUrl)
    if (refusal) throw new Error(refusal)
    // There is no `await` between this check and the assignment, so two requests can't both pass.
    if (acquiring) throw new Error('a metadata download is already running')
    acquiring = cancel
    try {
      const { root, entries, keptFolder } = await acquire({
        sourceUrl,
        log,
        changeFiles,
        async confirmReplacing(folder, ownFiles) {
          const isConfirmed = await confirmReplacing(folder, ownFiles)
          // A refusal ends the download like a cancel, so the result is marked as canceled, with a
          // text that names the untouched folder.
          if (!isConfirmed) cancel.abort(new Error(`canceled; ${folder} was left as it is`))
          return isConfirmed
        },
        signal: cancel.signal,
        // Archives of different environments often have the same name.
        isTaken: (folder) => belongsToOthers(settings.load(), folder, metadataRoot),
      })
      // Still inside the `try`, so no second download can start before this root is stored.
      await adoptRoot(name, root)
      return { root, entries, ...(keptFolder && { keptFolder }) }
    } catch (error) {
      log(`ude metadata acquisition failed: ${messageOf(error)}`)
      throw error
    } finally {
      // Also runs after a failure or a cancel; otherwise every later download would be refused.
      acquiring = undefined
    }
  }

  async function confirmReplacing(folder: string, ownFiles: string[]): Promise<boolean> {
    const owner = shell.focusedWindow() ?? shell.windows()[0]
    // Without a window nobody can agree, so the files are kept.
    if (!owner) return false
    const isOutput = (path: string) => Number(COMPILER_OUTPUT.test(path))
    // The sort is stable: the developer's files keep their order and compiled ones follow, so
    // a.xml comes before P/bin/P.dll. `toSorted` copies, which leaves the caller's list as it was.
    const named = ownFiles.toSorted((a, b) => isOutput(a) - isOutput(b)).slice(0, MAX_NAMED_FILES)
    // With 14 files, 12 are named and the line says "… and 2 more".
    if (ownFiles.length > named.length) named.push(`… and ${ownFiles.length - named.length} more`)
    const message = `Replace the metadata of ${openContext.current().environment.name} in ${folder}?`
    const detail = `New or changed since it was downloaded:\n${named.join('\n')}\n\nThe new metadata won't have these changes. The old folder is kept beside it, under another name.`
    const buttons = ['Replace', 'Cancel']
    const options = { type: 'warning', title: 'Acquire UDE Metadata', message, detail, buttons } as const
    // The download goes on after a switch to another environment, so the answer is valid then, too.
    return (await openContext.keep(() => shell.showMessage(options, owner))) === 0
  }

  /** A download can take hours; meanwhile the user may have edited, deleted or left the profile. */
  async function adoptRoot(profileName: string, root: string) {
    // Looks the profile up again within the update, so edits made meanwhile survive. A deleted
    // profile isn't recreated, and one that is no longer of kind 'ude' is left alone.
    settings.update((all) => {
      const profile = environmentProfiles.find(all, profileName)
      if (profile?.kind === 'ude') environmentProfiles.upsert(all, { ...profile, metadataRoot: root })
    })
    // Resolved from the settings, because `openContext.current()` would still give this request
    // the context in which it began. Another root means that the user has switched or that
    // XPP_AOT_ROOT overrides the profile; then the open folder stays.
    const current = await resolveCurrentMetadataRoot(settings)
    if (current.root !== root) return
    await applyRootSettings()
    printSwitch(root)
  }
}

/**
 * The number goes along so that a later request can be checked against the state that the window
 * showed.
 */
function toShown(context: OpenContext): ShownContext {
  const { number, environment, metadata, workspace } = context
  const otherFolder = explainOtherFolder(context)
  return { number, environment, root: metadata.root, otherFolder, workspace: workspace.root }
}
