/*
 * Turns the lists of a git status into groups of rows, with buttons that stage, unstage, discard
 * or resolve. The small builders in `changeGroups` return plain `Action` objects, which
 * `actionButton` draws and `run` carries out: first the question, if there is one, then `send`,
 * whose promise goes to `report`. The rows aren't updated here after an action; that is left to
 * the refresh that `report` makes. The root is read once at the start, so an action that is
 * answered late still goes to the repository whose rows were clicked.
 */
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import addIcon from '@vscode/codicons/src/icons/add.svg?raw'
import removeIcon from '@vscode/codicons/src/icons/remove.svg?raw'
import type {
  GitChangeList,
  GitFileChange,
  GitFileStatus,
  GitStatusResult,
  GitUnstageResult,
} from '../../host/git/channels'
import { bridge } from '../bridge'
import { h } from '../dom/h'
import { iconButton } from '../widgets/buttons'
import { confirmDialog } from '../widgets/dialog-prompts'
import { type Icon, resetIcon } from '../widgets/icon'
import { opensDocument } from '../widgets/open-row'
import { rowGroups } from '../widgets/row-groups'
import { rowPath } from '../widgets/row-label'
import { changeCount } from './change-count'

interface Handlers {
  /** Closes the questions of the actions. */
  signal: AbortSignal
  /** Shows the outcome of a request for the repository, and refreshes the panel. */
  report(root: string, request: Promise<GitUnstageResult>): Promise<void>
  openFile(fullPath: string, takesFocus: boolean, status: GitFileStatus): Promise<void>
}

interface Action {
  icon: Icon
  tooltip: string
  /** Asked first, with `verb` on the button that agrees. */
  question?: string
  verb?: string
  /** Called when the question is shown. */
  onAsk?(): void
  send(): Promise<GitUnstageResult>
}

const GIT_STATUS_GLYPHS: Record<GitFileStatus, string> = {
  modified: 'M',
  added: 'A',
  deleted: 'D',
  untracked: 'U',
  conflict: '!',
}

/** Enough rows to fill the panel; the others are created when they are scrolled into view. */
const EAGER_ROWS = 100

