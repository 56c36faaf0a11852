import './workbench-layout.css'
import { bridge } from '../bridge'
import { h } from '../dom/h'
import { listen } from '../dom/listen'
import { bindSash } from '../widgets/sash'
import { clampSize, type DockSize, defaultLayout, type LayoutState, parseLayout } from './layout-state'

/** Where the views of the page live: side bar, bottom panel and right side bar. Registrations last as long as the page. */
export interface WorkbenchLayout {
  readonly center: HTMLElement
  readonly editorTabsHost: HTMLElement
  readonly activityBarHost: HTMLElement
  /**
   * "sidebar" gives the side bar its content. Any other id is the panel's OUTPUT tab, which follows its
   * element: taking away the element's `hidden` brings the panel up on OUTPUT, setting it hides the panel.
   */
  registerPanel(id: string, title: string, element: HTMLElement): void
  registerPanelTab(id: string, title: string, element: HTMLElement): void
  showPanelTab(id: string): void
  togglePanelTab(id: string): void
  /** The small number beside a panel tab's title; 0 shows none. */
  setPanelTabCount(id: string, count: number): void
  toggleSidebar(): void
  togglePanel(): void
  registerRightView(id: string, title: string, element: HTMLElement): void
  toggleRightSidebar(): void
  isRightVisible(): boolean
  /** Of the side bar with "sidebar", else of OUTPUT. */
  isVisible(id: string): boolean
  resetLayout(): void
}

interface PanelTab {
  element: HTMLElement
  button: HTMLButtonElement
  body: HTMLElement
}

const STORAGE_KEY = 'tarn-forge.layout.v2'
const OUTPUT = 'output'

