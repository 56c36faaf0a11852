import { AsyncLocalStorage } from 'node:async_hooks'
import { isDeepStrictEqual } from 'node:util'
import { CodedError } from '@tarn-forge/common/coded-error'
import { createEmitter } from '@tarn-forge/common/emitter'
import type { EnvironmentProfile } from '@tarn-forge/environment'
import type { ContextUse } from '../bridge/table'
import type { SettingsEnvelope } from '../settings/envelope'
import type { WorkspaceInfo } from '../workspace/channels'
import { getWorkspace } from '../workspace/workspace-settings'
import type { MetadataRootResolution } from './metadata-root'
import { environmentProfiles } from './stored-entries'

/** What the user works on. Its parts are replaced together, so that no service can combine those of two customers. */
export interface OpenContext {
  /** Increases with every replacement. */
  readonly number: number
  readonly environment: EnvironmentProfile
  readonly metadata: MetadataRootResolution
  readonly workspace: WorkspaceInfo
}

type ContextParts = Omit<OpenContext, 'number'>

const NO_METADATA: MetadataRootResolution = {
  root: '',
  configId: null,
  source: 'default',
  unavailableReason: null,
}

/** The code of the error that refuses a request because what it names is no longer open. */
const OUTDATED_CONTEXT = 'outdated-context'

export interface OpenContextStore {
  /**
   * Inside `keep`, the context in which that work began; otherwise the newest. Ask again after every wait: long work
   * gets the same answer, everything else the present one.
   */
  current(): OpenContext
  /** Replaces the given parts. Does nothing if none of them differs. */
  replace(parts: Partial<ContextParts>): void
  /** Called after every replacement. Returns an unsubscribe function. */
  onReplaced(listener: (now: OpenContext, before: OpenContext) => void): () => void
  /**
   * Runs `work`, and whatever it starts, in the context that is open now, however long it takes. Inside `keep`, that is
   * the kept one. With `uses`, `requireOpen` throws in it once these parts have changed.
   */
  keep<T>(work: () => T, uses?: ContextUse): T
  /** Returns a function that runs work in the present context, for what is kept between requests. */
  capture(): <T>(work: () => T) => T
  /** Runs `work` in the newest context, even inside `keep`. */
  follow<T>(work: () => T): T
  /** Throws unless what `uses` names is the same now as in the context with this number. */
  requireSame(number: number, uses: ContextUse): void
  /** For requests that have waited for the user: throws if what they use is no longer open. */
  requireOpen(): void
}

/**
 * Holds the one answer to the question which environment, metadata folder and workspace folder are open. The metadata
 * folder is empty until `replace` names it, because finding it can take a while.
 */
export function createOpenContext(stored: SettingsEnvelope): OpenContextStore {
  const initial = {
    environment: environmentProfiles.active(stored),
    metadata: NO_METADATA,
    workspace: getWorkspace(stored),
  }
  /** All contexts of this run by number, from 1. Whoever returns to an environment can go on with its dialogs. */
  const contexts: OpenContext[] = [{ ...initial, number: 1 }]
  const kept = new AsyncLocalStorage<{ context: OpenContext; uses?: ContextUse }>()
  const replaced = createEmitter<[now: OpenContext, before: OpenContext]>()
  const newest = () => contexts.at(-1)!
  const current = () => kept.getStore()?.context ?? newest()

  function requireSame(number: number, uses: ContextUse) {
    const shown = contexts[number - 1]
    const change = shown ? describeChange(shown, newest(), uses) : 'the window shows an earlier state'
    if (change) throw new CodedError(`nothing was changed: ${change}`, OUTDATED_CONTEXT)
  }

  return {
    current,
    replace(parts) {
      const before = newest()
      const now = { ...before, ...parts, number: before.number + 1 }
      if (isDeepStrictEqual({ ...now, number: before.number }, before)) return
      contexts.push(now)
      kept.exit(() => replaced.emit(now, before))
    },
    onReplaced: replaced.on,
    keep: (work, uses) => kept.run({ context: current(), uses }, work),
    capture() {
      const context = current()
      return (work) => kept.run({ context }, work)
    },
    follow: (work) => kept.exit(work),
    requireSame,
    requireOpen() {
      const { context, uses } = kept.getStore() ?? {}
      if (context && uses) requireSame(context.number, uses)
    },
  }
}

/** The folder whose files the explorer shows. */
const browsedFolder = ({ workspace, metadata }: OpenContext): string => workspace.root ?? metadata.root

/** Returns what has changed for the user, or undefined if it is the same. */
export function describeChange(shown: OpenContext, now: OpenContext, uses: ContextUse): string | undefined {
  if (uses !== 'workspace') {
    const [before, after] = [shown.environment, now.environment]
    if (before.name !== after.name || before.kind !== after.kind)
      return `the environment is now ${after.name}`
    // An edited folder of the profile takes effect later, as another metadata root.
    const metadataRoot = ''
    if (uses === 'server' && !isDeepStrictEqual({ ...before, metadataRoot }, { ...after, metadataRoot }))
      return `the environment ${after.name} has other settings now`
    if (shown.metadata.root !== now.metadata.root) return `the metadata folder is now ${now.metadata.root}`
  }
  if ((uses === 'workspace' || uses === 'both') && browsedFolder(shown) !== browsedFolder(now))
    return now.workspace.root ? `the open folder is now ${now.workspace.root}` : 'the folder was closed'
  return undefined
}
