import './workbench-layout.css'
import { createEmitter } from '@tarn-forge/common/emitter'
import chevronDownSvg from '@vscode/codicons/src/icons/chevron-down.svg?raw'
import chevronUpSvg from '@vscode/codicons/src/icons/chevron-up.svg?raw'
import { bridge } from '../bridge'
import { h } from '../dom/h'
import { listen } from '../dom/listen'
import { readStored, writeStored } from '../dom/local-storage'
import { orderedChildren } from '../dom/ordered-children'
import { isTextField } from '../dom/text-field'
import { iconButton } from '../widgets/buttons'
import { closeIcon, createIcon } from '../widgets/icon'
import { bindSash } from '../widgets/sash'
import { clampSize, type DockSize, defaultLayout, type LayoutState, parseLayout } from './layout-state'
import type { View } from './view'

/** Manages the docks: side bar, bottom panel and right side bar. Registrations are permanent. */
export interface WorkbenchLayout {
  readonly center: HTMLElement
  readonly activityBarHost: HTMLElement
  /** Adds the element to the side bar. `SideBar` decides which of them is shown. */
  registerPanel(element: HTMLElement): void
  /** The standard tabs keep their order whichever registers first; other tabs follow them. */
  registerPanelTab(id: string, title: string, view: View): void
  /** Shows the panel with this tab active, and focuses the tab's view. */
  showPanelTab(id: string): void
  /**
   * For what happens in the background: like `showPanelTab`, but doesn't focus the view. If a control of another tab has
   * the focus, this tab gets it. Returns false, and shows nothing, if that control is a text field.
   */
  revealPanelTab(id: string): boolean
  togglePanelTab(id: string): void
  /** Shows a count beside the tab's title; 0 hides it. */
  setPanelTabCount(id: string, count: number): void
  toggleSidebar(): void
  togglePanel(): void
  /** Makes the panel at least half as high as the editor column, until the user resizes it. This isn't stored. */
  raisePanel(): void
  /** Ends the maximized state of the panel, which hides the editors. */
  showEditors(): void
  registerRightView(id: string, title: string, element: HTMLElement): void
  toggleRightSidebar(): void
  isPanelVisible(): boolean
  isRightVisible(): boolean
  /** Whether the side bar (id "sidebar") or the panel tab with this id is visible. */
  isVisible(id: string): boolean
  resetLayout(): void
  onDidShowSidebar(listener: () => void): () => void
}

interface PanelTab {
  view: View
  button: HTMLButtonElement
  body: HTMLElement
}

const STORAGE_KEY = 'tarn-forge.layout.v2'
const PANEL_TAB_ORDER = ['output', 'problems', 'terminal', 'chat', 'deploys']
const RIGHT_VIEW_ORDER = ['bookmarks', 'outline']

