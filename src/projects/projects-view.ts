/*
 * Builds the Projects side view: a picker, a toolbar, status notes and the panels for the active
 * project. The picker and buttons send requests through the context in which the state was read.
 * Events from the bridge lead to loadState, and show passes the new state on to the tree, the
 * artifacts, the git strip, the properties and the header. These steps share state, context,
 * isOutdated and shownId, which after setup change only in show and refreshProjects. The functions
 * at the end derive the texts from the state alone.
 */
import './projects-view.css'
import { createDebounce } from '@tarn-forge/common/debounce'
import { createLatest } from '@tarn-forge/common/latest'
import { sameName } from '@tarn-forge/common/model-rules'
import type { ContextBridge } from '../../host/bridge/channels'
import type { ActiveProjectDetail, ProjectsState } from '../../host/projects/channels'
import { bridge } from '../bridge'
import { h } from '../dom/h'
import { listen } from '../dom/listen'
import { dispatch } from '../dom/page-events'
import { pathToFileUri } from '../editor/file-uri'
import { distinguishingFolder } from '../editor/uri-label'
import type { UnsavedWork } from '../files/saving'
import type { View } from '../layout/view'
import { actionSelect, setOptions } from '../widgets/fields'
import { refreshIcon } from '../widgets/icon'
import { createArtifactsNode } from './artifacts-node'
import { createGitStrip } from './git-strip'
import { SEPARATOR } from './overlays'
import { elementsOf } from './project-groups'
import { projectFolderOf, projectFolderPath } from './project-paths'
import { createProjectProperties } from './project-properties'
import { reportProjectResult, revealInWorkspace, runProjectBuild } from './project-requests'
import { projectButton } from './project-section'
import { createProjectTree } from './project-tree'
import type { ProjectsViewHost } from './projects-view-host'

export interface ProjectsView extends View {
  /** Asks about typed properties. Call it before another project is opened; false means that this one must stay. */
  mayLeaveProject(): Promise<boolean>
  /**
   * Empty while no project is active, and before the first state has arrived.
   */
  unsavedWork(): UnsavedWork[]
}

/** The index drops a removed element shortly after the event. */
const REMOVAL_DELAY_MS = 1000

