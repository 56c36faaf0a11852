import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import trashIcon from '@vscode/codicons/src/icons/trash.svg?raw'
import type { GitBranchList, GitOpResult } from '../../host/git/channels'
import { bridge } from '../bridge'
import { h } from '../dom/h'
import { iconButton, toolButton } from '../widgets/buttons'
import { confirmDialog } from '../widgets/dialog-prompts'
import { openOnChoosingKey, selectInput, setOptions, textInput } from '../widgets/fields'

interface Handlers {
  /** Shows the outcome of a request and refreshes the panel. */
  report(request: Promise<GitOpResult>, success: () => string): Promise<void>
  showError(text: string): void
  refresh(): void
}

const NEW_BRANCH_OPTION = '__create__'

/** The current branch, with the controls to switch, create and delete branches. */
export function createBranchBar({ report, showError, refresh }: Handlers) {
  let root = ''
  let current: string | null = null
  const label = h('span', { id: 'git-branch-label', className: 'row-text' })
  const select = selectInput([], {
    id: 'git-branch-select',
    ariaLabel: 'Branch',
    disabled: true,
    onchange: choose,
    onkeydown: openOnChoosingKey,
  })
  const deleteButton = iconButton({ svg: trashIcon }, 'Delete the branch selected in the dropdown', {
    id: 'git-branch-delete',
    disabled: true,
    onclick: () => deleteSelectedBranch().catch(reportUnexpected),
  })
  const refreshButton = iconButton({ glyph: '⟳' }, 'Refresh', { id: 'git-refresh', onclick: refresh })
  const nameInput = textInput({
    placeholder: 'new branch name',
    onkeydown(event) {
      if (event.isComposing) return
      if (event.key === 'Enter') create()
      else if (event.key === 'Escape') {
        select.focus()
        createRow.hidden = true
      }
    },
  })
  const createRow = h(
    'div',
    { id: 'git-create-row', className: 'git-controls', hidden: true },
    nameInput,
    toolButton('Create', { onclick: create }),
  )

  return {
    elements: [
      h('div', { className: 'git-controls' }, label, select, deleteButton, refreshButton),
      createRow,
    ],

    show(repoRoot: string, list: GitBranchList, hasCommits: boolean) {
      root = repoRoot
      current = list.current
      label.textContent = list.isRepo
        ? `⎇ ${current ?? (hasCommits ? '(detached HEAD)' : '(no commits)')}`
        : ''
      label.title = label.textContent
      select.disabled = deleteButton.disabled = !list.isRepo
      // A branch without commits is not listed. Without it "New branch" would be selected, and couldn't be chosen.
      const names = current && !list.branches.includes(current) ? [current, ...list.branches] : list.branches
      // Many fonts lack the full-width plus sign.
      const newBranch = { value: NEW_BRANCH_OPTION, label: '+ New branch…', text: '＋ New branch…' }
      const options = [...names, newBranch]
      setOptions(select, list.isRepo ? options : [], current ?? undefined)
    },
  }

  function choose() {
    const name = select.value
    if (name !== NEW_BRANCH_OPTION) {
      report(bridge.git.checkout(name, false, root), () => `switched to ${name}`).catch(reportUnexpected)
      return
    }
    select.value = current ?? select.options[0]?.value ?? ''
    createRow.hidden = false
    nameInput.value = ''
    nameInput.focus()
  }

  function create() {
    const name = nameInput.value.trim()
    if (!name) return
    report(bridge.git.checkout(name, true, root), () => {
      if (createRow.contains(document.activeElement)) select.focus()
      createRow.hidden = true
      return `created ${name}`
    }).catch(reportUnexpected)
  }

  async function deleteSelectedBranch() {
    const name = select.value
    // The panel may show another repository by the time the question is answered.
    const askedRoot = root
    if (!name || name === NEW_BRANCH_OPTION) return showError('select a branch to delete')
    if (name === current) return showError(`cannot delete the checked-out branch '${name}'`)
    if (
      await confirmDialog({ id: 'git-confirm', title: 'Delete branch', message: `Delete branch '${name}'?` })
    )
      await report(bridge.git.deleteBranch(name, askedRoot), () => `deleted ${name}`)
  }
}
