/*
 * Fills the explorer's tree with the files of an open folder that holds no projects, and carries
 * out the actions of its menus. A new root clears what is known about projects and starts a check,
 * whose answer decides `ownsTree`; `onOwnerChanged` then tells the host to ask again. Folders are
 * listed through the bridge when the tree asks for their children, and file events refresh the
 * parent folder. Failed actions end in a toast, while a failed listing rejects.
 */
import { failedWith, messageOf } from '@tarn-forge/common/ipc-result'
import { createLatest } from '@tarn-forge/common/latest'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { ContextBridge } from '../../host/bridge/channels'
import type { FsEntry } from '../../host/explorer/channels'
import { bridge } from '../bridge'
import { fileBaseName, withNativeSeparators } from '../editor/file-uri'
import { copyText } from '../toast/copy-text'
import { showToast } from '../toast/toast'
import type { MenuRow } from '../widgets/context-menu'
import { messageNode, type Tree, type TreeNode } from '../widgets/tree'
import { followState } from '../workbench/follow-state'
import { showExplorerMenu } from './explorer-menu'

interface WorkspaceTreeHost {
  tree: Tree
  openFile(relPath: string, takesFocus: boolean): void
  /** Called when the result of `ownsTree` may have changed. */
  onOwnerChanged(): void
}

/**
 * Applies to each folder's listing, not to the tree as a whole.
 */
const WORKSPACE_TREE_ENTRY_CAP = 5000
const SEPARATOR: MenuRow = { separator: true }

/**
 * The files of the workspace folder, shown in the explorer's tree while a folder is open that holds no projects.
 * Paths are relative to that folder; the folder itself is "".
 */
