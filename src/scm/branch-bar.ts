import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import trashIcon from '@vscode/codicons/src/icons/trash.svg?raw'
import type { GitBranchList, GitOpResult, GitStatusResult } from '../../host/git/channels'
import { bridge } from '../bridge'
import { h } from '../dom/h'
import { iconButton, toolButton } from '../widgets/buttons'
import { confirmDialog } from '../widgets/dialog-prompts'
import { actionSelect, setOptions, textInput } from '../widgets/fields'
import { refreshIcon } from '../widgets/icon'
import { rowLabel } from '../widgets/row-label'
import { askBranchToDelete, commitList } from './delete-branch-dialog'
import type { ShownRoot } from './shown-root'

interface Handlers {
  shown: ShownRoot
  /** Shows the outcome of a request for the repository, and refreshes the panel. */
  report(root: string, request: Promise<GitOpResult>, success: () => string): Promise<void>
  showError(text: string): void
  /** Called before the panel is refreshed, which takes seconds in a large repository. */
  onSwitched(branch: string): void
  refresh(): void
}

const NEW_BRANCH_OPTION = '__create__'

/** The current branch, with the controls to switch, create and delete branches. */
export function createBranchBar({ shown, report, showError, onSwitched, refresh }: Handlers) {
  let root = ''
  let current: string | null = null
  /** Whether a switch would leave a detached HEAD, whose commits may be on no branch. */
  let leavesCommits = false
  /** Drawn in place of the list's own text, which could only be cut at its end. */
  const label = h('span', { id: 'git-branch-label' })
  const select = actionSelect([], {
    id: 'git-branch-select',
    ariaLabel: 'Branch',
    disabled: true,
    onchange: () => choose().catch(reportUnexpected),
  })
  const deleteButton = iconButton({ svg: trashIcon }, 'Delete a branch…', {
    id: 'git-branch-delete',
    disabled: true,
    onclick: () => deleteBranch().catch(reportUnexpected),
  })
  const refreshButton = iconButton(refreshIcon, 'Refresh', { id: 'git-refresh', onclick: refresh })
  const nameInput = textInput({
    placeholder: 'new branch name',
    onkeydown(event) {
      if (event.isComposing) return
      if (event.key === 'Enter') {
        // Or the same key press would also confirm the question that opens.
        event.preventDefault()
        create().catch(reportUnexpected)
      } else if (event.key === 'Escape') {
        select.focus()
        createRow.hidden = true
      }
    },
  })
  const createRow = h(
    'div',
    { id: 'git-create-row', className: 'git-controls', hidden: true },
    nameInput,
    toolButton('Create', { onclick: () => create().catch(reportUnexpected) }),
  )

  return {
    elements: [
      h(
        'div',
        { className: 'git-controls' },
        h('div', { className: 'git-branch' }, select, label),
        deleteButton,
        refreshButton,
      ),
      createRow,
    ],

    show(status: GitStatusResult, list: GitBranchList, hasCommits: boolean) {
      // The typed name was meant for the other repository.
      if (status.root !== root) hideCreateRow()
      root = status.root
      current = list.current
      leavesCommits = current === null && hasCommits && !status.operation
      const branch = `⎇ ${current ?? (hasCommits ? '(detached HEAD)' : '(no commits)')}`
      label.replaceChildren(...(list.isRepo ? [rowLabel(branch)] : []))
      select.title = label.textContent
      select.disabled = deleteButton.disabled = !list.isRepo
      // A branch without commits is not listed. Without it "New branch" would be selected, and couldn't be chosen.
      const names = current && !list.branches.includes(current) ? [current, ...list.branches] : list.branches
      // Many fonts lack the full-width plus sign.
      const newBranch = { value: NEW_BRANCH_OPTION, label: '+ New branch…', text: '＋ New branch…' }
      const options = [...names, newBranch]
      setOptions(select, list.isRepo ? options : [], current ?? undefined)
      showCurrent()
    },
  }

  /** On a detached HEAD nothing is selected, so that every branch can be chosen. */
  function showCurrent() {
    if (current === null) select.selectedIndex = -1
    else select.value = current
  }

  function hideCreateRow() {
    if (createRow.contains(document.activeElement)) select.focus()
    createRow.hidden = true
  }

  async function choose() {
    const name = select.value
    // The panel may show another repository by the time the question is answered.
    const askedRoot = root
    if (name === NEW_BRANCH_OPTION) {
      showCurrent()
      createRow.hidden = false
      nameInput.value = ''
      nameInput.focus()
    } else if (await mayLeaveCommits(`Switch to ${name}`, askedRoot, shown.signal))
      await report(askedRoot, bridge.git.checkout(name, false, askedRoot), () => {
        if (root === askedRoot) onSwitched(name)
        return `switched to ${name}`
      })
    else showCurrent()
  }

  async function mayLeaveCommits(title: string, askedRoot: string, signal: AbortSignal): Promise<boolean> {
    if (!leavesCommits) return true
    const unshared = await bridge.git.unsharedCommits(askedRoot)
    if (unshared.count === 0) return true
    return confirmDialog({
      id: 'git-confirm',
      title,
      message: `${commitList(unshared)}\n\nTo keep them, cancel and create a branch first.`,
      okButton: { label: 'Leave them behind' },
      signal,
    })
  }

  async function create() {
    const name = nameInput.value.trim()
    if (!name) return
    const askedRoot = root
    const { signal } = shown
    const { branches, current } = await bridge.git.branch(askedRoot)
    // Enter was pressed twice, and the branch has just been created.
    if (name === current && root === askedRoot) return hideCreateRow()
    const exists = branches.includes(name)
    const title = `Switch to the existing branch ${name}`
    if (exists && !(await mayLeaveCommits(title, askedRoot, signal))) return
    await report(askedRoot, bridge.git.checkout(name, !exists, askedRoot), () => {
      if (root === askedRoot) {
        hideCreateRow()
        onSwitched(name)
      }
      return exists ? `${name} already exists: switched to it` : `created ${name}`
    })
  }

  async function deleteBranch() {
    const askedRoot = root
    const { signal } = shown
    const { branches, inUse } = await bridge.git.branch(askedRoot)
    const names = branches.filter((name) => !inUse.includes(name))
    if (names.length === 0) return showError('there is no other branch to delete')
    const chosen = await askBranchToDelete(askedRoot, names, signal)
    if (chosen)
      await report(
        askedRoot,
        bridge.git.deleteBranch(chosen.name, askedRoot, chosen.tip),
        () => `deleted ${chosen.name}`,
      )
  }
}
