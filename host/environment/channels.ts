import type { ErrorResult } from '@tarn-forge/common/ipc-result'
import type { EnvironmentProfile } from '@tarn-forge/environment'

/** A stored entry that fails validation. It is kept in the settings until a valid one replaces it. */
export interface StoredEntryError {
  /** Its position in the stored list, from 0. */
  index: number
  name: string | null
  message: string
}

export interface EnvironmentProfileListing {
  /** The valid profiles, in stored order. */
  profiles: EnvironmentProfile[]
  /** The stored active name, even if no valid profile has it; empty when none is stored. */
  active: string
  errors: StoredEntryError[]
}

export type ActivationResult = ErrorResult<{ root: string; unavailableReason: string | null }>

/** What of the open context the pages show. */
export interface ShownContext {
  /** Sent back with requests that change something, so that the host can tell what the user saw. */
  number: number
  environment: EnvironmentProfile
  /** The open metadata folder. */
  root: string
  /** Tells the user why `root` isn't the folder that the environment's profile names; null if it is. */
  otherFolder: string | null
  workspace: string | null
}

export interface EnvironmentPushes {
  /** With `isOtherRoot`, all elements that the pages list are those of another metadata folder. */
  'context:changed': (context: ShownContext, isOtherRoot: boolean) => void
}

export interface EnvironmentRequests {
  'context:get': () => ShownContext
  'env:list': () => EnvironmentProfileListing
  'env:active': () => EnvironmentProfile
  /** Returns when all services have switched to the profile's metadata root. */
  'env:set-active': (name: string) => ActivationResult
  /** Never switches the root, even when it changes the active profile. */
  'env:upsert': (profile: EnvironmentProfile) => ErrorResult
  /** `keptFolder` is where the replaced metadata is, if it may hold files of the developer's own. */
  'env:acquire-metadata': (
    sourceUrl: string,
  ) =>
    | ErrorResult<{ root: string; entries: number; keptFolder?: string }>
    | { ok: false; error: string; canceled: true }
  /** Ends the running "env:acquire-metadata", which then fails. Has no effect once the metadata is installed. */
  'env:cancel-acquire': () => void
}