/** The Projects view. It keeps no project data: every change, in any window, makes it read the state again. */
export function createProjectsView(host: ProjectsViewHost): ProjectsView {
  // Gives each load a check that tells whether a later load has begun, so that an overtaken answer
  // is dropped.
  const latest = createLatest()
  let state: ProjectsState | undefined
  /** The context in which `state` was read. */
  let context = bridge.currentContext()
  /** True from a change of the projects or the workspace until the state after it is shown. */
  let isOutdated = true
  // Workspace root and relative path of the project shown last. show compares it with the new one
  // to detect a switch.
  let shownId = ''

  const picker = actionSelect(pickerOptions([]), {
    className: 'projects-picker',
    title: 'Active project',
    ariaLabel: 'Active project',
    // The entry for no project has no path, so choosing it passes null and closes the active
    // project.
    onchange: () => activate(picker.value || null),
  })
  const buildButton = projectButton('Build', {
    title: 'Build the active project (element-scoped compile; honors Synchronize database on build)',
    // Reads context at the click, not at creation, so the build goes to the workspace whose
    // project is on screen.
    onclick: () => runProjectBuild(context),
  })
  buildButton.dataset.singlePress = ''
  // renderHeader disables these three together while no project is active. The other toolbar
  // buttons stay usable, because they are the way to get a project.
  const activeProjectButtons = [
    projectButton('Close', {
      title: 'Close the active project (the file stays on disk)',
      onclick: () => activate(null),
    }),
    projectButton('Delete', {
      title: "Delete the active project's .rnrproj file (recycle bin)",
      onclick: deleteProject,
    }),
    buildButton,
  ]
  const toolbar = h(
    'div',
    { className: 'projects-toolbar' },
    projectButton('New Project…', {
      title: 'Create a new F&O project (name, model, location)',
      // Only raises the page event. Its listener asks mayLeaveProject when there is unsaved work,
      // and then opens the dialog.
      onclick: () => dispatch('xpp:project-new'),
    }),
    projectButton('Open…', {
      title: 'Open an existing .rnrproj file (from anywhere — its folder is adopted as the workspace)',
      onclick: () => dispatch('xpp:project-open'),
    }),
    ...activeProjectButtons,
    projectButton('', {
      icon: refreshIcon,
      title: 'Re-scan the workspace for projects',
      ariaLabel: 'Re-scan the workspace for projects',
      onclick: refreshProjects,
    }),
  )
  const statusLine = h('p', { className: 'projects-statusline note', role: 'status' })
  const formatNote = h('p', { className: 'projects-format note' })
  const copyNote = h('p', { className: 'projects-copy note text-warning' })
  const artifacts = createArtifactsNode(host)
  const git = createGitStrip(host.showSourceControl)
  const properties = createProjectProperties()
  const tree = createProjectTree(host, ({ relPath }) => [
    { label: 'Build Project', run: () => runProjectBuild(context) },
    SEPARATOR,
    git.menuRow(),
    {
      label: 'Open Project Folder in Explorer',
      run: () => revealInWorkspace(projectFolderOf(relPath) || '.'),
    },
    { label: 'Properties', run: properties.open },
  ])
  const element = h(
    'div',
    { id: 'projects-view' },
    h('div', { className: 'projects-view-title view-title' }, 'PROJECTS'),
    h('div', { className: 'projects-picker-row' }, picker),
    tree.groupingBar,
    toolbar,
    statusLine,
    formatNote,
    copyNote,
    artifacts.element,
    tree.element,
    git.element,
    properties.element,
  )

  // A change on disk can be the echo of our own edit, so it keeps folders that are still empty.
  bridge.projects.onChanged(({ kind }) => (kind === 'file' ? void loadState() : refreshProjects()))
  // Leaves isOutdated as it is, so returning to the window keeps pending folders unless another
  // project has become active.
  listen(window, 'focus', () => void loadState())
  // Removing many elements at once ends in one load after the delay, not in one load for each
  // event.
  const loadSoon = createDebounce(() => void loadState(), REMOVAL_DELAY_MS).schedule
  bridge.fsops.onChanged(({ removed }) => removed && loadSoon())
  bridge.context.onChanged(refreshProjects)
  bridge.aot.onIndexed(() => {
    const active = state?.active
    // A request that is still pending may have been answered before the index was ready.
    if (isOutdated || (active && (!active.indexReady || active.unresolved > 0))) void loadState()
  })
  // Draws the empty header at once, so the buttons are disabled while the first request runs. Both
  // calls use the constants and variables declared above and must stay below them.
  renderHeader()
  refreshProjects()

  return {
    element,
    onShow: git.refresh,
    focus: () => (state?.active ? tree.focus() : picker.focus()),
    mayLeaveProject: properties.mayLeave,
    // Before the first load state is undefined, so both fields are undefined too and the list is
    // empty.
    unsavedWork() {
      const { workspaceRoot, active } = state ?? {}
      return active ? properties.unsavedWork(pathToFileUri(`${workspaceRoot}/${active.relPath}`)) : []
    },
  }

  // For changes that may invalidate everything on screen. The flag makes the next show reset the
  // pending folders, the artifacts and the git strip even if the same project comes back. It stays
  // set when a load fails, so the next successful load still does the reset.
  function refreshProjects() {
    isOutdated = true
    void loadState()
  }

  // Takes the context before waiting, because the workspace may change during the request and the
  // state must be stored with the context it was asked in. A rejected request becomes null: the
  // tree shows a message, while state, context and header keep their last values.
  async function loadState() {
    const isCurrent = latest.begin()
    const currentContext = bridge.currentContext()
    const result = await bridge.projects.state().catch(() => null)
    // Must come before both outcomes. Otherwise the late failure of an older request could cover
    // the result of a newer one.
    if (!isCurrent()) return
    if (result) show(result, currentContext)
    else tree.showMessage("Projects can't be loaded.")
  }

  function show(newState: ProjectsState, stateContext: ContextBridge) {
    state = newState
    context = stateContext
    const { active, workspaceRoot } = state
    // Projects in different workspaces can have the same relative path.
    const projectId = active ? `${workspaceRoot}/${active.relPath}` : ''
    // With root C:/one and path Fleet/Fleet.rnrproj the id is C:/one/Fleet/Fleet.rnrproj. The same
    // path under C:/two gives another id, so the reset runs. A plain reload of the same project
    // skips it.
    if (isOutdated || projectId !== shownId) {
      isOutdated = false
      shownId = projectId
      tree.dropPendingFolders()
      artifacts.show(active, projectId)
      git.show(active && workspaceRoot ? projectFolderPath(workspaceRoot, active.relPath) : null)
    }
    // From here on the steps run for every load, so changed elements and properties appear even
    // when the project is the same.
    tree.show(active, projectId, context)
    if (!active) tree.showMessage(...emptyMessage(state))
    properties.show(active, projectId, context)
    renderHeader()
  }

  // Derives the whole header from state, which is still undefined on the first call. It can be
  // called at any time without a new load, and activate uses that to put the picker back.
  function renderHeader() {
    setOptions(picker, pickerOptions(state?.projects ?? []), state?.active?.relPath ?? '')
    statusLine.textContent = state ? statusText(state) : ''
    // This note and the next get an empty text when they don't apply, and an empty text hides the
    // paragraph.
    formatNote.textContent = state?.active?.hasContentReferences ? formatText(state.active) : ''
    formatNote.hidden = !formatNote.textContent
    copyNote.textContent = state?.active ? copyText(state.active) : ''
    copyNote.title = state?.active?.otherModelCopy?.own ?? ''
    copyNote.hidden = !copyNote.textContent
    // Disabling the focused button would drop the focus to <body>.
    if (!state?.active && activeProjectButtons.some((button) => button === document.activeElement))
      picker.focus()
    for (const button of activeProjectButtons) button.disabled = !state?.active
  }

  // Passing null closes the project. A refusal from mayLeave ends the expression early, so no
  // request is sent. After a success nothing is drawn here; the header follows with the next load.
  async function activate(relPath: string | null) {
    const successText = relPath ? 'project activated' : 'project closed'
    const isActivated =
      (await properties.mayLeave()) &&
      (await reportProjectResult(context.projects.setActive(relPath), successText))
    // Otherwise the picker must show the project that is still active.
    if (!isActivated) renderHeader()
  }

  async function deleteProject() {
    const project = state?.active
    if (project)
      await reportProjectResult(context.projects.remove(project.relPath), `project "${project.name}" deleted`)
  }
}

