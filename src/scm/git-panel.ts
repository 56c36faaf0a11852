import { createLatest } from '@tarn-forge/common/latest'
import './git-panel.css'
import { createDebounce } from '@tarn-forge/common/debounce'
import { mergeInProgressText } from '@tarn-forge/common/merge-in-progress'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type {
  GitFileChange,
  GitFileStatus,
  GitLog,
  GitOperation,
  GitOpResult,
  GitStatusResult,
  GitUnstageResult,
  RepositoryInfo,
  ShownRepository,
} from '../../host/git/channels'
import { bridge } from '../bridge'
import { h } from '../dom/h'
import { listen } from '../dom/listen'
import { dispatch } from '../dom/page-events'
import type { View } from '../layout/view'
import { showToast } from '../toast/toast'
import { toolButton } from '../widgets/buttons'
import { confirmDialog } from '../widgets/dialog-prompts'
import { addRowKeys, keepRowFocus } from '../widgets/row-keys'
import { createStatusLine } from '../widgets/status-line'
import { followState } from '../workbench/follow-state'
import { createBranchBar } from './branch-bar'
import { changeGroups } from './change-groups'
import { createCommitDrafts } from './commit-drafts'
import { confirmInit } from './confirm-init'
import { followChangedFiles } from './follow-changed-files'
import type { GitRemotePanel } from './git-remote-panel'
import { commitRow, disclosure, emptyRow, fileName } from './panel-parts'
import { reserveLastHeight } from './reserve-height'
import { createShownRoot } from './shown-root'

/** A git command changes several files of the repository, one after another. */
const GIT_CHANGE_DEBOUNCE_MS = 100
const NOT_A_REPOSITORY = 'not a git repository'
/** Leaves only the message and its button visible. */
const NO_REPOSITORY = 'no-repository'
const ORIGINS: Record<ShownRepository['origin'], string> = {
  workspace: 'Repository',
  metadata: 'Repository of the metadata root',
  packages: 'Repository of the linked packages',
}

/**
 * The Source Control section. It shows the repository that the host chooses for all views.
 * `openPath` opens a file in an editor.
 */
