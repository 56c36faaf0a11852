import { messageOf } from '@tarn-forge/common/ipc-result'
import { createLatest } from '@tarn-forge/common/latest'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { RemoteCommit, RemoteOp, RemoteOpResult, RemoteState } from '../../host/git-remote/channels'
import { bridge } from '../bridge'
import { h } from '../dom/h'
import { onPageEvent } from '../dom/page-events'
import { toolButton } from '../widgets/buttons'
import { confirmDialog } from '../widgets/dialog-prompts'
import { createCheckboxField } from '../widgets/fields'
import { commitRow, disclosure, emptyRow } from './panel-parts'
import { announceRemoteFailure, signInHint } from './remote-failure'
import { createShownRoot } from './shown-root'

export interface GitRemotePanel {
  element: HTMLElement
  /** Reads the state again. */
  refresh(): void
  /** Makes room for a newer message: both have the same place above the buttons. */
  clearProgress(): void
}

/** The operation that this window runs on a repository, or the outcome of the last one. */
interface Activity {
  isBusy: boolean
  /** What git does, then the result or some advice. */
  progress: string
  error: { summary: string; text: string } | null
  /** The branch that was checked out when the outcome was shown. */
  branch: string | null
  /** Whether the outcome is that the branches have diverged, which a merge in the terminal resolves. */
  hasDiverged: boolean
}

type Outcome = Pick<RemoteOpResult, 'kind' | 'remote' | 'state'> & { stderr: string | null }

const PROGRESS_LENGTH = 140
const PUBLISH_FIRST = 'Publish the branch first (push -u)'

/** Returns what the user can do about a failure; "" if git's own output has to explain it. */
function adviceFor({ kind, stderr, remote, state }: Outcome) {
  const { root, branch, upstream, ahead } = state
  if (kind === 'no-upstream') return 'no upstream — use Publish branch (push -u)'
  if (kind !== 'diverged' && kind !== 'rejected') return signInHint(stderr, root)
  if (upstream && ahead === 0)
    return `${kind} — the server has newer commits, and you have none to push. Use Pull`
  // Pull only fast-forwards, which is impossible once both sides have commits. Most users have uncommitted changes, with
  // which git refuses to rebase unless it stashes them.
  const source = upstream ? '' : ` ${remote} ${branch}`
  return `${kind} — both sides have new commits. To put yours on top, run in the terminal: git -C "${root}" pull --rebase --autostash${source}`
}

