import './build-drawer.css'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { ContextBridge } from '../../host/bridge/channels'
import type { BuildRequest, BuildState, BuildTask } from '../../host/build/channels'
import { bridge } from '../bridge'
import { updateTitleBarRunMenu } from '../commands/run-menu'
import { h } from '../dom/h'
import { dispatch } from '../dom/page-events'
import { toolButton } from '../widgets/buttons'
import { createLogView } from '../widgets/log-view'
import { addRowKeys, keepRowFocus } from '../widgets/row-keys'
import { createToolbar } from '../widgets/toolbar'
import { followState } from '../workbench/follow-state'
import type { Workbench } from '../workbench/workbench'
import { type BuildLocation, renderBuildProblems } from './build-problems'

/** The OUTPUT tab. Builds, deploys, database syncs and packages write to it. */
export interface BuildDrawer {
  /** Starts a build with an empty output, and resolves when it has ended or was refused. */
  runBuild(request: BuildRequest, context: ContextBridge): Promise<void>
  showBuildDrawer(): void
  /** Appends the line and a line break, without showing the drawer. */
  appendBuildOutput(line: string): void
  /** Shows an element at the end of the drawer, in place of the previous one. */
  setFooter(element: HTMLElement): void
}

const TAB_ID = 'output'

/**
 * Adds the tab, which shows the output and the problems of every build, whichever window started it. The Run menu
 * follows the same state, since its response can be megabytes long.
 */
export function createBuildDrawer({
  layout,
  opener,
  menus,
  movedLines,
}: Pick<Workbench, 'layout' | 'opener' | 'menus' | 'movedLines'>): BuildDrawer {
  const output = createLogView('Build output')
  output.element.id = 'build-output'
  const problems = h('div', {
    id: 'build-problems',
    role: 'group',
    ariaLabel: 'Build problems',
    hidden: true,
  })
  addRowKeys(problems)
  const outputButton = toolButton('Output', {
    className: 'build-tab',
    ariaPressed: 'true',
    onclick: () => showArea(output.element),
    // The tab is visible when it is clicked, so this hides the panel.
    ondblclick: () => layout.togglePanelTab(TAB_ID),
  })
  const problemsButton = toolButton('Problems', {
    className: 'build-tab',
    ariaPressed: 'false',
    onclick: () => showArea(problems),
  })
  const tabs = createToolbar('Build views', [outputButton, problemsButton])
  tabs.id = 'build-tabs'
  const root = h('div', { id: 'build-drawer' }, tabs, output.element, problems)
  layout.registerPanelTab(TAB_ID, 'OUTPUT', { element: root })

  let footer: HTMLElement | undefined
  let isBuilding = false
  /** Whether the user's request has shown the drawer for the build that starts next. */
  let isAlreadyShown = false
  let finishedBuilds = 0
  /** The last state, with the lists that are shown. */
  let shown: BuildState | undefined
  bridge.build.onFindings(({ files, diagnostics, tasks }) => {
    if (!shown) return
    showState({
      ...shown,
      diagnostics: replaceFindings(shown.diagnostics, new Set(files), diagnostics),
      tasks: replaceFindings(shown.tasks ?? [], new Set(files), tasks),
    })
  })
  bridge.build.onOutput(({ text }) => output.append(text))
  bridge.context.onChanged(({ root }, isOtherRoot) => {
    // Two customers' packages often have the same names.
    if (!isOtherRoot || !output.element.textContent) return
    const running = isBuilding ? ', but the running build is still that of the former one' : ''
    appendBuildOutput(`\n--- the metadata folder is now ${root}${running} ---\n`)
  })
  followState(bridge.build.state, bridge.build.onState, (state, isNews) => {
    const hasStarted = state.building && !isBuilding
    isBuilding = state.building
    const hasEverBuilt = state.module !== null || state.lastResult !== null
    updateTitleBarRunMenu(menus, { building: isBuilding, canRestart: hasEverBuilt })
    if (isNews && isBuilding) {
      // It belongs to the operation before this build.
      footer?.remove()
      if (hasStarted && !state.isOtherWindow) {
        showArea(output.element)
        if (!isAlreadyShown) layout.revealPanelTab(TAB_ID)
      }
    } else if (isNews) finishedBuilds++
    if (isNews || hasEverBuilt || !state.available) showState(state)
  }).catch(reportUnexpected)
  return { runBuild, showBuildDrawer, appendBuildOutput, setFooter }

  async function runBuild(request: BuildRequest, { build }: ContextBridge) {
    // The host will refuse this request, and the running build's output is still needed.
    if (!isBuilding) output.clear()
    showBuildDrawer()
    const finishedBefore = finishedBuilds
    isAlreadyShown = true
    const state = await build.start(request).catch(messageOf)
    isAlreadyShown = false
    if (typeof state === 'string') return appendBuildOutput(`build not started: ${state}`)
    if (state.refused) {
      appendBuildOutput(`build not started: ${state.unavailableReason} — wait for it or cancel it first`)
      return
    }
    if (!state.available) {
      output.clear()
      appendBuildOutput(state.unavailableReason ?? 'build unavailable')
    }
    // The last push normally had the same state, and a long list is expensive to show twice.
    if (finishedBuilds === finishedBefore) showState(state)
  }

  function showBuildDrawer() {
    layout.showPanelTab(TAB_ID)
  }

  function appendBuildOutput(line: string) {
    output.append(`${line}\n`)
  }

  function setFooter(element: HTMLElement) {
    footer?.remove()
    footer = root.appendChild(element)
  }

  function showArea(area: HTMLElement) {
    const button = area === problems ? problemsButton : outputButton
    // The focus of a hidden area would move to the editor.
    if (!area.contains(document.activeElement) && root.contains(document.activeElement)) button.focus()
    for (const element of [output.element, problems]) element.hidden = element !== area
    outputButton.ariaPressed = String(button === outputButton)
    problemsButton.ariaPressed = String(button === problemsButton)
  }

  function jumpToBuildLocation(location: BuildLocation, takesFocus: boolean) {
    const { file = '', line, column } = movedLines.atPresentLine(location)
    opener.openLocation(file, line, column, takesFocus).catch(reportUnexpected)
  }

  function showState(state: BuildState) {
    // While a build runs, its pushes have no lists, and the developer goes on working with the former ones.
    const { building, builtFolder, diagnostics, tasks = [] } = state
    const hasLists = !building || builtFolder || diagnostics.length + tasks.length > 0
    shown = hasLists ? state : { ...state, diagnostics: shown?.diagnostics ?? [], tasks: shown?.tasks }
    if (hasLists) dispatch('xpp:build-diagnostics', { diagnostics, tasks })
    const rows = state.building ? [] : renderBuildProblems(state, jumpToBuildLocation)
    keepRowFocus(problems, () => problems.replaceChildren(...rows))
  }
}

/** The findings of the same files take the place of the former ones. */
function replaceFindings<Finding extends BuildTask>(
  former: Finding[],
  files: Set<string>,
  found: Finding[],
): Finding[] {
  const isReplaced = ({ file = '' }: BuildTask) => files.has(file)
  const first = former.findIndex(isReplaced)
  const others = former.filter((finding) => !isReplaced(finding))
  return others.toSpliced(first < 0 ? others.length : first, 0, ...found)
}