/**
 * The value is the path, since names can repeat. A project Fleet with model Rental and 3 elements
 * reads "Fleet — Rental (3)".
 */
function pickerOptions(projects: ProjectsState['projects']) {
  return [
    { value: '', label: projects.length === 0 ? '(no projects)' : '(no active project)' },
    ...projects.map(({ name, relPath, model, elementCount }) => ({
      value: relPath,
      label: `${labelOf(name, relPath, projects)} — ${model || 'no model'} (${elementCount})`,
    })),
  ]
}

/** Adds the folder to names that several projects have. */
function labelOf(name: string, relPath: string, projects: ProjectsState['projects']): string {
  // The project itself is left out by its path; otherwise every name would seem to be shared.
  const others = projects.filter((other) => sameName(other.name, name) && other.relPath !== relPath)
  const folder = distinguishingFolder(
    relPath,
    others.map((other) => other.relPath),
  )
  return folder ? `${name} (${folder})` : name
}

/**
 * The order of the checks matters. Without a workspace the project list says nothing, so that case
 * comes first. A search that was cut off can't claim that there are no projects, so it is tested
 * before the plain empty list. The pair is spread into tree.showMessage as message and hint.
 */
function emptyMessage({ workspaceRoot, projects, isCutOff }: ProjectsState): [message: string, hint: string] {
  if (!workspaceRoot)
    return [
      'No workspace folder is open.',
      'Projects live in the workspace — open one via File → Open Folder…',
    ]
  if (projects.length === 0 && isCutOff)
    return [
      'No .rnrproj projects found: the workspace has too many folders to search them all.',
      'Open… finds a project by its file.',
    ]
  if (projects.length === 0)
    return ['No .rnrproj projects in this workspace.', 'New Project… creates one bound to a D365 model.']
  if (isCutOff)
    return [
      'No active project.',
      'Pick one above, or Open… one that is missing there: the workspace has too many folders to search them all.',
    ]
  return [
    'No active project.',
    'Pick one above, or New Project… / Open… — then right-click AOT elements to add them.',
  ]
}

/**
 * For example, "Fleet — model Rental — 4 element(s) — 2 unresolved reference(s)". Without an
 * active project it names the missing one, or returns an empty text.
 */
function statusText({ active, activeMissing }: ProjectsState): string {
  if (!active) return activeMissing ? `the active project "${activeMissing}" is not in this workspace` : ''
  const parts = [
    active.name,
    `model ${active.model || '(not set)'}`,
    `${elementsOf(active).length} element(s)`,
  ]
  // The number of unresolved references is given only once the index is ready, since before that
  // it says little about the project.
  if (!active.indexReady) parts.push('index not ready — element files unresolved')
  else if (active.unresolved > 0) parts.push(`${active.unresolved} unresolved reference(s)`)
  return parts.join(' — ')
}

function formatText({ model }: ActiveProjectDetail): string {
  const text =
    "Visual Studio keeps this project's elements in its own format; elements added here are stored beside them."
  return model ? text : `${text} Adding and building need an XppModel property in the project file.`
}

/**
 * A copy of the model elsewhere takes precedence over a missing model, as it can name the folder
 * that is open. An empty result makes renderHeader hide the note.
 */
function copyText({ model, otherModelCopy, isModelMissing }: ActiveProjectDetail): string {
  if (otherModelCopy)
    return `This project has its own copy of model ${model}, which isn't open. The open folder is ${otherModelCopy.open}.`
  return isModelMissing
    ? `The open metadata folder has no model ${model}. It may belong to another environment.`
    : ''
}
