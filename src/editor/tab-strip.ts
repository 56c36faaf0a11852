import './tab-strip.css'
import { createEmitter } from '@tarn-forge/common/emitter'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { h } from '../dom/h'
import { copyText } from '../toast/copy-text'
import { openContextMenu } from '../widgets/context-menu'
import { closeIcon, createIcon } from '../widgets/icon'
import { rowLabel } from '../widgets/row-label'
import { dropIndex } from './drop-index'
import { fileUriToPath, withNativeSeparators } from './file-uri'

/** The tabs of one editor group. Operations on a URI without a tab do nothing. */
export interface TabStrip {
  /** Adds a tab if there is none, and activates it. */
  open(uri: string, ...label: TabLabel): void
  /** Adds a tab if there is none, without activating it. */
  add(uri: string, ...label: TabLabel): void
  activate(uri: string): void
  /** Closes without confirmation. If the tab was active, its right neighbour (or else its left) is activated. */
  close(uri: string): void
  /** Closes the tab like its close button, which may ask about unsaved text. */
  closeWithConfirmation(uri: string): Promise<void>
  setDirty(uri: string, dirty: boolean): void
  /** Marks the tab to show that its file was deleted. */
  setDeleted(uri: string, deleted: boolean): void
  setLabel(uri: string, ...label: TabLabel): void
  /** Points the tab at another document, or closes it if that document already has a tab. */
  replace(uri: string, newUri: string, ...label: TabLabel): void
  move(uri: string, index: number): void
  activeUri(): string | undefined
  /** In display order. */
  uris(): string[]
  /** Also called when the tab was active already. */
  onActivate(listener: (uri: string) => void): () => void
  /** Called after the tab has been removed. */
  onClose(listener: (uri: string) => void): () => void
}

/** The folder is shown if documents share a name. In a narrow tab, the name is cut before the folder. */
export type TabLabel = [name: string, folder?: string]

interface Tab {
  uri: string
  element: HTMLElement
  label: HTMLElement
}

const MENU_CLASSES = {
  menu: 'tab-context-menu',
  item: 'tab-context-item',
  separator: 'tab-context-separator',
}

interface TabStripHooks {
  /** Called for each tab that the user closes; returning false keeps the tab open. */
  beforeUserClose(uri: string): Promise<boolean>
  /** Called when a tab of another strip is dropped here; `index` is its position in this strip. */
  receive(uri: string, index: number): void
}

/** Shared by all strips, because a drag may end in another one. */
let dragged: Tab | undefined

