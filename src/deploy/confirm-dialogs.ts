/*
 * Asks the user which package to deploy and whether a deploy or a database sync may start.
 * `choosePackage` answers through a promise, whereas the confirm functions return at once and call
 * their callback only when the user agrees. Each of those supplies its own text and fields to
 * `pipelineConfirmDialog`, which adds the folder warning and the target. The dialogs start nothing
 * themselves; that is left to the callbacks.
 */
import './deploy.css'
import type { DbSyncMode, DeployOptions, LastDeployAnchor } from '../../host/deploy/channels'
import { h } from '../dom/h'
import { formButton } from '../widgets/buttons'
import { createCheckboxField, createSelectField, selectInput } from '../widgets/fields'
import { openModalDialog } from '../widgets/modal-dialog'
import type { DeployTarget } from './deploy-target'

/**
 * `confirmUdeDeploy` builds its choices from this array and reads the selected one back by index,
 * so both must keep the same order. The first entry is the one selected at the start.
 */
const DB_SYNC_MODES: DbSyncMode[] = ['None', 'Module', 'Full']
const UDE_WARNINGS =
  'The server-side operation is long-running (typically 15-20 minutes) and CANNOT be cancelled once submitted — cancelling in Tarnforge only stops local monitoring; the server operation continues on the environment. ' +
  'Deploying stale or uncompiled binaries reports success but deploys nothing — build the model first so the package carries the current binaries.'

/** Resolves to null if the user cancels. `hasProposal` tells whether the first package is a good guess. */
export function choosePackage(packages: string[], hasProposal: boolean): Promise<string | null> {
  return new Promise((resolve) => {
    // Without a good guess the prompt comes first and is therefore selected, which keeps the Next
    // button disabled until a package is picked. With one, the first package is already selected
    // and can be accepted at once.
    const options = packages.map((value) => ({ value, label: value }))
    const prompt = { value: '', label: 'choose a package…' }
    const field = createSelectField('Package', hasProposal ? options : [prompt, ...options], {
      id: 'deploy-package-select',
      onchange: update,
    })
    const next = formButton('Next →', { id: 'deploy-package-ok', primary: true, onclick: choose })
    const dialog = openModalDialog({
      id: 'deploy-package-overlay',
      title: 'Choose a Package',
      content: [field.element],
      buttons: [next, formButton('Cancel', { onclick: () => dialog.requestClose() })],
      submitOnEnter: true,
      hasStatusLine: false,
      onClose: () => resolve(null),
    })
    // `onchange` reports only later changes, so the button's first state is set here.
    update()

    function update() {
      next.disabled = field.control.value === ''
    }

    function choose() {
      // Must come before `close`. A promise keeps its first result, so the null from `onClose` has
      // no effect after this, but would win if the dialog were closed first.
      resolve(field.control.value)
      dialog.close()
    }
  })
}

export function confirmOneBoxDeploy(model: string, target: DeployTarget, onConfirm: () => void): void {
  const text = `Run the full pipeline for "${model}"? Build → Database Sync → Restart AOS. Requires an elevated Tarnforge (Run as administrator).`
  pipelineConfirmDialog('Deploy', 'Deploy', target, [h('div', {}, text)], onConfirm)
}

export function confirmUdeDeploy(
  model: string,
  target: DeployTarget,
  last: LastDeployAnchor | null,
  onConfirm: (options: DeployOptions) => void,
): void {
  const text = h('div')
  const modes = selectInput(
    DB_SYNC_MODES.map((mode) => ({ value: mode, label: `Cloud-side database sync: ${mode}` })),
    { id: 'deploy-dbsync-select', ariaLabel: 'Cloud-side database sync', onchange: showText },
  )
  const incremental = createCheckboxField(
    ' Incremental (since last successful deploy) — not supported by the Power Platform CLI',
    { id: 'deploy-incremental-check' },
  )
  incremental.element.classList.add('deploy-incremental')
  const lastDeploy = h('div', { className: 'text-dim' }, describeLastDeploy(last))
  // The text names the selected sync mode, so it is filled in once here and again after each
  // change of the selection.
  showText()
  pipelineConfirmDialog('Deploy', 'Deploy', target, [text, lastDeploy, modes, incremental.element], () => {
    // `modes.value` is a plain string, while the array entry has the type that the options need.
    // `incremental` is left out unless it is checked, rather than passed as false.
    const dbSync = DB_SYNC_MODES[modes.selectedIndex]
    onConfirm(incremental.control.checked ? { dbSync, incremental: true } : { dbSync })
  })

  function showText() {
    text.textContent = `Deploy "${model}" to ${describeEnvironment(target)}? Build → Package → Convert → Auth → Deploy (pac). Deploy type: Full. Cloud-side database sync: ${modes.value}. ${UDE_WARNINGS}`
  }
}

/** Without a UDE profile, the sync is the local one. */
export function confirmSync(model: string, target: DeployTarget, onConfirm: () => void): void {
  // The cloud sync covers all modules, so its text names the environment and not the model. The
  // local one works from the model's last build and names that.
  const text = target.profile
    ? `Synchronize the cloud database of ${describeEnvironment(target)}? Runs a FULL cloud-side database sync for all modules via pac (pac package deploy --db-sync Full). ${UDE_WARNINGS}`
    : `Synchronize the database against the last successful build of "${model}"? Requires an elevated Tarnforge (Run as administrator). Syncing stale or uncompiled binaries reports success but syncs nothing — the sync is refused if "${model}"'s compiled binaries are missing or older than its source XML.`
  pipelineConfirmDialog('Database Sync', 'Synchronize', target, [h('div', {}, text)], onConfirm)
}

/**
 * Expects a target with a profile. `confirmSync` tests for one first, and `runDeploy` turns to the
 * OneBox dialog when there is none.
 */
function describeEnvironment({ profile }: DeployTarget): string {
  return `environment "${profile?.name ?? '(unnamed)'}" (${profile?.dataverseUrl})`
}

function describeLastDeploy(last: LastDeployAnchor | null): string {
  // The first 12 characters are enough to recognize a package: "0123456789abcdef" is shown as
  // "0123456789ab…".
  const hash = last?.packageHash ? ` (package sha256 ${last.packageHash.slice(0, 12)}…)` : ''
  return `Last successful deploy to this environment: ${last ? last.ts + hash : 'none recorded.'}`
}

/**
 * The folder warning goes above the content so that it is read first, and the target follows
 * below. Cancel closes the dialog without calling `onOk`.
 */
function pipelineConfirmDialog(
  title: string,
  okLabel: string,
  { description, otherFolder }: DeployTarget,
  content: HTMLElement[],
  onOk: () => void,
) {
  const dialog = openModalDialog({
    id: 'scaffold-overlay',
    title,
    content: [
      ...(otherFolder ? [h('p', { className: 'note text-warning' }, otherFolder)] : []),
      ...content,
      h('div', { className: 'deploy-target' }, description),
    ],
    buttons: [
      formButton(okLabel, { id: 'scaffold-ok', primary: true, onclick: confirm }),
      formButton('Cancel', { id: 'scaffold-cancel', onclick: () => dialog.requestClose() }),
    ],
    hasStatusLine: false,
    ids: { box: 'scaffold-dialog', footer: 'scaffold-buttons' },
  })

  function confirm() {
    // Closed first, so the dialog isn't left open if `onOk` throws.
    dialog.close()
    onOk()
  }
}
