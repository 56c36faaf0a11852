/*
 * Draws the active project's elements as a tree and connects its rows with menus, opening and
 * renaming. `show` stores the project together with the context it was read in, lets the grouping
 * bar follow, and calls `render`, which rebuilds the nodes from that stored state. A change of the
 * grouping or of the empty folders goes through `render` too. Folders that have no elements yet
 * live only in this closure and are added to the nodes when grouping by folder.
 */
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { ContextBridge } from '../../host/bridge/channels'
import type { ActiveProjectDetail, ProjectElementNode } from '../../host/projects/channels'
import { bridge } from '../bridge'
import { classNames } from '../dom/class-names'
import { axIcon } from '../explorer/ax-icons'
import { typeLabel } from '../explorer/type-label'
import { showToast } from '../toast/toast'
import type { MenuRow } from '../widgets/context-menu'
import { createTree, type TreeNode } from '../widgets/tree'
import { elementMenuRows } from './element-menu'
import { addElementRows, folderMenuRows } from './folder-menu'
import { createGroupingBar } from './grouping-bar'
import { promptText, SEPARATOR, showProjectsMenu } from './overlays'
import {
  elementKey,
  elementLocation,
  elementsOf,
  groupProjectElements,
  type ProjectElementGroup,
  UNRESOLVED_GROUP_KEY,
} from './project-groups'
import type { ProjectsViewHost } from './projects-view-host'

const STARTUP_MARKER = { glyph: ' ▶', tooltip: 'Startup Object', className: 'projects-startup-marker' }

/**
 * The active project's elements, and the buttons that group them. `projectRows` returns the lower part of the menu
 * that opens outside the rows.
 */
