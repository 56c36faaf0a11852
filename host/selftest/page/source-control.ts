/*
 * Checks the page's bridge to the remote repository: the shape of its state, the auto-fetch
 * preference and the two elements that display it. A missing bridge ends the probe at once.
 */
import type { Probe } from '../probe-types'
import type { SourceControlProbes } from '../records/source-control'
import { byId } from './page-access'

/** Leaves auto-fetch switched off. */
export const gitRemoteProbe: Probe<SourceControlProbes['gitRemoteProbe']> = async () => {
  const { gitRemote } = window.tarnForge
  if (!gitRemote) return { missing: true }
  const state = await gitRemote.state()
  // Must be read before the two calls below, because they overwrite the preference whose default
  // is checked.
  const initial = await gitRemote.prefs()
  const enabled = await gitRemote.setAutoFetch(true)
  const disabled = await gitRemote.setAutoFetch(false)
  return {
    shape:
      typeof state?.available === 'boolean' &&
      typeof state.isRepo === 'boolean' &&
      Array.isArray(state.incoming) &&
      Array.isArray(state.outgoing),
    prefsDefault: initial?.autoFetch === false,
    autoFetchRoundTrip: enabled?.autoFetch === true && disabled?.autoFetch === false,
    panelPresent: byId('git-remote-panel') !== null,
    branchSegPresent: byId('status-branch') !== null,
  }
}
