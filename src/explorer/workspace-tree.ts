import { messageOf } from '@tarn-forge/common/ipc-result'
import { createLatest } from '@tarn-forge/common/latest'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { FsEntry } from '../../host/explorer/channels'
import { bridge } from '../bridge'
import { fileBaseName } from '../editor/file-uri'
import { showToast } from '../toast/toast'
import type { MenuRow } from '../widgets/context-menu'
import { messageNode, type Tree, type TreeNode } from '../widgets/tree'
import { showExplorerMenu } from './explorer-menu'

interface WorkspaceTreeHost {
  tree: Tree
  openFile(relPath: string): void
  /** The tree belongs to the workspace folder from now on, or no longer. */
  onOwnerChanged(): void
}

const WORKSPACE_TREE_ENTRY_CAP = 5000
const NOTICE_TOP = 120
const SEPARATOR: MenuRow = { separator: true }

/**
 * The files of the workspace folder, shown in the explorer's tree while a folder is open that holds no projects.
 * Paths are relative to that folder; it is "" itself.
 */
export function createWorkspaceTree({ tree, openFile, onOwnerChanged }: WorkspaceTreeHost) {
  const { workspace, fsops, projects } = bridge
  const latest = createLatest()
  let root: string | null = null
  let hasProjects = false
  /** Whether the folder holds projects is known. */
  let isSettled = false

  workspace.onChanged((info) => changeRoot(info.root))
  workspace
    .get()
    .then((info) => changeRoot(info.root))
    .catch(reportUnexpected)
  projects.onChanged(() => root !== null && void lookForProjects())
  fsops.onChanged(({ parent, removed }) => {
    if (!ownsTree()) return
    if (removed !== undefined) tree.remove([...pathOf(parent), removed])
    tree.refresh(pathOf(parent))
  })

  return { ownsTree, show }

  function ownsTree() {
    return root !== null && isSettled && !hasProjects
  }

  /** Shows the folder, or brings what is shown up to date. */
  function show() {
    if (root === null) return
    const folder = root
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
            ...newRows(''),
            SEPARATOR,
            revealRow(''),
            { label: 'Copy Path', run: () => copy(folder) },
            SEPARATOR,
            { label: 'Refresh', run: show },
          ]),
      },
    ])
  }

  function changeRoot(next: string | null) {
    if ((next || null) === root) return
    root = next || null
    hasProjects = isSettled = false
    latest.cancel()
    if (root === null) onOwnerChanged()
    else void lookForProjects()
  }

  async function lookForProjects() {
    const isCurrent = latest.begin()
    const state = await projects.state().catch(() => null)
    if (!isCurrent()) return
    const found = state?.ok === true && state.projects.length > 0
    const isNews = !isSettled || found !== hasProjects
    hasProjects = found
    isSettled = true
    if (isNews) onOwnerChanged()
  }

  async function listFolder(folder: string): Promise<TreeNode[]> {
    const answer = await fsops.list(folder)
    if (!answer.ok) throw new Error(answer.error ?? 'unavailable')
    const { entries } = answer
    const nodes = entries.slice(0, WORKSPACE_TREE_ENTRY_CAP).map((entry) => entryNode(folder, entry))
    const rest = entries.length - nodes.length
    return rest > 0 ? [...nodes, messageNode(`… ${rest} more`)] : nodes
  }

  function entryNode(folder: string, { name, kind }: FsEntry): TreeNode {
    const relPath = folder ? `${folder}/${name}` : name
    const rename = () => void renameEntry(folder, name)
    const remove = () => void removeEntry(relPath, kind)
    const target = kind === 'dir' ? relPath : folder
    return {
      key: name,
      label: name,
      tooltip: relPath,
      ...(kind === 'dir'
        ? { isListItem: true, data: { rel: relPath }, children: () => listFolder(relPath) }
        : { activate: () => openFile(relPath) }),
      keys: { F2: rename, Delete: remove },
      openMenu: (x, y) =>
        showExplorerMenu(x, y, [
          ...newRows(target),
          SEPARATOR,
          { label: 'Rename', tooltip: 'F2', run: rename },
          { label: 'Delete', tooltip: 'Del', run: remove },
          SEPARATOR,
          revealRow(relPath),
          { label: 'Copy Path', run: () => copy(systemPath(`${root}/${relPath}`)) },
          { label: 'Copy Relative Path', run: () => copy(relPath) },
          SEPARATOR,
          { label: 'Refresh', run: show },
        ]),
    }
  }

  function newRows(folder: string): MenuRow[] {
    const create = async (label: string, make: typeof fsops.createFile) => {
      const name = await tree.promptName(pathOf(folder))
      if (name !== null && (await attempt(label, make(folder, name)))) tree.goTo([...pathOf(folder), name])
    }
    return [
      { label: 'New File', run: () => void create('New File', fsops.createFile) },
      { label: 'New Folder', run: () => void create('New Folder', fsops.createFolder) },
    ]
  }

  function revealRow(relPath: string): MenuRow {
    const reveal = () => void attempt('Reveal in File Explorer', fsops.reveal(relPath))
    return { label: 'Reveal in File Explorer', run: reveal }
  }

  async function renameEntry(folder: string, name: string) {
    const newName = await tree.promptName(pathOf(folder), name)
    if (newName === null) return
    const renaming = fsops.rename(folder ? `${folder}/${name}` : name, newName)
    if (await attempt('Rename', renaming)) tree.goTo([...pathOf(folder), newName])
  }

  async function removeEntry(relPath: string, kind: FsEntry['kind']) {
    const name = `"${fileBaseName(relPath)}"`
    const what = kind === 'dir' ? `folder ${name} and everything in it` : `file ${name}`
    if (!(await confirm(`Delete ${what}?`, 'It will be moved to the Recycle Bin.'))) return
    const answer = await fsops.remove(relPath).catch((error) => ({ ok: false, error: messageOf(error) }))
    if (answer.ok) return
    const isSure = await confirm(
      `The Recycle Bin is unavailable (${('error' in answer && answer.error) || 'unknown error'}).`,
      `PERMANENTLY delete ${what}? This cannot be undone.`,
    )
    if (isSure) await attempt('Delete', fsops.remove(relPath, true))
  }
}

/** The keys that lead to a folder's node: the root has the empty one. */
const pathOf = (folder: string) => (folder ? ['', ...folder.split('/')] : [''])

/** As the system of a path writes it. */
function systemPath(path: string): string {
  return /^([a-z]:|[\\/]{2})/i.test(path) ? path.replaceAll('/', '\\') : path
}

async function confirm(message: string, detail: string): Promise<boolean> {
  return (await bridge.files.confirm({ message, detail, buttons: ['Delete', 'Cancel'] })) === 0
}

/** Whether it went well; if not, says why in the middle of the window. */
async function attempt(label: string, operation: Promise<{ ok: boolean; error?: string }>): Promise<boolean> {
  const answer = await operation.catch((error) => ({ ok: false, error: messageOf(error) }))
  if (answer.ok) return true
  const text = `${label} failed: ${answer.error ?? 'unknown error'}`
  showExplorerMenu(window.innerWidth / 2, NOTICE_TOP, [{ label: text, run() {} }])
  return false
}

function copy(text: string) {
  navigator.clipboard.writeText(text).catch((error) => showToast(`copy failed: ${messageOf(error)}`, 'error'))
}
