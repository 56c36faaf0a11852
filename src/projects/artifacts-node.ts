/*
 * Shows one expandable tree node with the saved files of the active project, and hides it when
 * there is no project. Showing a project, a file operation and the Refresh row all lead to the
 * same load, which reads the remembered project, asks the host for the list and redraws the node.
 * Only the latest load may draw. Rows open, reveal or delete their file, while the node's own menu
 * also starts a chat or loads a recent one through page events and then brings up the chat panel.
 */
import { refuse } from '@tarn-forge/common/ipc-result'
import { createLatest } from '@tarn-forge/common/latest'
import { isRecord } from '@tarn-forge/common/type-guards'
import type { ContextBridge } from '../../host/bridge/channels'
import type { ActiveProjectDetail, ProjectArtifact } from '../../host/projects/channels'
import { bridge } from '../bridge'
import { dispatch } from '../dom/page-events'
import { axIcon } from '../explorer/ax-icons'
import { showToast } from '../toast/toast'
import type { MenuRow } from '../widgets/context-menu'
import { createTree, messageNode, type TreeNode } from '../widgets/tree'
import { confirmAction, showProjectsMenu } from './overlays'
import { inProjectFolder, projectFolderOf } from './project-paths'
import { guardedBridgeCall, revealInWorkspace } from './project-requests'
import type { ProjectsViewHost } from './projects-view-host'

const ARTIFACTS_FOLDER = '.tarnforge/ai/artifacts'
const LIST_FAILURE = 'could not load the artifacts'
const CHAT_FAILURE = 'chat sessions are unavailable'
const MAX_RECENT_CHATS = 10
const CHATS_MENU_OFFSET = 12