/** Fails when the page lacks an element of its skeleton. */
export function createWorkbenchLayout(): WorkbenchLayout {
  const workbench = skeletonElement('workbench')
  const activityBar = skeletonElement('activity-bar')
  const dockLeft = skeletonElement('dock-left')
  const sashLeft = skeletonElement('sash-left')
  skeletonElement('editor-column')
  const editorTabs = skeletonElement('editor-tabs')
  const center = skeletonElement('dock-center')
  const sashBottom = skeletonElement('sash-bottom')
  const dockBottom = skeletonElement('dock-bottom')
  const sashRight = skeletonElement('sash-right')
  const dockRight = skeletonElement('dock-right')

  let state = parseLayout(readStored())
  /** The stored tab, until it registers or the user chooses another. */
  let awaitedTab = state.activeTab
  let maximized = false
  let hasSidebarContent = false
  const tabs = new Map<string, PanelTab>()
  const rightViews = new Set<string>()

  const spacer = h('span', { className: 'panel-tabs-spacer' })
  const maximizeButton = h('button', {
    type: 'button',
    className: 'panel-toolbar-btn icon-button',
    onclick: () => {
      if (!isPanelShown()) return
      maximized = !maximized
      apply()
    },
  })
  const hideButton = h('button', {
    type: 'button',
    className: 'panel-toolbar-btn icon-button',
    textContent: '×',
    title: 'Hide Panel',
    onclick: () => update({ panelHidden: true }),
  })
  const header = h(
    'div',
    { className: 'panel-tabs' },
    spacer,
    h('div', { className: 'panel-toolbar' }, maximizeButton, hideButton),
  )
  header.addEventListener('wheel', (event) => header.scrollBy(event.deltaY, 0), { passive: true })
  dockBottom.append(header)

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
    editorTabsHost: editorTabs,
    activityBarHost: activityBar,

    registerPanel(id, _title, element) {
      if (id === 'sidebar') {
        element.classList.add('dock-panel-body')
        dockLeft.append(element)
        hasSidebarContent = true
        apply()
        return
      }
      layout.registerPanelTab(OUTPUT, 'OUTPUT', element)
      new MutationObserver(() => followOutput(element)).observe(element, { attributeFilter: ['hidden'] })
    },

    registerPanelTab(id, title, element) {
      if (tabs.has(id)) return
      const button = h('button', {
        type: 'button',
        className: 'panel-tab',
        textContent: title,
        onclick: () => activate(id),
      })
      element.classList.add('dock-panel-body')
      const body = h('div', { className: 'panel-tab-body' }, element)
      body.dataset.tab = id
      tabs.set(id, { element, button, body })
      spacer.before(button)
      dockBottom.append(body)
      if (id === awaitedTab) {
        state.activeTab = id
        awaitedTab = null
      }
      apply()
    },

    showPanelTab(id) {
      if (tabs.has(id)) activate(id, { panelHidden: false })
    },

    togglePanelTab(id) {
      if (isPanelShown() && state.activeTab === id) update({ panelHidden: true })
      else layout.showPanelTab(id)
    },

    setPanelTabCount(id, count) {
      const button = tabs.get(id)?.button
      if (count > 0) button?.setAttribute('data-count', String(count))
      else button?.removeAttribute('data-count')
    },

    toggleSidebar: () => update({ sidebarHidden: !state.sidebarHidden }),
    togglePanel: () => update({ panelHidden: !state.panelHidden }),

    registerRightView(id, title, element) {
      if (rightViews.has(id)) return
      rightViews.add(id)
      const heading = h('div', { className: 'right-view-title', textContent: title.toUpperCase() })
      const view = h('section', { className: 'right-view' }, heading, element)
      heading.dataset.rightView = view.dataset.rightView = id
      dockRight.append(view)
      apply()
    },

    toggleRightSidebar: () => update({ rightHidden: !state.rightHidden }),
    isRightVisible: () => !state.rightHidden && rightViews.size > 0,

    isVisible(id) {
      if (id === 'sidebar') return !state.sidebarHidden && hasSidebarContent
      return tabs.get(OUTPUT)?.element.hidden === false
    },

    resetLayout() {
      maximized = false
      awaitedTab = null
      update({ ...defaultLayout(), panelHidden: false })
    },
  }

  bridge.layout.onToggleSidebar(layout.toggleSidebar)
  bridge.layout.onToggleOutput(layout.togglePanel)
  bridge.layout.onToggleChat(() => layout.togglePanelTab('chat'))
  bridge.layout.onToggleSecondary(layout.toggleRightSidebar)
  bridge.layout.onResetLayout(layout.resetLayout)

  apply()
  return layout

  function update(change: Partial<LayoutState>) {
    state = { ...state, ...change }
    apply()
    save()
  }

  function activate(id: string, change: Partial<LayoutState> = {}) {
    awaitedTab = null
    update({ ...change, activeTab: id })
    tabs.get(id)?.button.scrollIntoView({ block: 'nearest', inline: 'nearest' })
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

    if (!tabs.has(state.activeTab ?? '')) state.activeTab = tabs.keys().next().value ?? null
    const shown = isPanelShown()
    const fills = shown && maximized
    editorTabs.hidden = center.hidden = fills
    sashBottom.hidden = !shown || fills
    dockBottom.hidden = !shown
    dockBottom.classList.toggle('maximized', fills)
    dockBottom.style.height = fills ? '' : `${sizes.panel}px`

    for (const [id, { button, body, element }] of tabs) {
      const active = id === state.activeTab
      button.classList.toggle('active', active)
      button.ariaPressed = String(active)
      body.classList.toggle('active', active)
      body.hidden = !active
      // Hidden whenever it isn't on screen, so that showing it always is a change that `followOutput` sees.
      if (id === OUTPUT) element.hidden = !(active && shown)
    }
    maximizeButton.textContent = fills ? '⌄' : '⌃'
    maximizeButton.title = fills ? 'Restore Panel Size' : 'Maximize Panel Size'
  }

  function followOutput(element: HTMLElement) {
    const isOnScreen = isPanelShown() && state.activeTab === OUTPUT
    if (element.hidden && isOnScreen) update({ panelHidden: true })
    if (!element.hidden && !isOnScreen) layout.showPanelTab(OUTPUT)
  }

  function bindDockSash(sash: HTMLElement, axis: 'x' | 'y', sign: 1 | -1, dock: DockSize) {
    bindSash(sash, axis, () => {
      const before = state.sizes[dock]
      return {
        move(travel) {
          state.sizes[dock] = clamped(dock, before + sign * travel)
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
    try {
      localStorage.setItem(
        STORAGE_KEY,
        JSON.stringify({ ...state, activeTab: awaitedTab ?? state.activeTab }),
      )
    } catch {
      // Storage is full or switched off: the layout then lasts as long as the page.
    }
  }
}

function readStored() {
  try {
    return localStorage.getItem(STORAGE_KEY)
  } catch {
    return null
  }
}

function skeletonElement(id: string): HTMLElement {
  const element = document.getElementById(id)
  if (!element) throw new Error(`layout: #${id} is missing from the page`)
  return element
}
