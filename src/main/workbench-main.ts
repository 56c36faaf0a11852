/*
 * Starts the page: importing this module creates the workbench and runs the start function of each
 * feature on it. The features get the same workbench object, which is how they reach one another's
 * services, so a feature that needs something at its start has to come after the one that provides
 * it. A failed start is reported and the loop goes on. Last, the objects for the self-test are
 * published, if the page was opened for it. The listener for parts that fail to load is registered
 * before any feature runs.
 */
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { startBookmarks } from '../bookmarks/start'
import { startBuild } from '../build/start'
import { startChat } from '../chat/start'
import { startCheatSheet } from '../cheat-sheet/start'
import { startCommands } from '../commands/start'
import { startDebug } from '../debug/start'
import { startDeploy } from '../deploy/start'
import { startDeployHistory } from '../deploy-history/start'
import { startDesigner } from '../designer/start'
import { startEditor } from '../editor/start'
import { startEnvironment } from '../environment/start'
import { startExplorer } from '../explorer/start'
import { startFiles } from '../files/start'
import { startLanguage } from '../language/start'
import { startModels } from '../models/start'
import { startOnboarding } from '../onboarding/start'
import { startOutline } from '../outline/start'
import { startPackage } from '../package/start'
import { startProblems } from '../problems/start'
import { startProjects } from '../projects/start'
import { startQuickOpen } from '../quick-open/start'
import { startScaffold } from '../scaffold/start'
import { startSourceControl } from '../scm/start'
import { startSearch } from '../search/start'
import { startSettings } from '../settings/start'
import { startStatusBar } from '../status-bar/start'
import { startTabSwitcher } from '../tab-switcher/start'
import { startTaskCenter } from '../task-center/start'
import { startTerminal } from '../terminal/start'
import { startTitleBar } from '../title-bar/start'
import { showToast } from '../toast/toast'
import { startUpdateIndicator } from '../update/start'
import { startWelcome } from '../welcome/start'
import { startWizards } from '../wizard/start'
import { createWorkbench } from '../workbench/create-workbench'
import type { Workbench } from '../workbench/workbench'
import { startXppTests } from '../xpp-tests/start'
import { publishSelfTestHook } from './self-test-hook'

/** Started in this order, synchronously: no feature waits for the host. */
const features: ((workbench: Workbench) => void)[] = [
  startTitleBar,
  startStatusBar,
  startTaskCenter,
  startEnvironment,
  startEditor,
  startLanguage,
  startFiles,
  startExplorer,
  startSourceControl,
  startSearch,
  startProjects,
  startModels,
  startScaffold,
  startWizards,
  startProblems,
  startBuild,
  startPackage,
  startDeploy,
  startTerminal,
  startChat,
  startDeployHistory,
  startCheatSheet,
  startDesigner,
  startBookmarks,
  startDebug,
  startXppTests,
  startOutline,
  startQuickOpen,
  startTabSwitcher,
  startSettings,
  startWelcome,
  startUpdateIndicator,
  startOnboarding,
  startCommands,
]

// A new build, as by "npm start" after an update, replaces the parts of the page that load on demand.
window.addEventListener('vite:preloadError', () =>
  showToast(
    'A part of Tarnforge could not be loaded. If it was updated since its start, close it and start it again.',
    'error',
  ),
)

/** Exported for the tests. */
export const workbench = createWorkbench()
// Runs once, while the module is evaluated, so an importer finds the features started when its
// import resolves. The catch sees only what a start function throws before it returns; work that a
// feature leaves running has to report its own errors.
for (const start of features) {
  try {
    start(workbench)
  } catch (error) {
    // A feature that fails to start must not prevent the others from starting.
    reportUnexpected(error)
  }
}
// Comes after the loop, because it reads the active group's editor at this moment and hands out
// that one object for good.
publishSelfTestHook(workbench)