/** Fetch, pull, push and publish, for the repository that the panel above shows. */
export function createGitRemotePanel(): GitRemotePanel {
  const { gitRemote } = bridge
  const refreshes = createLatest()
  const shown = createShownRoot()
  let shownBranch: string | null = null
  /** By the top folder of the repository. The panel shows that of the shown one. */
  const activities = new Map<string, Activity>()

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
  const progressLine = h('p', {
    id: 'git-remote-progress',
    className: 'status-line text-dim',
    role: 'status',
  })
  const errorSummary = h('span', { id: 'git-remote-error-summary', className: 'text-error' })
  const errorText = h('pre', { id: 'git-remote-error-text' })
  const errorBlock = disclosure('git-remote-error', errorSummary, errorText)
  errorBlock.hidden = true

  gitRemote.onEvent((event) => {
    if (event.type === 'auto-fetched') return refresh()
    if (event.type === 'prefs') return showPrefs(event)
    const activity = activityOf(event.root)
    if (event.type === 'progress') {
      // Git overwrites the line that shows its progress.
      const text = event.text
        .trim()
        .split(/[\r\n]/)
        .at(-1)!
        .replace(/\s+/g, ' ')
      if (text) activity.progress = text.slice(-PROGRESS_LENGTH)
      return showActivity()
    }
    // The window that started the operation shows the outcome; in the others, the last output is now stale.
    if (!activity.isBusy) activity.progress = ''
    showActivity()
    refresh()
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
      progressLine,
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
      activityOf(shown.root).progress = ''
      showActivity()
    },
  }

  function refresh() {
    readState().catch(reportUnexpected)
  }

  async function readState(): Promise<RemoteState> {
    const isNewer = refreshes.beginRefresh()
    const state = await gitRemote.state()
    // A branch switch causes several refreshes. The first already shows the new branch, so don't wait for the last.
    if (!isNewer()) return state
    const activity = activityOf(state.root)
    const isOutdated = state.branch !== activity.branch || (activity.hasDiverged && state.behind === 0)
    if (!activity.isBusy) {
      if (isOutdated) clearOutcome(activity)
      activity.branch = state.branch
    }
    showState(state)
    return state
  }

  function activityOf(root: string): Activity {
    const activity = activities.get(root) ?? {
      isBusy: false,
      progress: '',
      error: null,
      branch: null,
      hasDiverged: false,
    }
    activities.set(root, activity)
    return activity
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
      clearOutcome(activityOf(shown.root))
      showError(shown.root, 'Auto-fetch could not be switched', messageOf(error))
    }
  }

  function showState(state: RemoteState) {
    const { available, isRepo, upstream } = state
    shown.show(state.root)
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
    showActivity()
  }

  function showActivity() {
    const { progress, error } = activityOf(shown.root)
    progressLine.textContent = progress
    errorBlock.hidden = !error
    errorSummary.textContent = error?.summary ?? ''
    errorText.textContent = error?.text ?? ''
  }

  /**
   * Shows a failure. It is also announced with `announcement`, for what is started in the status bar, where this panel
   * may be hidden, or if another repository is shown by now.
   */
  function showError(root: string, summary: string, text: string | null, announcement?: string | null) {
    const activity = activityOf(root)
    activity.error = { summary, text: text?.trim() || '(no output)' }
    if (root !== shown.root) return announceRemoteFailure(root, `${root}: ${summary}`, announcement ?? text)
    showActivity()
    // Without a hint, only this text explains the failure.
    errorBlock.open = activity.progress === ''
    errorBlock.scrollIntoView({ block: 'nearest' })
    if (announcement !== undefined) announceRemoteFailure(root, summary, announcement)
  }

  function clearOutcome(activity: Activity) {
    Object.assign(activity, { progress: '', error: null, hasDiverged: false })
  }

  async function whileBusy(root: string, text: string, work: (activity: Activity) => Promise<RemoteState>) {
    const activity = activityOf(root)
    if (activity.isBusy) return
    clearOutcome(activity)
    activity.isBusy = true
    activity.progress = text
    showActivity()
    try {
      const state = await work(activity)
      activity.branch = state.branch
      // Another repository may be shown by now.
      if (state.root !== shown.root) return refresh()
      showState(state)
      // Refreshes that are still running may have read an older state.
      refreshes.cancel()
    } finally {
      activity.isBusy = false
    }
  }

  function runOperation(
    op: RemoteOp,
    { root, branch } = { root: shown.root, branch: shownBranch },
    isAnnounced = false,
  ) {
    return whileBusy(root, `${op}…`, async (activity) => {
      const result = await gitRemote[op]({ shown: root, branch })
      const { kind, stderr, state } = result
      activity.progress = kind ? adviceFor(result) : `${op} ok`
      if (kind) showError(root, `${op} failed (${kind})`, stderr, isAnnounced ? stderr : undefined)
      activity.hasDiverged = kind === 'diverged' || (kind === 'rejected' && state.behind > 0)
      return state
    })
  }

  async function confirmPublish(message: string, target?: Pick<RemoteState, 'root' | 'branch'>) {
    const { root, branch } = target ?? { root: shown.root, branch: shownBranch }
    if (await confirm('Publish branch', message, 'Publish', shown.signal))
      await runOperation('publish', { root, branch }, target !== undefined)
  }

  async function confirmSync() {
    if (activityOf(shown.root).isBusy) return
    const state = await readState()
    const { available, reason, isRepo, root, branch, upstream, ahead, behind } = state
    // Another repository was shown while this state was read.
    if (root !== shown.root) return
    if (!available || (!isRepo && reason)) return showError(root, 'sync unavailable', reason, reason)
    if (!isRepo) return
    if (!upstream) return confirmPublish(`Branch "${branch}" has no upstream. Publish it (push -u)?`, state)
    const message = `Sync branch "${branch}" with ${upstream}? Pull (ff-only) then push. ↓${behind} incoming · ↑${ahead} outgoing. Never automatic, never a silent merge.`
    if (!(await confirm('Sync', message, 'Sync', shown.signal))) return
    await whileBusy(root, 'sync: pull…', async (activity) => {
      const result = await gitRemote.sync({ shown: root, branch })
      const { kind, error, stderr, state } = result
      // A sync has just pulled, so the advice for a rejected push doesn't apply.
      if (kind) activity.progress = kind === 'rejected' ? '' : adviceFor(result)
      else activity.progress = 'sync ok (pull + push)'
      const advice = kind === 'diverged' ? `\n${activity.progress}` : ''
      if (kind) showError(root, `sync ${error}`, stderr, (stderr ?? '') + advice)
      activity.hasDiverged = kind === 'diverged'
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

function confirm(title: string, message: string, okLabel: string, signal: AbortSignal): Promise<boolean> {
  return confirmDialog({
    id: 'scaffold-overlay',
    ids: { box: 'scaffold-dialog', footer: 'scaffold-buttons' },
    title,
    message,
    okButton: { id: 'scaffold-ok', label: okLabel },
    cancelButton: { id: 'scaffold-cancel' },
    signal,
  })
}