export function createProjectTree(
  host: ProjectsViewHost,
  projectRows: (project: ActiveProjectDetail) => MenuRow[],
) {
  const tree = createTree('Project elements')
  // `render` reads `shown`, which is declared below, so the bar may call it back only after this
  // function has initialized its variables.
  const grouping = createGroupingBar(render)
  let shown: ActiveProjectDetail | null = null
  /** The context in which `shown` was read. */
  let context = bridge.currentContext()
  /** Folders without elements. The project file can't store them, so they exist only here. */
  const pendingFolders = new Set<string>()

  tree.element.classList.add('projects-tree')
  tree.element.addEventListener('contextmenu', (event) => {
    event.preventDefault()
    // Project and group rows carry the class projects-node and open menus of their own; this menu
    // is for the background and the message row.
    if (!shown || (event.target as Element).closest('.projects-node')) return
    showProjectsMenu(event.clientX, event.clientY, [
      ...addElementRows(shown),
      { label: 'New Folder…', run: addPendingFolder },
      SEPARATOR,
      ...projectRows(shown),
    ])
  })

  return {
    element: tree.element,
    groupingBar: grouping.element,
    focus: tree.focus,
    showMessage,
    // Doesn't redraw by itself; the rows go with the next `show` or change of grouping.
    dropPendingFolders: () => pendingFolders.clear(),
    /** Without a project the rows stay until the caller shows a message. */
    show(project: ActiveProjectDetail | null, projectId: string, projectContext: ContextBridge) {
      shown = project
      context = projectContext
      // As a Tab stop of its own, the tree can open its background menu from the keyboard.
      tree.element.tabIndex = project ? 0 : -1
      // Has to come before `render`, which asks the bar for the mode to draw in.
      grouping.follow(project, projectId)
      render()
    },
  }

  function showMessage(label: string, hint?: string) {
    tree.show('message', [{ key: 'message', label, detail: hint, className: 'projects-empty tree-message' }])
  }

  function render() {
    const project = shown
    if (!project) return
    const mode = grouping.mode()
    const groups = groupProjectElements(elementsOf(project), mode)
    // When grouping by folder, elements without a folder stand at the top level with no heading,
    // so their parent path is empty.
    const nodes = groups.flatMap((group) =>
      mode === 'folder' && group.key === '' ? elementNodes(project, group, []) : groupNode(project, group),
    )
    if (mode === 'folder') {
      // A pending folder "data" is left out once the project has "Data". It stays in the set, so
      // it shows again if the real folder loses its last element before the set is cleared.
      const existing = new Set(groups.map(({ key }) => key.toLowerCase()))
      for (const folder of pendingFolders)
        if (!existing.has(folder.toLowerCase())) nodes.push(pendingFolderNode(project, folder))
    }
    if (nodes.length > 0) tree.show(`${mode} ${project.relPath}`, nodes)
    else
      showMessage(
        project.hasContentReferences ? 'No elements added here yet.' : 'This project has no elements yet.',
        'Right-click the tree background → New X++ Object… / Add Existing Element…, ' +
          'or right-click an element in the AOT explorer → Add to Project.',
      )
  }

  function groupNode(project: ActiveProjectDetail, group: ProjectElementGroup): TreeNode {
    const { key, label, icon, elements } = group
    return {
      key: `group ${key}`,
      label: `${label} (${elements.length})`,
      icon: axIcon(icon),
      className: 'projects-node projects-folder',
      data: { groupKey: key },
      startsOpen: true,
      // The path leads from the root to the parent row, for example "group Data". `goToRenamed`
      // needs it to address a row below this group.
      children: () => elementNodes(project, group, [`group ${key}`]),
      ...(key === UNRESOLVED_GROUP_KEY && {
        rowClass: 'projects-dimmed',
        tooltip: 'references with no resolved element file (deleted or renamed?)',
      }),
      ...(grouping.mode() === 'folder' && {
        // Only in this mode is the key the name of a folder; otherwise it is a type, a model
        // folder or a kind, on which folder commands would make no sense.
        openMenu: (x, y) => showProjectsMenu(x, y, folderMenuRows(project, key, context)),
      }),
    }
  }

  // A group row with no elements, whose folder can be renamed or removed without the host. An
  // empty new name removes it.
  function pendingFolderNode(project: ActiveProjectDetail, folder: string): TreeNode {
    const moveFolder = async (newName: string) => {
      pendingFolders.delete(folder)
      if (newName) pendingFolders.add(newName)
      render()
      return undefined
    }
    return {
      ...groupNode(project, { key: folder, label: folder, icon: 'folder', elements: [] }),
      rowClass: 'projects-dimmed',
      tooltip: 'empty folder — add elements via its context menu (it disappears on refresh while empty)',
      // Stands after the spread so that it replaces the menu from `groupNode`, which lacks
      // `moveFolder` and could not change a folder that exists only here.
      openMenu: (x, y) => showProjectsMenu(x, y, folderMenuRows(project, folder, context, moveFolder)),
    }
  }

  function elementNodes(
    project: ActiveProjectDetail,
    { elements }: ProjectElementGroup,
    parentPath: string[],
  ): TreeNode[] {
    const unresolvedTooltip = project.indexReady
      ? 'not found in the metadata index (deleted or renamed?)'
      : 'index not ready — cannot resolve the element file'
    return elements.map((element) => {
      const { name, axType, filePath } = element
      // The row gets its key from the type and name, so after a rename the old key leads nowhere.
      // Renaming the table Car to Van below Data gives the path "group Data", "axtable/van".
      const goToRenamed = (newName: string) => tree.goTo([...parentPath, elementKey(axType, newName)])
      return {
        key: elementKey(axType, name),
        label: name,
        icon: typeLabel(axType).icon,
        marker: project.startupObjectType && project.startupObject === name ? STARTUP_MARKER : undefined,
        detail: detailOf(element),
        tooltip: filePath ?? unresolvedTooltip,
        className: classNames('projects-node projects-element', !filePath && 'projects-dimmed'),
        open: filePath ? (takesFocus) => openSource(filePath, takesFocus) : undefined,
        // The rows are worked out when the menu is requested and may arrive later; the menu still
        // opens at the original position.
        openMenu: (x, y) =>
          void elementMenuRows(host, context, project, element, goToRenamed)
            .then((rows) => showProjectsMenu(x, y, rows))
            .catch(reportUnexpected),
      }
    })
  }

  /** After a switch, the rows stay until the new project is known, and their paths would lead to namesakes. */
  function openSource(filePath: string, takesFocus: boolean) {
    if (context === bridge.currentContext()) host.openSource(filePath, takesFocus)
  }

  function detailOf({ axType, folder, filePath }: ProjectElementNode) {
    // Under a type heading the type would be repeated, so the folder is shown instead, or the
    // model folder for an element without one: "Setup Fleet" but "Car Data".
    return grouping.mode() === 'type' ? folder || elementLocation(filePath) : typeLabel(axType).word
  }

  async function addPendingFolder() {
    const name = await promptText('New project folder', 'Folder name (use \\ for nesting)')
    if (!name) return
    // The order matters: pending folders are drawn only when grouping by folder, and `goTo` needs
    // the new row to exist already.
    grouping.choose('folder')
    pendingFolders.add(name)
    render()
    tree.goTo([`group ${name}`])
    showToast(`folder "${name}" is saved once it has elements — use its context menu to add some`)
  }
}