/** The "AI" node: the files that the chat has saved into the active project. */
export function createArtifactsNode(host: ProjectsViewHost) {
  const tree = createTree('AI artifacts')
  const latest = createLatest()
  // What the next load is for. `show` sets it before loading, and loads started by file operations
  // or Refresh reuse it.
  let shown: ActiveProjectDetail | null = null
  let shownId = ''

  tree.element.classList.add('projects-artifacts')
  tree.element.hidden = true
  // Deleting an artifact, in any window, is a file operation and not a change of the project.
  bridge.fsops.onChanged(loadArtifacts)

  return {
    element: tree.element,
    show(project: ActiveProjectDetail | null, projectId: string) {
      // The same project keeps its rows while they reload, so that the tree below doesn't jump.
      if (project && projectId !== shownId) render(project, [], bridge.currentContext(), 'loading…')
      shown = project
      shownId = projectId
      tree.element.hidden = !project
      // Runs for the same project too, so calling `show` again is also a way to refresh the list.
      void loadArtifacts()
    },
  }

  async function loadArtifacts() {
    // Begun before the test for a project, so that `show(null)` also outdates a load that is still
    // waiting.
    const isCurrent = latest.begin()
    const project = shown
    if (!project) return
    // Taken together with the project before the wait, so that the rows drawn later, and their
    // Delete action, belong to the state in which the load began.
    const context = bridge.currentContext()
    // A call without a result becomes a refusal, so the code below has just two cases: a list, or
    // a reason to show in its place.
    const result =
      (await guardedBridgeCall(bridge.projects.listArtifacts(), LIST_FAILURE)) ?? refuse(LIST_FAILURE)
    if (!isCurrent()) return
    if (result.ok)
      render(project, result.artifacts, context, 'no artifacts yet — Save as artifact… from a chat message')
    else render(project, [], context, result.reason)
  }

  function render(
    project: ActiveProjectDetail,
    artifacts: ProjectArtifact[],
    context: ContextBridge,
    emptyText: string,
  ) {
    // Redraws the whole tree with this single root. `emptyText` is used only when the list is
    // empty, and so carries the loading text, the hint and the failure reason alike.
    tree.show('artifacts', [
      {
        key: 'ai',
        label: `AI (${artifacts.length})`,
        icon: axIcon('sparkles'),
        className: 'projects-ai',
        rowClass: 'projects-node projects-ai-summary',
        startsOpen: true,
        // An empty list still yields one child, the message row, so the opened node is never
        // blank.
        children: () =>
          artifacts.length > 0
            ? artifacts.map((artifact) => artifactNode(project, artifact, context))
            : [{ ...messageNode(emptyText), className: 'projects-node' }],
        openMenu: (x, y) => showArtifactsMenu(project, artifacts.length > 0, x, y),
      },
    ])
  }

  function artifactNode(
    project: ActiveProjectDetail,
    { name, relPath }: ProjectArtifact,
    context: ContextBridge,
  ): TreeNode {
    const path = inProjectFolder(project.relPath, relPath)
    // The tree may pass its own focus choice, while the menu row calls this without an argument
    // and so takes the focus.
    const open = (takesFocus = true) => host.openWorkspaceFile(path, takesFocus)
    return {
      key: relPath,
      label: name,
      icon: axIcon('unknown'),
      tooltip: relPath,
      className: 'projects-node projects-artifact',
      open,
      openMenu: (x, y) =>
        showProjectsMenu(x, y, [
          { label: 'Open', run: () => open() },
          { label: 'Reveal in Explorer', run: () => revealInWorkspace(path) },
          { label: 'Delete', run: () => deleteArtifact(context, name, path) },
        ]),
    }
  }

  // Uses the file operations of the context that the row was drawn with. The row isn't removed
  // here: the list is loaded again when the file change is announced.
  async function deleteArtifact({ fsops }: ContextBridge, name: string, path: string) {
    if (
      !(await confirmAction(`Delete artifact "${name}"?`, 'The file is moved to the Recycle Bin.', 'Delete'))
    )
      return
    const result = await guardedBridgeCall(fsops.remove(path), 'delete is unavailable')
    // A call without a result adds no toast here; only an answered refusal does, with a general
    // text if it has no error message.
    if (result && !result.ok) showToast(result.error ?? 'delete failed', 'error')
  }

  function showArtifactsMenu(
    { relPath, name }: ActiveProjectDetail,
    hasArtifacts: boolean,
    x: number,
    y: number,
  ) {
    // The first artifact creates the folder.
    const folder = hasArtifacts ? inProjectFolder(relPath, ARTIFACTS_FOLDER) : projectFolderOf(relPath) || '.'
    // The event carries the project's path and name, so its receiver doesn't have to ask which
    // project the menu belonged to.
    const newChat = () => {
      dispatch('xpp:project-chat-new', { relPath, name })
      host.showChatPanel()
    }
    showProjectsMenu(x, y, [
      { label: 'Open Folder', run: () => revealInWorkspace(folder) },
      { label: 'New Chat', run: newChat },
      { label: 'Recent project chats ▸', run: () => showRecentProjectChats(x, y) },
      { label: 'Refresh', run: loadArtifacts },
    ])
  }

  async function showRecentProjectChats(x: number, y: number) {
    const sessions = await guardedBridgeCall(bridge.chat.listSessions(), CHAT_FAILURE)
    // The sessions are treated as unchecked data: anything but an array ends here without opening
    // a menu.
    if (!Array.isArray(sessions)) return
    // Entries that aren't records are dropped before the cut, so they don't use up any of the ten
    // places. The order of the answer is kept.
    const rows: MenuRow[] = sessions
      .filter(isRecord)
      .slice(0, MAX_RECENT_CHATS)
      .map(({ id, title }) => ({
        label: String(title || '(untitled)'),
        run: () => {
          dispatch('xpp:project-chat-load', { id })
          host.showChatPanel()
        },
      }))
    // A disabled row says that there are no chats, where the menu would otherwise open empty.
    if (rows.length === 0) rows.push({ label: '(no chats yet)', enabled: false })
    // Shifted from the point of the first menu: one opened at (100, 80) is followed by this one at
    // (112, 92).
    showProjectsMenu(x + CHATS_MENU_OFFSET, y + CHATS_MENU_OFFSET, rows)
  }
}
