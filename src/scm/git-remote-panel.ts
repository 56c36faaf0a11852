import { messageOf } from '@tarn-forge/common/ipc-result'
import { createLatest } from '@tarn-forge/common/latest'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { RemoteCommit, RemoteFailureKind, RemoteOp, RemoteState } from '../../host/git-remote/channels'
import { bridge } from '../bridge'
import { h } from '../dom/h'
import { onPageEvent } from '../dom/page-events'
import { toolButton } from '../widgets/buttons'
import { confirmDialog } from '../widgets/dialog-prompts'
import { createCheckboxField } from '../widgets/fields'
import { commitRow, disclosure, emptyRow } from './panel-parts'
import { announceRemoteFailure, signInHint } from './remote-failure'

export interface GitRemotePanel {
  element: HTMLElement
  /** Reads the state again. */
  refresh(): void
  /** Makes room for a newer message: both have the same place above the buttons. */
  clearProgress(): void
}

const PROGRESS_LENGTH = 140
const PUBLISH_FIRST = 'Publish the branch first (push -u)'
const HINTS: Partial<Record<RemoteFailureKind, string>> = {
  diverged: 'diverged — review Incoming/Outgoing above and resolve by hand (no silent merge)',
  'no-upstream': 'no upstream — use Publish branch (push -u)',
  rejected: 'rejected — Fetch first, review Incoming, then Pull',
}