export function createTabStrip(strip: HTMLElement, { beforeUserClose, receive }: TabStripHooks): TabStrip {
  let tabs: Tab[] = []
  let active: Tab | undefined
  const activated = createEmitter<[uri: string]>()
  const closed = createEmitter<[uri: string]>()

  strip.role = 'tablist'
  strip.addEventListener('wheel', (event) => strip.scrollBy(event.deltaY, 0), { passive: true })
  strip.addEventListener('scroll', keepScroll)
  strip.addEventListener('pointerleave', endClosing)
  // A quick drop comes before the first "dragover".
  strip.addEventListener('dragenter', showDropMark)
  strip.addEventListener('dragover', showDropMark)
  strip.addEventListener('dragleave', clearDropMarks)
  strip.addEventListener('drop', dropDragged)
  strip.addEventListener('dragend', endDrag)
  new ResizeObserver(() => active && bringIntoView(active)).observe(strip)

  const tabStrip: TabStrip = {
    open(uri, ...label) {
      tabStrip.add(uri, ...label)
      tabStrip.activate(uri)
    },

    add(uri, ...label) {
      if (find(uri)) return
      const tab = buildTab(uri, label)
      tabs = [...tabs, tab]
      strip.append(tab.element)
    },

    activate(uri) {
      const tab = find(uri)
      if (!tab) return
      if (active) markActive(active, false)
      markActive(tab, true)
      active = tab
      bringIntoView(tab)
      activated.emit(uri)
    },

    close(uri) {
      const tab = find(uri)
      if (!tab) return
      const index = tabs.indexOf(tab)
      tabs = tabs.toSpliced(index, 1)
      const hadFocus = tab.element.contains(document.activeElement)
      tab.element.remove()
      // The browser may not fire "dragend" for an element that has been removed.
      if (tab === dragged) endDrag()
      if (tab === active) {
        active = undefined
        const neighbour = tabs[index] ?? tabs[index - 1]
        if (neighbour) tabStrip.activate(neighbour.uri)
        if (hadFocus) neighbour?.element.focus()
      }
      closed.emit(uri)
    },

    closeWithConfirmation: (uri) => closeEach([uri]),

    setDirty(uri, dirty) {
      const tab = find(uri)
      if (!tab) return
      tab.element.classList.toggle('dirty', dirty)
      if (dirty) tab.element.dataset.dirty = 'true'
      else delete tab.element.dataset.dirty
    },

    setDeleted(uri, deleted) {
      const tab = find(uri)
      tab?.element.classList.toggle('deleted', deleted)
      if (tab) tab.element.title = deleted ? `${uri} (deleted)` : uri
    },

    setLabel(uri, ...label) {
      find(uri)?.label.replaceChildren(...labelContent(label))
    },

    replace(uri, newUri, ...label) {
      const tab = find(uri)
      if (!tab) return
      if (find(newUri)) return tabStrip.close(uri)
      tab.uri = tab.element.title = tab.element.dataset.uri = newUri
      tab.label.replaceChildren(...labelContent(label))
      if (tab === active) activated.emit(newUri)
    },

    move(uri, index) {
      const tab = find(uri)
      if (!tab) return
      const others = tabs.filter((other) => other !== tab)
      const newIndex = Math.max(0, Math.min(index, others.length))
      tabs = others.toSpliced(newIndex, 0, tab)
      strip.insertBefore(tab.element, others[newIndex]?.element ?? null)
      if (tab === active) bringIntoView(tab)
    },

    activeUri: () => active?.uri,
    uris: () => tabs.map((tab) => tab.uri),
    onActivate: activated.on,
    onClose: closed.on,
  }
  return tabStrip

  function find(uri: string) {
    return tabs.find((tab) => tab.uri === uri)
  }

  function buildTab(uri: string, text: TabLabel): Tab {
    const label = h('span', { className: 'editor-tab-label' }, ...labelContent(text))
    // A tab can't contain a button. The keyboard closes it with Delete.
    const closeButton = h(
      'span',
      {
        className: 'editor-tab-close',
        title: 'Close',
        ariaHidden: 'true',
        onclick(event) {
          event.stopPropagation()
          closeByMouse(tab)
        },
      },
      createIcon(closeIcon),
    )
    const element = h(
      'div',
      { className: 'editor-tab', role: 'tab', title: uri, draggable: true, tabIndex: -1 },
      label,
      closeButton,
    )
    element.dataset.uri = uri
    const tab = { uri, element, label }

    element.addEventListener('click', () => tabStrip.activate(tab.uri))
    element.addEventListener('mousedown', (event) => {
      // Keep the close button, and the middle and right buttons, from moving the focus or starting autoscroll.
      if (event.button !== 0 || closeButton.contains(event.target as Node)) event.preventDefault()
    })
    element.addEventListener('mouseup', (event) => {
      // On Linux a middle click would paste the primary selection into the editor.
      if (event.button === 1) event.preventDefault()
    })
    element.addEventListener('auxclick', (event) => {
      if (event.button === 1) closeByMouse(tab)
    })
    element.addEventListener('contextmenu', (event) => {
      event.preventDefault()
      openMenu(tab.uri, event)
    })
    element.addEventListener('keydown', (event) => handleKey(tab, event))
    element.addEventListener('dragstart', (event) => {
      dragged = tab
      event.dataTransfer!.setData('text/plain', tab.uri)
      event.dataTransfer!.effectAllowed = 'move'
    })
    return tab
  }

  /** Closes the tabs in order and stops at the first one that the user keeps. */
  async function closeEach(uris: string[]) {
    for (const uri of uris) {
      if (!(await beforeUserClose(uri))) return
      tabStrip.close(uri)
    }
  }

  function closeAsUser(uris: string[]) {
    closeEach(uris).catch(reportUnexpected)
  }

  /** Until the pointer leaves, quick clicks also close the tabs that take the place of the closed ones. */
  function closeByMouse(tab: Tab) {
    strip.dataset.quickPress = ''
    keepScroll()
    const next = tabs[tabs.indexOf(tab) + 1]
    // Both put the next close button under the pointer.
    strip.classList.toggle('keeps-scroll', next !== undefined)
    if (next) next.element.style.width = `${tab.element.getBoundingClientRect().width}px`
    closeAsUser([tab.uri])
  }

  /** While the space after the last tab is kept, the strip can be scrolled back, but no further into that space. */
  function keepScroll() {
    strip.style.setProperty('--scroll-end', `${strip.scrollLeft + strip.clientWidth}px`)
  }

  function endClosing() {
    const wasInView = active && isInView(active)
    delete strip.dataset.quickPress
    strip.classList.remove('keeps-scroll')
    for (const { element } of tabs) element.style.width = ''
    // A tab that gets its own width back can push the active one out.
    if (wasInView) bringIntoView(active!)
  }

  function isInView({ element }: Tab) {
    const start = element.offsetLeft - strip.scrollLeft
    return start > -1 && start + element.offsetWidth < strip.clientWidth + 1
  }

  function openMenu(uri: string, { clientX, clientY }: MouseEvent) {
    const uris = tabStrip.uris()
    const close = openContextMenu({
      x: clientX,
      y: clientY,
      classes: MENU_CLASSES,
      rows: [
        { label: 'Close', run: () => closeAsUser([uri]) },
        {
          label: 'Close Others',
          enabled: uris.length > 1,
          run: () => closeAsUser(uris.filter((other) => other !== uri)),
        },
        { label: 'Close All', enabled: uris.length > 0, run: () => closeAsUser(uris) },
        { separator: true },
        { label: 'Copy Path', run: () => copyText(withNativeSeparators(fileUriToPath(uri) ?? uri)) },
      ],
    })
    strip.addEventListener('scroll', () => close(), { once: true })
  }

  function handleKey(tab: Tab, event: KeyboardEvent) {
    const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key]
    if (step) {
      const next = tabs[tabs.indexOf(tab) + step]
      if (next) tabStrip.activate(next.uri)
      next?.element.focus()
    } else if (event.key === 'Enter' || event.key === ' ') tab.element.click()
    else if (event.key === 'Delete') closeAsUser([tab.uri])
    else return
    event.preventDefault()
  }

  /** A document that has a tab in this strip can't get a second one. */
  function acceptsDragged() {
    return dragged !== undefined && (tabs.includes(dragged) || !find(dragged.uri))
  }

  /** Returns the drop target and side. Past the last tab, the drop goes after it; an empty strip has no target. */
  function dropTarget(event: DragEvent) {
    const over = tabs.find(({ element }) => element.contains(event.target as Node)) ?? tabs.at(-1)
    const { left, width } = (over?.element ?? strip).getBoundingClientRect()
    return { over, after: over !== undefined && event.clientX >= left + width / 2 }
  }

  function showDropMark(event: DragEvent) {
    if (!acceptsDragged()) return
    event.preventDefault()
    clearDropMarks()
    const { over, after } = dropTarget(event)
    const marked = over?.element ?? strip
    if (marked !== dragged?.element) marked.classList.add(after ? 'drop-after' : 'drop-before')
  }

  function dropDragged(event: DragEvent) {
    if (!dragged || !acceptsDragged()) return
    event.preventDefault()
    const { over, after } = dropTarget(event)
    const { uri } = dragged
    const from = tabs.indexOf(dragged)
    const target = over ? tabs.indexOf(over) : 0
    endDrag()
    if (from < 0) receive(uri, after ? target + 1 : target)
    else tabStrip.move(uri, dropIndex(from, target, after))
  }

  function clearDropMarks() {
    for (const element of [strip, ...tabs.map((tab) => tab.element)])
      element.classList.remove('drop-before', 'drop-after')
  }

  function endDrag() {
    dragged = undefined
    clearDropMarks()
  }
}

function labelContent([name, folder]: TabLabel) {
  const parts = [rowLabel(name, 'editor-tab-name')]
  if (folder) parts.push(h('span', { className: 'editor-tab-folder', textContent: ` (${folder})` }))
  return parts
}

function bringIntoView({ element }: Tab) {
  element.scrollIntoView({ block: 'nearest', inline: 'nearest' })
}

function markActive({ element }: Tab, active: boolean) {
  element.classList.toggle('active', active)
  element.ariaSelected = String(active)
  element.tabIndex = active ? 0 : -1
}
