/*
 * Shows the stored environment profiles in a dialog and has the host switch to the one that the
 * user clicks. load() fetches the listing and show() rebuilds the rows from it, at opening and
 * again after a saved profile, a finished download or a failed switch. Clicks go to reopen() or
 * switchTo(), which share `switchingTo` and `latestSwitch`, so that only the newest of several
 * overlapping switches reports its outcome. A successful switch closes the dialog.
 */
import './environment-picker.css'
import { failedWith } from '@tarn-forge/common/ipc-result'
import { createLatest } from '@tarn-forge/common/latest'
import type { EnvironmentProfile } from '@tarn-forge/environment'
import type { EnvironmentProfileListing, StoredEntryError } from '../../host/environment/channels'
import { bridge } from '../bridge'
import { classNames } from '../dom/class-names'
import { h } from '../dom/h'
import { showToast } from '../toast/toast'
import { formButton } from '../widgets/buttons'
import { openModalDialog } from '../widgets/modal-dialog'
import { addRowKeys, keepRowFocus } from '../widgets/row-keys'
import { rowLabel } from '../widgets/row-label'
import { openAcquireMetadataDialog } from './acquire-metadata-dialog'
import { openNewProfileDialog } from './new-profile-dialog'

const NO_PROFILES =
  'No environment profiles configured — Tarnforge uses the Local OneBox. Create a profile to target a UDE sandbox.'

/** Lists the environment profiles, of which the user can select one. `onSwitching` is told when a switch begins and ends. */
export function openEnvironmentPicker(onSwitching: (isSwitching: boolean) => void): void {
  // Each begin() outdates the switch before it, whose isCurrent() then returns false.
  const latestSwitch = createLatest()
  /** The profile that is being switched to; the listing's active name is out of date meanwhile. */
  let switchingTo: string | null = null

  const list = h('div', { id: 'env-picker-list', className: 'field-box' })
  addRowKeys(list)
  const newButton = formButton('New profile…', {
    id: 'env-picker-new',
    // Enter then switches to the new profile.
    onclick: () => openNewProfileDialog((name) => void load(name)),
  })
  const acquireButton = formButton('Acquire UDE metadata…', {
    id: 'env-picker-acquire',
    disabled: true,
    onclick: () => openAcquireMetadataDialog(() => void load()),
  })
  const dialog = openModalDialog({
    id: 'env-picker-overlay',
    ids: { box: 'env-picker' },
    title: 'Select Environment',
    content: [list],
    buttons: [newButton, acquireButton, formButton('Close', { onclick: () => dialog.close() })],
  })
  void load()

  async function load(focusedProfile?: string) {
    const listing = await bridge.env.list().catch(() => null)
    if (listing) return show(listing, focusedProfile)
    // Without a listing the old rows are removed, since they could be out of date.
    list.replaceChildren()
    dialog.status.showError('could not load the environment profiles')
  }

  function show({ profiles, active, errors }: EnvironmentProfileListing, focusedProfile?: string) {
    // If no listed profile has the active name, this is false, and the download stays disabled as
    // it does for a OneBox profile.
    const isUde = profiles.find(({ name }) => name === active)?.kind === 'ude'
    acquireButton.disabled = !isUde
    acquireButton.title = isUde
      ? "Download the UDE metadata zip and point this profile's root at it"
      : 'Metadata acquisition only applies to UDE profiles'
    const rows = profiles.map((profile) => {
      const isActive = profile.name === active
      return profileRow(profile, isActive, () => {
        // While a switch from A to B is pending, A is still marked as active. A click on A then
        // has to switch back instead of just closing the dialog, and a second click on B does
        // nothing.
        if (isActive && switchingTo === null) void reopen(profile.name)
        else if (switchingTo !== profile.name) void switchTo(profile.name)
      })
    })
    keepRowFocus(list, () =>
      list.replaceChildren(
        ...(errors.length > 0 ? [invalidEntriesWarning(errors)] : []),
        ...(rows.length > 0 ? rows : [h('p', { className: 'empty-message' }, NO_PROFILES)]),
      ),
    )
    // For a missing or unknown name findIndex gives -1, and rows[-1] is undefined, so the focus is
    // left alone.
    rows[profiles.findIndex(({ name }) => name === focusedProfile)]?.focus()
    // The dialog opens with the focus on the list, which is still empty then.
    if (document.activeElement === list)
      (rows.find((row) => row.classList.contains('selected')) ?? rows[0] ?? newButton).focus()
  }

  /** Opens the folder of the active profile if another one is open, for example because the profile was edited. */
  async function reopen(name: string) {
    // If the open folder is already the profile's own, there is nothing to switch and the dialog
    // just closes.
    const { otherFolder } = await bridge.context.get()
    if (otherFolder) await switchTo(name)
    else dialog.close()
  }

  async function switchTo(name: string) {
    const isCurrent = latestSwitch.begin()
    switchingTo = name
    onSwitching(true)
    dialog.status.show(`switching to "${name}"…`)
    const result = await bridge.env.setActive(name).catch(failedWith)
    // A newer switch owns `switchingTo` and the status line by now, and will itself call
    // onSwitching(false) when it ends.
    if (!isCurrent()) return
    switchingTo = null
    onSwitching(false)
    if (!result.ok) {
      dialog.showFailure(result.error || 'switch failed')
      // The name is stored before the root is switched, so the active profile may have changed anyway.
      return load()
    }
    showToast(`environment switched to "${name}"`)
    // The switch can succeed although the profile's metadata is unavailable; the reason then
    // follows as a second toast.
    if (result.unavailableReason) showToast(result.unavailableReason, 'error')
    dialog.close()
  }
}

/**
 * The row is not in the tab order. It gets the focus through the list's row keys or from show().
 */
function profileRow(profile: EnvironmentProfile, isActive: boolean, onclick: () => void): HTMLElement {
  const url = (profile.kind === 'ude' ? profile.dataverseUrl : profile.aossUrl) ?? '(no URL)'
  return h(
    'button',
    {
      type: 'button',
      className: classNames('row env-picker-row', isActive && 'selected'),
      title: `${profile.name}\n${url}`,
      tabIndex: -1,
      onclick,
    },
    h('span', { className: 'badge' }, profile.kind === 'ude' ? 'UDE' : 'OneBox'),
    rowLabel(isActive ? `${profile.name}  ✓` : profile.name),
    h('span', { className: 'row-detail' }, url),
  )
}

function invalidEntriesWarning(errors: StoredEntryError[]): HTMLElement {
  // An entry without a name is identified by its index: index 2 with the message "bad" gives "#2 —
  // bad".
  const items = errors.map(({ index, name, message }) => `${name || `#${index}`} — ${message}`)
  const subject = errors.length === 1 ? 'entry is' : 'entries are'
  const text = `${errors.length} stored profile ${subject} invalid: ${items.join('; ')}`
  return h('p', { className: 'note text-warning env-picker-warning' }, text)
}