/** Throws if an element of the page skeleton (`index.html`) is missing. */
export function createWorkbenchLayout(): WorkbenchLayout {
  const workbench = skeletonElement('workbench')
  const activityBar = skeletonElement('activity-bar')
  const dockLeft = skeletonElement('dock-left')
  const sashLeft = skeletonElement('sash-left')
  const editorColumn = skeletonElement('editor-column')
  const editorTabs = skeletonElement('editor-tabs')
  const center = skeletonElement('dock-center')
  const sashBottom = skeletonElement('sash-bottom')
  const dockBottom = skeletonElement('dock-bottom')
  const sashRight = skeletonElement('sash-right')
  const dockRight = skeletonElement('dock-right')

  let state = parseLayout(readStored(STORAGE_KEY))
  let maximized = false
  let raised = false
  /** The tab whose view was last notified through `onShow`. */
  let notifiedTab: PanelTab | undefined
  let hasSidebarContent = false
  const tabs = new Map<string, PanelTab>()
  const rightViews = new Set<string>()
  const sidebarShown = createEmitter<[]>()

  const maximizeButton = h('button', {
    type: 'button',
    className: 'panel-toolbar-btn icon-button',
    onclick: () => {
      if (!isPanelShown()) return
      maximized = !maximized
      apply()
    },
  })
  const hideButton = iconButton(closeIcon, 'Hide Panel', {
    className: 'panel-toolbar-btn',
    onclick: () => update({ panelHidden: true }),
  })
  const tabList = h('div', { className: 'panel-tab-list', role: 'tablist', ariaLabel: 'Panel' })
  tabList.addEventListener('keydown', moveBetweenTabs)
  const header = h(
    'div',
    { className: 'panel-tabs' },
    tabList,
    h('span', { className: 'panel-tabs-spacer' }),
    h('div', { className: 'panel-toolbar' }, maximizeButton, hideButton),
  )
  header.addEventListener('wheel', (event) => header.scrollBy(event.deltaY, 0), { passive: true })
  dockBottom.append(header)
  // Observing the tabs too covers those that register late or become wider.
  const tabSizes = new ResizeObserver(revealActiveTab)
  tabSizes.observe(header)
  const addTabButton = orderedChildren(tabList, PANEL_TAB_ORDER)
  const addRightView = orderedChildren(dockRight, RIGHT_VIEW_ORDER)

  bindDockSash(sashLeft, 'x', 1, 'sidebar')
  bindDockSash(sashBottom, 'y', -1, 'panel')
  bindDockSash(sashRight, 'x', -1, 'right')
  listen(window, 'resize', () => {
    for (const dock of ['sidebar', 'panel', 'right'] as const)
      state.sizes[dock] = clamped(dock, state.sizes[dock])
    apply()
  })

  const layout: WorkbenchLayout = {
    center,
    activityBarHost: activityBar,

    registerPanel(element) {
      element.classList.add('dock-panel-body')
      dockLeft.append(element)
      hasSidebarContent = true
      apply()
    },

    registerPanelTab(id, title, view) {
      if (tabs.has(id)) return
      const button = h('button', {
        type: 'button',
        className: 'panel-tab',
        role: 'tab',
        textContent: title,
        onclick: () => activate(id),
      })
      view.element.classList.add('dock-panel-body')
      const props = { className: 'panel-tab-body', role: 'tabpanel', ariaLabel: title, tabIndex: -1 }
      const body = h('div', props, view.element)
      button.dataset.tabId = body.dataset.tab = id
      tabs.set(id, { view, button, body })
      addTabButton(id, button)
      tabSizes.observe(button)
      dockBottom.append(body)
      apply()
    },

    showPanelTab(id) {
      if (tabs.has(id)) activate(id, { panelHidden: false })
    },

    revealPanelTab(id) {
      const tab = tabs.get(id)
      const focused = document.activeElement
      const isTyping = isTextField(focused) && dockBottom.contains(focused) && !tab?.body.contains(focused)
      if (!tab || isTyping) return false
      reveal(id, { panelHidden: false })
      return true
    },

    togglePanelTab(id) {
      if (visibleTabId() === id) update({ panelHidden: true })
      else layout.showPanelTab(id)
    },

    setPanelTabCount(id, count) {
      const button = tabs.get(id)?.button
      if (count > 0) button?.setAttribute('data-count', String(count))
      else button?.removeAttribute('data-count')
    },

    toggleSidebar: () => update({ sidebarHidden: !state.sidebarHidden }),
    togglePanel: () => update({ panelHidden: !state.panelHidden }),

    raisePanel() {
      raised = true
      apply()
    },

    showEditors() {
      if (!maximized) return
      maximized = false
      apply()
    },

    registerRightView(id, title, element) {
      if (rightViews.has(id)) return
      rightViews.add(id)
      const heading = h('div', { className: 'right-view-title', textContent: title.toUpperCase() })
      const view = h('section', { className: 'right-view' }, heading, element)
      heading.dataset.rightView = view.dataset.rightView = id
      addRightView(id, view)
      apply()
    },

    toggleRightSidebar: () => update({ rightHidden: !state.rightHidden }),
    isPanelVisible: () => !state.panelHidden,
    isRightVisible: () => !state.rightHidden && rightViews.size > 0,

    isVisible(id) {
      if (id === 'sidebar') return !state.sidebarHidden && hasSidebarContent
      return visibleTabId() === id
    },

    resetLayout() {
      maximized = raised = false
      update({ ...defaultLayout(), panelHidden: false })
    },

    onDidShowSidebar: sidebarShown.on,
  }

  bridge.layout.onToggleOutput(() => {
    layout.togglePanel()
    focusPanel()
  })
  bridge.layout.onToggleChat(() => layout.togglePanelTab('chat'))
  bridge.layout.onToggleSecondary(() => {
    layout.toggleRightSidebar()
    // Does nothing if the side bar is hidden now.
    dockRight.querySelector<HTMLElement>('summary, button, [tabindex="0"]')?.focus()
  })
  bridge.layout.onResetLayout(layout.resetLayout)

  apply()
  return layout

  function update(change: Partial<LayoutState>) {
    const wasSidebarHidden = state.sidebarHidden
    state = { ...state, ...change }
    apply()
    save()
    if (wasSidebarHidden && !state.sidebarHidden) sidebarShown.emit()
  }

  function activate(id: string, change?: Partial<LayoutState>) {
    reveal(id, change)
    tabs.get(id)?.view.focus?.()
  }

  function reveal(id: string, change: Partial<LayoutState> = {}) {
    const focusedBody = document.activeElement?.closest('.panel-tab-body')
    const body = tabs.get(id)?.body
    update({ ...change, activeTab: id })
    // The focus of a hidden view would move to the editor, and the next words into the open source file.
    if (focusedBody && focusedBody !== body) body?.focus()
    revealActiveTab()
    notifyVisibleTab()
  }

  function focusPanel() {
    const id = visibleTabId()
    // The next words could be meant for the editor. The terminal has a shortcut of its own.
    if (!id || id === 'terminal') return
    const tab = tabs.get(id)
    // The button keeps the focus if the view has nothing to focus.
    tab?.button.focus()
    tab?.view.focus?.()
  }

  function moveBetweenTabs(event: KeyboardEvent) {
    const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key]
    if (!step) return
    const buttons = [...tabList.children] as HTMLElement[]
    buttons.at((buttons.indexOf(event.target as HTMLElement) + step) % buttons.length)?.focus()
    event.preventDefault()
  }

  function revealActiveTab() {
    tabs.get(activeTabId() ?? '')?.button.scrollIntoView({ block: 'nearest', inline: 'nearest' })
  }

  /** The stored tab may register late or never; until it does, the leftmost tab is active. */
  function activeTabId() {
    if (state.activeTab !== null && tabs.has(state.activeTab)) return state.activeTab
    return header.querySelector<HTMLElement>('.panel-tab')?.dataset.tabId
  }

  function visibleTabId() {
    return isPanelShown() ? activeTabId() : undefined
  }

  function notifyVisibleTab() {
    const tab = tabs.get(visibleTabId() ?? '')
    if (tab === notifiedTab) return
    notifiedTab = tab
    tab?.view.onShow?.()
  }

  function displayedSize(dock: DockSize) {
    const size = state.sizes[dock]
    return dock === 'panel' && raised ? Math.max(size, Math.round(editorColumn.clientHeight / 2)) : size
  }

  function isPanelShown() {
    return !state.panelHidden && tabs.size > 0
  }

  function apply() {
    const { sizes, sidebarHidden } = state
    dockLeft.hidden = sashLeft.hidden = sidebarHidden
    dockLeft.style.width = `${sizes.sidebar}px`
    dockRight.hidden = sashRight.hidden = !layout.isRightVisible()
    dockRight.style.width = `${sizes.right}px`

    const shown = isPanelShown()
    const isMaximized = shown && maximized
    editorTabs.hidden = center.hidden = isMaximized
    sashBottom.hidden = !shown || isMaximized
    dockBottom.hidden = !shown
    dockBottom.classList.toggle('maximized', isMaximized)
    dockBottom.style.height = isMaximized ? '' : `${displayedSize('panel')}px`

    const activeId = activeTabId()
    for (const [id, { button, body }] of tabs) {
      const active = id === activeId
      button.classList.toggle('active', active)
      button.ariaSelected = String(active)
      button.tabIndex = active ? 0 : -1
      body.classList.toggle('active', active)
      body.hidden = !active
    }
    maximizeButton.replaceChildren(createIcon({ svg: isMaximized ? chevronDownSvg : chevronUpSvg }))
    maximizeButton.title = isMaximized ? 'Restore Panel Size' : 'Maximize Panel Size'
    // Deferred, so that a tab that is active only while start-up registers the others doesn't load its view.
    queueMicrotask(notifyVisibleTab)
  }

  function bindDockSash(sash: HTMLElement, axis: 'x' | 'y', sign: 1 | -1, dock: DockSize) {
    bindSash(sash, axis, () => {
      const startSize = displayedSize(dock)
      return {
        move(delta) {
          if (dock === 'panel') raised = false
          state.sizes[dock] = clamped(dock, startSize + sign * delta)
          apply()
        },
        end: save,
      }
    })
  }

  function clamped(dock: DockSize, size: number) {
    return clampSize(dock, size, { width: workbench.clientWidth, height: workbench.clientHeight })
  }

  function save() {
    writeStored(STORAGE_KEY, JSON.stringify(state))
  }
}

function skeletonElement(id: string): HTMLElement {
  const element = document.getElementById(id)
  if (!element) throw new Error(`layout: #${id} is missing from the page`)
  return element
}