export function createGitPanel(
  remote: GitRemotePanel,
  openPath: (path: string, takesFocus: boolean) => Promise<void>,
): View {
  const refreshes = createLatest()
  const shownRoot = createShownRoot()
  let workspaceRoot: string | undefined
  let status: GitStatusResult | undefined
  const drafts = createCommitDrafts((root) => {
    if (root === status?.root) messageBox.value = drafts.get(root)
  })
  let drawnChanges = ''
  let isCommitting = false
  /** What git had not finished when an error was shown. The error may have been about that. */
  let operationOfError: GitOperation | undefined

  const statusLine = createStatusLine()
  statusLine.element.id = 'git-status-line'
  const branchBar = createBranchBar({
    shown: shownRoot,
    report,
    showError: (text) => showOutcome(text, true),
    onSwitched(branch) {
      // Or a commit right after the switch would be refused, as one that was meant for the former branch.
      if (status) status = { ...status, branch }
    },
    refresh: requestRefresh,
  })
  const messageBox = h('textarea', {
    id: 'git-commit-message',
    rows: 2,
    placeholder: 'Commit message (Ctrl+Enter)',
    ariaLabel: 'Commit message',
    title: 'Ctrl+Enter commits the staged changes',
    oninput: () => status && drafts.set(status.root, messageBox.value),
    onblur: updateCommitControls,
    onkeydown(event) {
      if (event.key !== 'Enter' || !(event.ctrlKey || event.metaKey)) return
      event.preventDefault()
      commitStaged().catch(reportUnexpected)
    },
  })
  const commitButton = toolButton('Commit', {
    id: 'git-commit-button',
    title: 'Commit staged changes (Ctrl+Enter)',
    primary: true,
    onclick: () => commitStaged().catch(reportUnexpected),
  })
  const mergeNote = h('p', { id: 'git-merge-note', className: 'note', hidden: true })
  const repositoryNote = h('p', { id: 'git-repository', className: 'note' })
  const groups = h('div', { id: 'git-groups' })
  addRowKeys(groups)
  const history = h('ul', { id: 'git-log' })
  const heading = h(
    'summary',
    { className: 'row section-heading' },
    h('span', { className: 'chevron' }),
    'Source Control',
  )
  const body = h(
    'div',
    { id: 'git-body' },
    repositoryNote,
    ...branchBar.elements,
    h('div', { className: 'git-controls' }, messageBox, commitButton),
    mergeNote,
    groups,
    disclosure('git-log-details', 'Commits', history),
    statusLine.element,
    remote.element,
  )
  const element = h('details', { id: 'git-panel', className: NO_REPOSITORY, open: true }, heading, body)

  const releaseHeight = reserveLastHeight(element)
  updateCommitControls()
  // A section that is created open also reports a toggle.
  let wasOpen = true
  element.ontoggle = () => {
    if (element.open && !wasOpen) requestRefresh()
    if (!element.open) releaseHeight()
    wasOpen = element.open
  }
  listen(window, 'focus', requestRefresh)
  followChangedFiles(() => element.open && requestRefresh())
  bridge.git.onChanged(createDebounce(refreshAfterChange, GIT_CHANGE_DEBOUNCE_MS).schedule)
  followState(bridge.workspace.get, bridge.workspace.onChanged, ({ root }) => setWorkspace(root)).catch(() =>
    setWorkspace(null),
  )

  return {
    element,
    focus() {
      element.open = true
      ;(messageBox.disabled ? heading : messageBox).focus()
    },
  }

  function setWorkspace(root: string | null) {
    workspaceRoot = root ?? undefined
    statusLine.clear()
    // The other views show the same repository.
    refreshAfterChange().catch(reportUnexpected)
  }

  function requestRefresh() {
    refresh().catch(reportUnexpected)
  }

  async function refresh() {
    const isNewer = refreshes.beginRefresh()
    const root = workspaceRoot
    const shown = await bridge.git.repository()
    const { status: newStatus, branches, log } = await readRepository(shown?.root)
    const projectFolder =
      shown?.origin !== 'workspace' && root && (await isProjectFolder()) ? root : undefined
    // One operation causes several refreshes. The first already shows its outcome, so don't wait for the last.
    if (root !== workspaceRoot || !isNewer()) return
    if (status?.root !== newStatus.root) {
      messageBox.value = drafts.get(newStatus.root)
      if (status) showOutcome('')
    }
    status = newStatus
    shownRoot.show(status.root)
    remote.refresh()
    element.classList.toggle(NO_REPOSITORY, !status.isRepo)
    repositoryNote.textContent = shown && describeRepository(shown)
    repositoryNote.title = status.root
    showChanges(status, projectFolder)
    branchBar.show(status, branches, log.commits.length > 0)
    showHistory(log)
    updateCommitControls()
    releaseHeight()
    const hasEnded = operationOfError !== undefined && status.operation !== operationOfError
    if (!status.isRepo || hasEnded) showOutcome('')
  }

  /** `projectFolder` can get a repository of its own. */
  function showChanges(shown: GitStatusResult, projectFolder: string | undefined) {
    mergeNote.hidden = !shown.merging
    mergeNote.textContent = mergeInProgressText(shown.root)
    // Redrawing an unchanged list would replace the row under a click that has just focused the window.
    const changes = JSON.stringify([shown, projectFolder])
    if (changes === drawnChanges) return
    drawnChanges = changes

    const content = changeGroups(shown, { signal: shownRoot.signal, report: reportChange, openFile })
    if (shown.error) content.push(h('p', { className: 'empty-message text-error' }, shown.error))
    if (content.length === 0)
      content.push(h('ul', {}, emptyRow(shown.isRepo ? 'no changes' : NOT_A_REPOSITORY)))
    if (projectFolder) content.push(initButton(projectFolder))
    keepRowFocus(groups, () => groups.replaceChildren(...content))
  }

  function showHistory({ commits }: GitLog) {
    const rows = commits.map(({ oid, message, author, date }) =>
      commitRow(oid, message, `${oid} — ${author} — ${date}`),
    )
    history.replaceChildren(...(rows.length > 0 ? rows : [emptyRow('no commits yet')]))
  }

  function updateCommitControls() {
    const mayCommit = status?.isRepo === true && !status.merging
    // A pull can begin a merge while the user writes the message.
    const isWriting = status?.isRepo === true && document.activeElement === messageBox
    messageBox.disabled = !mayCommit && !isWriting
    commitButton.disabled = !mayCommit || isCommitting
  }

  function showOutcome(text: string, isError = false) {
    operationOfError = isError ? status?.operation : undefined
    if (isError) remote.clearProgress()
    statusLine.show(text, isError ? 'error' : 'dim')
  }

  function reportChange(root: string, request: Promise<GitUnstageResult>) {
    return report(root, request, ({ keptCount }) =>
      keptCount ? `Results of the ${status?.operation} stay staged: ${keptCount}` : '',
    )
  }

  /** If another repository is shown by now, only a failure matters. */
  async function report<T>(root: string, request: Promise<GitOpResult<T>>, success: (result: T) => string) {
    const result = await request
    const text = result.ok ? success(result) : result.error
    if (root === shownRoot.root) showOutcome(text, !result.ok)
    else if (!result.ok) showToast(`${root}: ${text}`, 'error')
    await refreshAfterChange()
  }

  function refreshAfterChange() {
    const refreshed = refresh()
    dispatch('xpp:git-changed')
    return refreshed
  }

  async function commitStaged() {
    if (!status || isCommitting) return
    const typed = messageBox.value
    const message = typed.trim()
    if (!message) return showOutcome('enter a commit message', true)
    if (status.merging) return showOutcome(mergeInProgressText(status.root), true)
    const { root, staged, branch } = status
    isCommitting = true
    updateCommitControls()
    try {
      if (!(await mayLeaveOutEdits(root, staged))) return
      await report<{ oid: string }>(root, bridge.git.commit(message, root, branch), ({ oid }) => {
        drafts.set(root, textAfter(typed, drafts.get(root)))
        if (shownRoot.root === root) messageBox.value = drafts.get(root)
        return `committed ${oid.slice(0, 8)}`
      })
    } finally {
      isCommitting = false
      updateCommitControls()
    }
  }

  /** Asks if staged files have edits that were never saved, which the commit would lack. */
  async function mayLeaveOutEdits(root: string, staged: GitFileChange[]) {
    const { signal } = shownRoot
    const paths = staged.map(({ path }) => path)
    const names = await bridge.git.unsaved(paths, root)
    if (names.length === 0) return true
    return confirmDialog({
      id: 'git-confirm',
      title: 'Commit without unsaved changes?',
      message: `The commit will not include the unsaved changes of ${names.join(', ')}.`,
      okButton: { label: 'Commit' },
      signal,
    })
  }

  function initButton(folder: string) {
    const button = toolButton('Initialize Repository', {
      id: 'git-init-button',
      title: 'Create a Git repository for this project folder (seeds .gitignore + an initial commit)',
      onclick() {
        button.disabled = true
        initialize(folder)
          .catch(reportUnexpected)
          .finally(() => (button.disabled = false))
      },
    })
    return button
  }

  async function initialize(folder: string) {
    if (!(await confirmInit(folder))) return
    showOutcome('initializing repository…')
    const result = await bridge.git.init(folder)
    await refreshAfterChange()
    if (!result.ok) return showOutcome(result.reason, true)
    const commit = result.commitOid ? ` — committed ${result.commitOid.slice(0, 8)}` : ''
    showOutcome(result.already ? 'already a git repository' : `repository initialized${commit}`)
  }

  async function openFile(fullPath: string, takesFocus: boolean, status: GitFileStatus) {
    const relPath = await bridge.git.metadataPath(fullPath)
    if (relPath) dispatch('xpp:open-file', { relPath, takesFocus })
    // Conflicts are resolved in the editor, also those of a project file.
    else if (status === 'conflict') await openPath(fullPath, takesFocus)
    else showOutcome('file is outside the AOT root', true)
  }
}