/** Fetch, pull, push and publish, for the repository that the panel above shows. */
export function createGitRemotePanel(): GitRemotePanel {
  const { gitRemote } = bridge
  const refreshes = createLatest()
  let shownRoot = ''
  let shownBranch: string | null = null
  let isBusy = false
  /** Whether the panel shows that the branches have diverged, which a merge in the terminal resolves. */
  let hasDiverged = false

  const stateLine = h('p', { id: 'git-remote-state', className: 'status-line' })
  const button = (op: RemoteOp, label: string, action = () => runOperation(op)) =>
    toolButton(label, { id: `git-remote-${op}`, onclick: () => action().catch(reportUnexpected) })
  const fetchButton = button('fetch', 'Fetch')
  const pullButton = button('pull', 'Pull')
  const pushButton = button('push', 'Push')
  const publishButton = button('publish', 'Publish branch', () =>
    confirmPublish('Publish the current branch to its remote (push -u)?'),
  )
  const autoFetch = createCheckboxField('Auto-fetch every 3 min', {
    id: 'git-remote-autofetch-box',
    onchange: () => void switchAutoFetch(),
  })
  autoFetch.element.id = 'git-remote-autofetch'
  autoFetch.element.title = 'Starts once you have fetched, pulled or pushed here yourself'
  const incoming = createCommitList('git-remote-incoming', 'Incoming (would come down on pull)')
  const outgoing = createCommitList('git-remote-outgoing', 'Outgoing (would go up on push)')
  const progress = h('p', { id: 'git-remote-progress', className: 'status-line text-dim', role: 'status' })
  const errorSummary = h('span', { id: 'git-remote-error-summary', className: 'text-error' })
  const errorText = h('pre', { id: 'git-remote-error-text' })
  const errorBlock = disclosure('git-remote-error', errorSummary, errorText)
  errorBlock.hidden = true

  gitRemote.onEvent((event) => {
    if (event.type !== 'progress') {
      // The window that started the operation shows the outcome; in the others, the last output is now stale.
      if (!isBusy && event.type !== 'auto-fetched') progress.textContent = ''
      return refresh()
    }
    const text = event.text.replace(/\s+/g, ' ').trim()
    if (text) progress.textContent = text.slice(-PROGRESS_LENGTH)
  })
  onPageEvent('xpp:git-sync', () => void confirmSync().catch(reportUnexpected))
  gitRemote.prefs().then(showPrefs, reportUnexpected)

  return {
    element: h(
      'div',
      { id: 'git-remote-panel' },
      stateLine,
      autoFetch.element,
      incoming.element,
      outgoing.element,
      progress,
      errorBlock,
      // Last, so that they can stay at the lower edge of the panel whatever appears above them.
      h(
        'div',
        { id: 'git-remote-buttons', className: 'git-controls' },
        fetchButton,
        pullButton,
        pushButton,
        publishButton,
      ),
    ),
    refresh,
    clearProgress() {
      progress.textContent = ''
    },
  }

  function refresh() {
    const isNewer = refreshes.beginRefresh()
    gitRemote
      .state()
      .then((state) => {
        // A branch switch causes several refreshes. The first already shows the new branch, so don't wait for the last.
        if (!isNewer()) return
        const isOutdated = state.branch !== shownBranch || (hasDiverged && state.behind === 0)
        showState(state)
        if (isOutdated && !isBusy) clearOutcome()
      })
      .catch(reportUnexpected)
  }

  function showPrefs(prefs: { autoFetch: boolean }) {
    autoFetch.control.checked = prefs.autoFetch
  }

  async function switchAutoFetch() {
    const enabled = autoFetch.control.checked
    try {
      showPrefs(await gitRemote.setAutoFetch(enabled))
    } catch (error) {
      showPrefs({ autoFetch: !enabled })
      clearOutcome()
      showError('Auto-fetch could not be switched', messageOf(error))
    }
  }

  function showState(state: RemoteState) {
    const { available, isRepo, upstream } = state
    shownRoot = state.root
    shownBranch = state.branch
    stateLine.textContent = stateText(state)
    stateLine.title = state.remoteUrl ?? upstream ?? ''
    stateLine.classList.toggle('text-warning', !available)
    fetchButton.disabled = publishButton.disabled = !isRepo
    pullButton.disabled = pushButton.disabled = !upstream
    publishButton.hidden = upstream !== null
    const disabledTooltip = isRepo ? PUBLISH_FIRST : ''
    pullButton.title = upstream
      ? 'Pull (ff-only) — divergence is reported, never silently merged'
      : disabledTooltip
    pushButton.title = upstream ? `Push to ${upstream}` : disabledTooltip
    autoFetch.control.disabled = !available
    incoming.show(state.incoming)
    outgoing.show(state.outgoing)
  }

  function showError(summary: string, text: string | null) {
    errorSummary.textContent = summary
    errorText.textContent = text?.trim() || '(no output)'
    errorBlock.hidden = false
    // Without a hint, only this text explains the failure.
    errorBlock.open = progress.textContent === ''
    errorBlock.scrollIntoView({ block: 'nearest' })
  }

  /** For what is started in the status bar, where this panel may be hidden. */
  function announceError(summary: string, text: string | null) {
    showError(summary, text)
    announceRemoteFailure(summary, text)
  }

  function clearOutcome() {
    hasDiverged = false
    errorBlock.hidden = true
    errorText.textContent = ''
    progress.textContent = ''
  }

  async function whileBusy(text: string, work: () => Promise<RemoteState>) {
    if (isBusy) return
    isBusy = true
    clearOutcome()
    progress.textContent = text
    try {
      const state = await work()
      // Another repository may be shown by now.
      if (state.root !== shownRoot) return refresh()
      showState(state)
      // Refreshes that are still running may have read an older state.
      refreshes.cancel()
    } finally {
      isBusy = false
    }
  }

  function runOperation(op: RemoteOp, showFailure = showError, shown = shownRoot) {
    return whileBusy(`${op}…`, async () => {
      const { kind, stderr, state } = await gitRemote[op]({ shown })
      progress.textContent = kind ? (HINTS[kind] ?? signInHint(stderr)) : `${op} ok`
      if (kind) showFailure(`${op} failed (${kind})`, stderr)
      hasDiverged = kind === 'diverged' || (kind === 'rejected' && state.behind > 0)
      return state
    })
  }

  async function confirmPublish(message: string, showFailure = showError, shown = shownRoot) {
    if (await confirm('Publish branch', message, 'Publish')) await runOperation('publish', showFailure, shown)
  }

  async function confirmSync() {
    if (isBusy) return
    const { available, reason, isRepo, root, branch, upstream, ahead, behind } = await gitRemote.state()
    if (!available) return announceError('sync unavailable', reason)
    if (!isRepo) return reason ? announceError('sync unavailable', reason) : undefined
    if (!upstream)
      return confirmPublish(`Branch "${branch}" has no upstream. Publish it (push -u)?`, announceError, root)
    const message = `Sync branch "${branch}" with ${upstream}? Pull (ff-only) then push. ↓${behind} incoming · ↑${ahead} outgoing. Never automatic, never a silent merge.`
    if (!(await confirm('Sync', message, 'Sync'))) return
    await whileBusy('sync: pull…', async () => {
      const { kind, error, stderr, state } = await gitRemote.sync({ shown: root })
      // A sync has just pulled, so the advice for a rejected push doesn't apply.
      if (kind) progress.textContent = kind === 'rejected' ? '' : (HINTS[kind] ?? signInHint(stderr))
      else progress.textContent = 'sync ok (pull + push)'
      if (kind) showError(`sync ${error}`, stderr)
      const advice = kind === 'diverged' ? '\nMerge or rebase with git in the terminal.' : ''
      if (kind) announceRemoteFailure(`sync ${error}`, (stderr ?? '') + advice)
      hasDiverged = kind === 'diverged'
      return state
    })
  }
}

function stateText({ available, reason, isRepo, upstream, ahead, behind }: RemoteState): string {
  if (!available) return `Remote unavailable: ${reason}`
  if (!isRepo) return reason ?? 'not a git repository'
  return upstream ? `⇅ ${upstream} ↑${ahead} ↓${behind}` : 'no upstream configured'
}

function createCommitList(id: string, title: string) {
  const label = h('span', { className: 'git-commit-list-title' }, title)
  const list = h('ul')
  return {
    element: disclosure(id, label, list),
    show(commits: RemoteCommit[]) {
      const count = ` (${commits.length})`
      label.title = title + count
      label.replaceChildren(h('span', { className: 'row-text', textContent: title }), count)
      const rows = commits.map(({ oid, message, author, date }) =>
        commitRow(oid, `${message} — ${author}`, date),
      )
      list.replaceChildren(...(rows.length > 0 ? rows : [emptyRow('none')]))
    },
  }
}

function confirm(title: string, message: string, okLabel: string): Promise<boolean> {
  return confirmDialog({
    id: 'scaffold-overlay',
    ids: { box: 'scaffold-dialog', footer: 'scaffold-buttons' },
    title,
    message,
    okButton: { id: 'scaffold-ok', label: okLabel },
    cancelButton: { id: 'scaffold-cancel' },
  })
}
