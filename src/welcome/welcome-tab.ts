/*
 * Builds the welcome page: two sections of buttons and a checkbox for showing the page on startup.
 * Most buttons only dispatch a page event, which leaves the work to whoever listens for it;
 * choosing the AOT folder goes to the bridge instead. The checkbox reads its setting once, when
 * the page is built, and stores each change.
 */
import './welcome-tab.css'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import puzzleIcon from '@vscode/codicons/src/icons/extensions.svg?raw'
import folderIcon from '@vscode/codicons/src/icons/folder-opened.svg?raw'
import newFileIcon from '@vscode/codicons/src/icons/new-file.svg?raw'
import packageIcon from '@vscode/codicons/src/icons/package.svg?raw'
import searchIcon from '@vscode/codicons/src/icons/search.svg?raw'
import sparkleIcon from '@vscode/codicons/src/icons/sparkle.svg?raw'
import { bridge } from '../bridge'
import { pageKeys } from '../commands/shortcut-table'
import { h } from '../dom/h'
import { dispatch } from '../dom/page-events'
import { createCheckboxField } from '../widgets/fields'
import { createIcon } from '../widgets/icon'
import { saveWelcomeState, shouldShowWelcome } from './welcome-state'

/**
 * These actions are shared by both sections, so that "New X++ Object…" and "Scaffold extensions",
 * for example, both start with a class extension.
 */
const newObject = () => dispatch('xpp:new-object', { kind: 'classExtension' })
const newModel = () => dispatch('xpp:model-create')
const buildModel = () => dispatch('xpp:build-model')
/**
 * `startWelcome` listens for this event and shows the chat tab, so the page needs no access to the
 * layout.
 */
const openChat = () => dispatch('xpp:welcome-open-chat')
/**
 * The context is looked up at the click, not when the page is built. `void` drops the promise, as
 * nobody waits for it, so a failure has to be reported here.
 */
const chooseRoot = () => void bridge.currentContext().aot.chooseRoot().catch(reportUnexpected)

export function createWelcomeTab(): HTMLElement {
  const start = section('Start', [
    welcomeActionItem(newFileIcon, 'New F&O Project…', () => dispatch('xpp:project-new')),
    welcomeActionItem(folderIcon, 'Open Project…', () => dispatch('xpp:project-open')),
    welcomeActionItem(newFileIcon, 'New X++ Object…', newObject),
    welcomeActionItem(packageIcon, 'Create Model…', newModel),
    welcomeActionItem(folderIcon, 'Open AOT Folder…', chooseRoot),
    welcomeActionItem(puzzleIcon, 'Build Model…', buildModel),
    welcomeActionItem(sparkleIcon, 'Open AI Chat', openChat),
    welcomeActionItem(searchIcon, 'Quick Open', () => dispatch('xpp:welcome-quick-open'), pageKeys.quickOpen),
  ])
  // These rows track no progress; a click just runs the same action as the matching row under
  // Start.
  const walkthroughs = section('Walkthroughs', [
    welcomeWalkthroughItem(
      'Index your AOT metadata',
      'Open a PackagesLocalDirectory and watch the status bar',
      chooseRoot,
    ),
    welcomeWalkthroughItem(
      'Ask the AI about your codebase',
      'Set a Kimi API key in the AI Chat tab',
      openChat,
    ),
    welcomeWalkthroughItem('Compile a model', 'Ctrl+Shift+B with xppc on a D365 VM', buildModel),
    welcomeWalkthroughItem('Scaffold extensions', 'F1 → X++: New …', newObject),
    welcomeWalkthroughItem('Create your first model', 'Model → Create Model…', newModel),
  ])
  const showOnStartup = createCheckboxField('Show welcome page on startup', { checked: shouldShowWelcome() })
  // Saves at once but leaves the page visible, since its visibility is worked out again only when
  // the tabs change.
  showOnStartup.control.onchange = () => saveWelcomeState({ showOnStartup: showOnStartup.control.checked })

  const content = h(
    'div',
    { className: 'welcome-content' },
    h(
      'header',
      {},
      h('h1', {}, 'TARNFORGE'),
      h('p', { className: 'text-dim' }, 'Editing evolved — for D365 F&O'),
    ),
    h('div', { className: 'welcome-sections' }, start, walkthroughs),
    h('footer', {}, showOnStartup.element),
  )
  return h('div', { id: 'welcome-tab', role: 'region', ariaLabel: 'Welcome' }, content)
}

/**
 * The items become direct children of the section, after its heading and in the order given.
 */
function section(title: string, items: HTMLElement[]): HTMLElement {
  return h('section', {}, h('h2', { className: 'section-heading' }, title), ...items)
}

function welcomeActionItem(svg: string, label: string, onclick: () => void, hint?: string): HTMLElement {
  const item = h(
    'button',
    { type: 'button', className: 'welcome-action', onclick },
    createIcon({ svg }),
    label,
  )
  // Without a hint no element is added, so there is no empty note beside the label. Only Quick
  // Open passes one, its shortcut from the shared key table.
  if (hint) item.append(h('span', { className: 'note' }, hint))
  return item
}

/**
 * Unlike an action item it has no icon, and its note is a required description.
 */
function welcomeWalkthroughItem(title: string, description: string, onclick: () => void): HTMLElement {
  return h(
    'button',
    { type: 'button', className: 'welcome-walkthrough', onclick },
    h('span', {}, title),
    h('span', { className: 'note' }, description),
  )
}