export function createWorkspaceTree({ tree, openFile, onOwnerChanged }: WorkspaceTreeHost) {
  const { workspace, fsops, projects } = bridge
  const latest = createLatest()
  let root: string | null = null
  let hasProjects = false
  /** False until we know whether the folder contains projects. */
  let areProjectsKnown = false

  followState(workspace.get, workspace.onChanged, (info) => changeRoot(info.root)).catch(reportUnexpected)
  projects.onChanged(() => root !== null && void checkForProjects())
  fsops.onChanged(({ parent, removed }) => {
    // Without this, file events would change the tree while it belongs to another owner.
    if (!ownsTree()) return
    // The entry disappears at once, without waiting for the new listing of its parent.
    if (removed !== undefined) tree.remove([...pathOf(parent), removed])
    tree.refresh(pathOf(parent))
  })

  return { ownsTree, show }

  function ownsTree() {
    return root !== null && areProjectsKnown && !hasProjects
  }

  /** Shows the folder, or refreshes it if it is already shown. */
  function show() {
    if (root === null) return
    const folder = root
    // The menu rows keep the context in which the folder was shown, so a request made after a
    // switch to another folder isn't applied to that one.
    const context = bridge.currentContext()
    tree.show(`folder ${folder}`, [
      {
        key: '',
        label: fileBaseName(folder.replace(/[\\/]+$/, '')) || folder,
        tooltip: folder,
        className: 'explorer-ops-listing',
        rowClass: 'explorer-ops-root',
        startsOpen: true,
        children: () => listFolder(''),
        openMenu: (x, y) =>
          showExplorerMenu(x, y, [
            ...newRows(context, ''),
            SEPARATOR,
            revealRow(''),
            { label: 'Copy Path', run: () => copyText(folder) },
            SEPARATOR,
            { label: 'Refresh', run: show },
          ]),
      },
    ])
  }

  function changeRoot(next: string | null) {
    // An empty root counts as no folder. An unchanged root must stop here, or the known answer
    // about projects would be thrown away.
    if ((next || null) === root) return
    root = next || null
    // Until the check has ended, `ownsTree` is false, even if the previous folder had no projects
    // either.
    hasProjects = areProjectsKnown = false
    // An answer for the previous folder must not be taken for this one. Without a new folder, no
    // later check would replace the pending one.
    latest.cancel()
    if (root === null) onOwnerChanged()
    else void checkForProjects()
  }

  async function checkForProjects() {
    const isCurrent = latest.begin()
    // A failed request counts as "no projects", so that the files are still shown.
    const state = await projects.state().catch(() => null)
    if (!isCurrent()) return
    const found = state !== null && state.projects.length > 0
    // The first answer for a folder is reported even if it is "no projects": `hasProjects` stays
    // false, but `ownsTree` turns from false to true. Later answers are reported only if they
    // differ.
    const hasChanged = !areProjectsKnown || found !== hasProjects
    hasProjects = found
    areProjectsKnown = true
    if (hasChanged) onOwnerChanged()
  }

  async function listFolder(folder: string): Promise<TreeNode[]> {
    // Taken before the wait, so that the entries belong to the context in which they were
    // requested.
    const context = bridge.currentContext()
    const result = await fsops.list(folder)
    // Rejecting tells a failed listing from an empty folder, which returns no nodes.
    if (!result.ok) throw new Error(result.error ?? 'unavailable')
    const { entries } = result
    // Of 5200 entries, 5000 become nodes and a last row says "… 200 more". With exactly 5000,
    // there is no such row.
    const nodes = entries.slice(0, WORKSPACE_TREE_ENTRY_CAP).map((entry) => entryNode(context, folder, entry))
    const rest = entries.length - nodes.length
    return rest > 0 ? [...nodes, messageNode(`… ${rest} more`)] : nodes
  }

  // The node's key is the bare name, so that the keys from `pathOf` lead to it. Only folders get
  // `children`, and only files get `open`.
  function entryNode(context: ContextBridge, folder: string, { name, kind }: FsEntry): TreeNode {
    const relPath = joinPath(folder, name)
    const rename = () => renameEntry(context, folder, name)
    const remove = () => void removeEntry(context, relPath, kind)
    // New entries go into a folder, but next to a file: for "src/a.ts", the target is "src".
    const target = kind === 'dir' ? relPath : folder
    return {
      key: name,
      label: name,
      tooltip: relPath,
      ...(kind === 'dir'
        ? { isListItem: true, data: { rel: relPath }, children: () => listFolder(relPath) }
        : { open: (takesFocus) => openFile(relPath, takesFocus) }),
      keys: { F2: rename, Delete: remove },
      openMenu: (x, y) =>
        showExplorerMenu(x, y, [
          ...newRows(context, target),
          SEPARATOR,
          { label: 'Rename', tooltip: 'F2', run: rename },
          { label: 'Delete', tooltip: 'Del', run: remove },
          SEPARATOR,
          revealRow(relPath),
          { label: 'Copy Path', run: () => copyText(withNativeSeparators(`${root}/${relPath}`)) },
          { label: 'Copy Relative Path', run: () => copyText(relPath) },
          SEPARATOR,
          { label: 'Refresh', run: show },
        ]),
    }
  }

  function newRows({ fsops }: ContextBridge, folder: string): MenuRow[] {
    // The host is asked in `accept`, and only an accepted name is selected in the tree. Only New
    // File passes `onCreated`, which opens the file.
    const create = (label: string, make: typeof fsops.createFile, onCreated?: typeof openFile) =>
      tree.promptName(pathOf(folder), {
        accept: (name) => attempt(label, make(folder, name)),
        onAccepted(name, hasFocus) {
          tree.goTo([...pathOf(folder), name])
          onCreated?.(joinPath(folder, name), hasFocus)
        },
      })
    return [
      { label: 'New File', run: () => create('New File', fsops.createFile, openFile) },
      { label: 'New Folder', run: () => create('New Folder', fsops.createFolder) },
    ]
  }

  function revealRow(relPath: string): MenuRow {
    const reveal = () => void attempt('Reveal in File Explorer', fsops.reveal(relPath))
    return { label: 'Reveal in File Explorer', run: reveal }
  }

  function renameEntry({ fsops }: ContextBridge, folder: string, name: string) {
    tree.promptName(pathOf(folder), {
      text: name,
      // The host gets the old path but only a new name, so the entry stays in its folder.
      accept: (newName) => attempt('Rename', fsops.rename(joinPath(folder, name), newName)),
      onAccepted: (newName) => tree.goTo([...pathOf(folder), newName]),
    })
  }

  // Asks once before moving to the Recycle Bin, and a second time before deleting permanently.
  async function removeEntry({ fsops }: ContextBridge, relPath: string, kind: FsEntry['kind']) {
    const name = `"${fileBaseName(relPath)}"`
    const what = kind === 'dir' ? `folder ${name} and everything in it` : `file ${name}`
    if (!(await confirm(`Delete ${what}?`, 'It will be moved to the Recycle Bin.'))) return
    // A rejection becomes a string, which sets it apart from a result with `ok: false`. Only the
    // latter leads to the offer to delete permanently.
    const result = await fsops.remove(relPath).catch(messageOf)
    // The host refuses the request if another folder has been opened since.
    if (typeof result === 'string') return showToast(`Delete failed: ${result}`, 'error')
    if (result.ok) return
    const isSure = await confirm(
      `The Recycle Bin is unavailable (${result.error || 'unknown error'}).`,
      `PERMANENTLY delete ${what}? This cannot be undone.`,
    )
    // The second argument requests the permanent deletion, so it must not be passed without the
    // second confirmation.
    if (isSure) await attempt('Delete', fsops.remove(relPath, true))
  }
}

/** Returns the tree keys from the root to a folder's node. The root's key is "". */
const pathOf = (folder: string) => (folder ? ['', ...folder.split('/')] : [''])

/**
 * Entries of the workspace folder get no leading slash, which `pathOf` would turn into an
 * additional empty key.
 */
const joinPath = (folder: string, name: string) => (folder ? `${folder}/${name}` : name)

/**
 * The answer is the index of the button, so "Delete" has to stay first. Any other answer counts as
 * a refusal.
 */
async function confirm(message: string, detail: string): Promise<boolean> {
  return (await bridge.files.confirm({ message, detail, buttons: ['Delete', 'Cancel'] })) === 0
}

/** Returns whether the operation succeeded, and shows an error toast if it didn't. */
async function attempt(label: string, operation: Promise<{ ok: boolean; error?: string }>): Promise<boolean> {
  // A rejected request is turned into a result as well, so both kinds of failure reach the toast.
  const result = await operation.catch(failedWith)
  if (result.ok) return true
  showToast(`${label} failed: ${result.error ?? 'unknown error'}`, 'error')
  return false
}
