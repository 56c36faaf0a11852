/*
 * Keeps a small section with the git state of one folder and a single button whose action depends
 * on that state. Each status answer is drawn by one function, which also picks the current action;
 * the button and the menu row both use that choice. Status is read again on page events, file
 * changes and git notifications, and only the latest read may draw. A successful action on the
 * shown folder announces itself with the same page event, so the section updates through its
 * normal path.
 */
import { createLatest } from '@tarn-forge/common/latest'
import type { GitStatusResult } from '../../host/git/channels'
import { bridge } from '../bridge'
import { h } from '../dom/h'
import { dispatch, onPageEvent } from '../dom/page-events'
import { changedFileCount } from '../scm/change-count'
import { confirmInit } from '../scm/confirm-init'
import { followChangedFiles } from '../scm/follow-changed-files'
import { announceRemoteFailure } from '../scm/remote-failure'
import { showToast } from '../toast/toast'
import type { MenuRow } from '../widgets/context-menu'
import { guardedBridgeCall } from './project-requests'
import { projectButton, projectSection } from './project-section'

/** Shows whether the project's folder is in a repository, and offers to create one or to publish its branch. */
export function createGitStrip(showSourceControl: () => void) {
  const initAction = {
    label: 'Initialize Repository…',
    tooltip:
      'Run git init, write the F&O .gitignore and make an initial commit — in process, no git executable needed',
    run: initProjectRepository,
  }
  const publishAction = {
    label: 'Publish…',
    tooltip: 'Publish the branch (push -u)',
    run: publishProjectBranch,
  }
  const line = h('p', { className: 'projects-git-line' })
  // Folder and action are read at the click, so one button serves both actions and needs no new
  // handler after a redraw.
  const button = projectButton('', { onclick: () => folder && action.run(folder) })
  const element = projectSection('projects-git', 'Git', line, button)
  const latest = createLatest()
  let folder: string | null = null
  let action = initAction

  onPageEvent('xpp:git-changed', loadProjectGitStatus)
  // These notifications are ignored while the section isn't visible. The page event above and
  // `show` load regardless of visibility.
  const refreshIfVisible = () => element.checkVisibility() && void loadProjectGitStatus()
  followChangedFiles(refreshIfVisible)
  bridge.git.onChanged(refreshIfVisible)

  return {
    element,
    refresh: () => void loadProjectGitStatus(),
    /** Takes the project's absolute folder, or null without a project. */
    show(projectFolder: string | null) {
      // Compared before the folder is replaced. Only a different folder falls back to "loading…";
      // the same one keeps its text until the new status arrives.
      if (projectFolder !== folder) render(undefined, 'loading…')
      folder = projectFolder
      element.hidden = folder === null
      void loadProjectGitStatus()
    },
    menuRow(): MenuRow {
      // Captures the folder and action when the row is built, so an open menu still acts on the
      // project it was opened for, even if another is shown by the time of the click.
      const [root, { label, run }] = [folder, action]
      return { label, run: () => root && run(root) }
    },
  }

  async function loadProjectGitStatus() {
    // Begun before the null test, so that switching to no project also outdates a status read
    // still under way.
    const isCurrent = latest.begin()
    if (folder === null) return
    const status = await guardedBridgeCall(bridge.git.status(folder), 'git status failed')
    if (isCurrent()) render(status, 'git status failed')
  }

  function render(status: GitStatusResult | undefined, textWithoutStatus: string) {
    // Without a status the action falls back to initialising. The button is hidden then, but a
    // menu row built at that moment carries this action.
    action = status?.isRepo ? publishAction : initAction
    line.textContent = status ? describe(status) : textWithoutStatus
    line.classList.toggle('text-dim', !status)
    button.hidden = !status
    button.textContent = action.label
    button.title = action.tooltip
  }

  async function initProjectRepository(root: string) {
    // Stops both when the user declines and when the files could not be listed.
    if (!(await guardedBridgeCall(confirmInit(root), 'could not list the files of the project'))) return
    const result = await guardedBridgeCall(bridge.git.init(root), 'could not create the repository')
    if (!result) return
    if (!result.ok) {
      // If the refusal names an existing repository, its path is added so that the user can see
      // which one is meant.
      const { reason, existingRepoRoot } = result
      return showToast(existingRepoRoot ? `${reason} (existing repo: ${existingRepoRoot})` : reason, 'error')
    }
    if (result.already) announce('the project folder is already a git repository')
    else announce(`repository initialized${result.commitOid ? ' with an initial commit' : ''}`)
  }

  async function publishProjectBranch(root: string) {
    // Neither a missing result nor a refusal reaches `announce`, so the Source Control view is
    // opened only after success.
    const result = await guardedBridgeCall(bridge.gitRemote.publish({ root }), 'could not publish the branch')
    // Another project may be shown by now.
    const prefix = root === folder ? '' : `${root}: `
    // For a project that is no longer shown, a toast with its path is all: no reload, and no
    // switch to the Source Control view.
    if (result?.ok && prefix) showToast(`${prefix}branch published`)
    else if (result?.ok) announce('branch published')
    else if (result) announceRemoteFailure(root, `${prefix}publish failed`, result.stderr)
  }

  function announce(successText: string) {
    showToast(successText)
    // The section listens to this event itself, which is how its button changes from Initialize to
    // Publish after a new repository.
    dispatch('xpp:git-changed')
    showSourceControl()
  }
}

/**
 * The order matters: a folder outside a repository is reported first, then an error, and only a
 * status without either has its branch and changes described.
 */
function describe(status: GitStatusResult): string {
  if (!status.isRepo) return 'No git repository for this project folder.'
  if (status.error) return status.error
  return `Repository: ${status.branch ?? '(unknown branch)'} — ${changedFileCount(status)} change(s)`
}