/** Returns what was typed while `committed` was being committed. */
function textAfter(committed: string, text: string): string {
  return text.startsWith(committed) ? text.slice(committed.length).trimStart() : text
}

async function readRepository(root: string | undefined) {
  // The host answers in this order, and may still be busy for a while after a status.
  const [branches, log, status] = await Promise.all([
    // A repository that can't be opened has no branch list, but its status has the reason to show.
    bridge.git.branch(root).catch(() => ({ isRepo: false, current: null, branches: [], inUse: [] })),
    bridge.git.log(root),
    bridge.git.status(root),
  ])
  return { status, branches, log }
}

/** Whether the workspace folder holds exactly one project file. */
async function isProjectFolder(): Promise<boolean> {
  const listing = await bridge.fsops.list('').catch(() => null)
  if (!listing?.ok) return false
  return listing.entries.filter(({ kind, name }) => kind === 'file' && /\.rnrproj$/i.test(name)).length === 1
}

/** Repositories of several customers can have folders of equal names. */
function describeRepository({ root, origin, hasOthers, unversionedModel }: RepositoryInfo): string {
  const name = hasOthers ? root : fileName(root)
  const others = hasOthers ? '. Other packages are in another repository: File > Open Folder… shows it' : ''
  const unversioned = unversionedModel ? `. The active model ${unversionedModel} is in no repository` : ''
  const hints = others + unversioned
  return `${ORIGINS[origin]}: ${name}${hints}${hints && '.'}`
}