/** Builds the groups that have changes. Their actions stay bound to the repository of this status. */
export function changeGroups(status: GitStatusResult, { signal, report, openFile }: Handlers): HTMLElement[] {
  const { root } = status
  const { git } = bridge
  const stage = (path: string, tooltip: string) => ({
    icon: { svg: addIcon },
    tooltip,
    verb: 'Stage',
    send: () => git.stage([path], root),
  })
  const unstage = (path: string) => ({
    icon: { svg: removeIcon },
    tooltip: 'Unstage',
    verb: 'Unstage',
    question: status.operation
      ? `If ${path} is a result of the ${status.operation}, its commit will then lack that change. Unstage it?`
      : undefined,
    send: () => git.unstage([path], root),
  })
  const discard = ({ path, status }: GitFileChange) => {
    const isNew = status === 'untracked'
    // Filled by `onAsk` and awaited by `send`, which relies on `run` calling them in that order.
    // Each row has its own variable, because `discard` is called once per row.
    let modified: Promise<number[]>
    return {
      icon: resetIcon,
      tooltip: isNew ? 'Delete this untracked file' : 'Discard changes',
      question: isNew ? `Permanently delete ${path}?` : `Discard the unstaged changes to ${path}?`,
      verb: isNew ? 'Delete' : 'Discard',
      // The numbers are requested when the question opens, not after the answer, so that they
      // belong to the file as it was when the user was asked. `send` hands them to the host with
      // the request.
      onAsk() {
        modified = git.modified([path], root)
      },
      send: async () => git.discard([path], root, await modified),
    }
  }
  // Takes the icon, tooltip and verb of a stage action, and replaces its `send`. The spread has to
  // come first, or it would put the plain `send` back.
  const resolve = (change: GitFileChange) => ({
    ...stage(change.path, 'Mark resolved — stage this file'),
    question: lossOfResolving(root, change),
    // The first request doesn't allow any loss. If the host refuses and lists `lost` elements, a
    // second question shows its error, and agreement sends the same path again with that list.
    // After a cancel the first failure is returned, so that `report` still has an outcome to show.
    async send() {
      const result = await git.stage([change.path], root)
      if (result.ok || !('lost' in result)) return result
      const agreed = await confirmDialog({
        id: 'git-confirm',
        title: 'Mark resolved without these elements?',
        message: `${result.error}. To keep them, cancel, and add them to the project again.`,
        okButton: { label: 'Stage' },
        signal,
      })
      return agreed ? git.stage([change.path], root, result.lost) : result
    },
  })
  // These have no question, so `run` sends them at once.
  const unstageAll = { icon: { svg: removeIcon }, tooltip: 'Unstage all', send: () => git.unstageAll(root) }
  const stageAll = { icon: { svg: addIcon }, tooltip: 'Stage all', send: () => git.stageAll(root) }

  // `group` returns an empty array for an empty list, so that the spread leaves out the header as
  // well.
  return [
    ...group('Merge Changes', 'conflicts', [], (change) => [resolve(change)]),
    ...group('Staged Changes', 'staged', [unstageAll], ({ path }) => [unstage(path)]),
    ...group('Changes', 'unstaged', [stageAll], (change) => [stage(change.path, 'Stage'), discard(change)]),
  ]

  function group(
    title: string,
    list: GitChangeList,
    actions: Action[],
    rowActions: (change: GitFileChange) => Action[],
  ) {
    const changes = status[list]
    if (changes.length === 0) return []
    // With 200 changes listed and 50 omitted, the header says 250, and the row added at the end
    // says "… and 50 more".
    const label = h('span', { className: 'row-text' }, `${title} (${changeCount(status, list)})`)
    const header = h('div', { className: 'row git-group-header' }, label)
    for (const action of actions) header.append(Object.assign(actionButton(action), { tabIndex: -1 }))
    const rows = rowGroups(changes, (change) => fileRow(change, rowActions(change)), EAGER_ROWS)
    const omitted = status.omitted?.[list]
    if (omitted) rows.push(h('div', { className: 'row text-dim' }, `… and ${omitted} more`))
    return [h('div', { className: 'git-group' }, header, ...rows)]
  }

  function fileRow({ path, status, deletedBy }: GitFileChange, actions: Action[]) {
    // The search starts before the last character, so that the slash that ends a folder's path is
    // skipped: "src/new/" gives 4, and the name is "new/". A path without a slash gives -1 + 1 =
    // 0, so all of it is the name.
    const nameStart = path.lastIndexOf('/', path.length - 2) + 1
    const row = h(
      'div',
      {
        className: 'row git-file',
        tabIndex: -1,
        title: status === 'conflict' ? `${path} — resolve in the editor, then stage` : path,
      },
      h('span', { className: `git-badge git-${status}` }, GIT_STATUS_GLYPHS[status]),
      rowPath(path, nameStart),
      ...(deletedBy ? [h('span', { className: 'git-deleted-by text-dim' }, deletionText(deletedBy))] : []),
      h('span', { className: 'row-actions' }, ...actions.map(actionButton)),
    )
    return opensDocument(
      row,
      (takesFocus) => void openFile(`${root}/${path}`, takesFocus, status).catch(reportUnexpected),
    )
  }

  function actionButton(action: Action) {
    const button = iconButton(action.icon, action.tooltip, {
      onclick(event) {
        // Otherwise the click would also reach the row, which opens the file.
        event.stopPropagation()
        // The list keeps the focus of rows across a redraw, but not that of their buttons.
        button.closest<HTMLElement>('.git-file')?.focus()
        run(action).catch(reportUnexpected)
      },
    })
    return button
  }

  async function run({ tooltip, question, verb, onAsk, send }: Action) {
    const ask = () =>
      confirmDialog({
        id: 'git-confirm',
        title: tooltip,
        message: question,
        okButton: { label: verb },
        signal,
      })
    onAsk?.()
    // A cancelled question ends the action without a request or a report.
    if (question && !(await ask())) return
    await report(root, send())
  }
}

/** Returns a question if staging the file drops what one side of the conflict did. */
function lossOfResolving(
  root: string,
  { path, deletedBy, isGone, isNotMerged }: GitFileChange,
): string | undefined {
  // Checked before `deletedBy`, so a file to which both apply gets this question.
  if (isNotMerged)
    return `Git can't merge ${path}, and left it without the other side's changes. Staging it drops them. To take the other version instead, cancel and run in the terminal: git -C "${root}" checkout --theirs -- "${path}"`
  // Staging a file that is already gone accepts the deletion, so there is nothing to ask.
  if (!deletedBy || isGone) return undefined
  return `${path} was ${deletionText(deletedBy)}. Staging it keeps the file and undoes the deletion. To accept the deletion, cancel, delete the file, and stage it then.`
}

/** In the words of `git status`, in which "us" is the side that was checked out first. */
function deletionText(deletedBy: NonNullable<GitFileChange['deletedBy']>): string {
  return deletedBy === 'both' ? 'deleted by both' : `deleted by ${deletedBy}`
}
