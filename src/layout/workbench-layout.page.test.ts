/*
 * Drives the workbench layout in a browser page and checks widths, computed styles, focus and
 * storage. The tests share one page, which `start` resets by rewriting local storage, reloading,
 * and only then creating a layout, since the layout reads storage once, on creation. Callbacks
 * given to `page.evaluate` run inside the page, so they reach the layout through globals, not this
 * module's variables.
 */
import { beforeEach, expect, test } from 'vitest'
import { openPageWith } from '../testing/open-page-with'
import type * as collapsibleModule from '../widgets/collapsible-section'
import type * as workbenchLayout from './workbench-layout'

/**
 * Types only: `start` copies the module's exports onto `window`, and the outline test does the
 * same for this one.
 */
declare const { collapsibleSection }: typeof collapsibleModule
declare const { createWorkbenchLayout }: typeof workbenchLayout
declare global {
  var layout: workbenchLayout.WorkbenchLayout
}

const page = await openPageWith('layout/workbench-layout')

/** Reloads the page with the given layout in storage. */
async function start(stored?: object) {
  await page.evaluate(async (text) => {
    if (text) localStorage.setItem('tarn-forge.layout.v2', text)
    else localStorage.clear()
  }, stored && JSON.stringify(stored))
  await page.reload()
  await page.evaluate(`import('/layout/workbench-layout.ts').then((all) => Object.assign(window, all))`)
  await page.evaluate(() => {
    window.layout = createWorkbenchLayout()
    for (const id of ['output', 'problems', 'chat'])
      layout.registerPanelTab(id, id.toUpperCase(), { element: document.createElement('div') })
  })
}

const panel = () =>
  page.evaluate(() => {
    // The active tab is reported even while the panel is hidden, because `apply` marks it
    // regardless of visibility.
    const dock = document.getElementById('dock-bottom')!
    return `${getComputedStyle(dock).display} ${dock.querySelector('.panel-tab.active')?.textContent}`
  })
const widthOf = (id: string) => page.$eval(`#${id}`, (element) => (element as HTMLElement).offsetWidth)

beforeEach(() => start())

test('a fresh window shows only the side bar', async () => {
  expect(await Promise.all(['activity-bar', 'dock-left', 'dock-right'].map(widthOf))).toEqual([48, 280, 0])
  expect(await panel()).toBe('none OUTPUT')
})

test('the chat toggle first shows its tab, then hides the panel', async () => {
  await page.evaluate(() => layout.showPanelTab('problems'))
  await page.evaluate(() => push('layout.onToggleChat'))
  expect(await panel()).toBe('flex CHAT')
  await page.evaluate(() => push('layout.onToggleChat'))
  expect(await panel()).toBe('none CHAT')
})

test('toggling the panel moves the focus into it, so that it can be reached from an editor', async () => {
  // The registered views have no `focus` method, so the focus stays on the tab button, whose text
  // is the title.
  await page.evaluate(() => push('layout.onToggleOutput'))
  expect(await page.evaluate(() => document.activeElement?.textContent)).toBe('OUTPUT')
})

test('a collapsed section of the right side bar keeps its heading', async () => {
  await page.evaluate(`import('/widgets/collapsible-section.ts').then((all) => Object.assign(window, all))`)
  await page.evaluate(() => {
    layout.registerRightView('outline', 'OUTLINE', collapsibleSection('outline-panel', 'OUTLINE'))
    layout.toggleRightSidebar()
  })
  await page.click('summary')
  expect(await page.$eval('#outline-panel', ({ clientHeight }) => clientHeight)).toBeGreaterThan(15)
})

test('a sash drag stops at the bounds and is remembered with the active tab', async () => {
  await page.evaluate(() => layout.showPanelTab('chat'))
  // 328 is the 48 px activity bar plus the 280 px side bar, where the sash begins. Dragging 872 px
  // asks for 1152, which is clamped to 60% of 1280, or 768.
  await page.mouse.move(328, 400)
  await page.mouse.down()
  await page.mouse.move(1200, 400)
  await page.mouse.up()
  const width = await widthOf('dock-left')
  expect(width).toBe(1280 * 0.6)

  await start(await page.evaluate(() => JSON.parse(localStorage.getItem('tarn-forge.layout.v2')!)))
  expect([await widthOf('dock-left'), await panel()]).toEqual([width, 'flex CHAT'])
})

test('a raised panel takes half of the editor column, and that size is not stored', async () => {
  const [panelHeight, columnHeight, stored] = await page.evaluate(() => {
    layout.raisePanel()
    // Showing a tab also saves the state, which `raisePanel` alone doesn't do; without it, storage
    // would be empty here.
    layout.showPanelTab('chat')
    const heightOf = (id: string) => document.getElementById(id)!.offsetHeight
    const { sizes } = JSON.parse(localStorage.getItem('tarn-forge.layout.v2')!)
    return [heightOf('dock-bottom'), heightOf('editor-column'), sizes.panel]
  })
  expect([panelHeight, stored]).toEqual([Math.round(columnHeight / 2), 220])
})

test('Reset Layout restores a maximized panel', async () => {
  await page.evaluate(() => layout.showPanelTab('chat'))
  await page.click('[title="Maximize Panel Size"]')
  expect(await widthOf('dock-center')).toBe(0)
  await page.evaluate(() => push('layout.onResetLayout'))
  // The reset shows the panel although the default layout hides it, and clears the active tab, so
  // the leftmost one, OUTPUT, takes over from chat.
  expect([await widthOf('dock-center'), await panel()]).toEqual([1280 - 48 - 280 - 1, 'flex OUTPUT'])
})

test('a missing skeleton element is named in the error', async () => {
  // Not awaited here, so that the rejection reaches the assertion below. The removed element
  // returns with the reload before the next test.
  const failure = page.evaluate(() => {
    document.getElementById('dock-left')!.remove()
    createWorkbenchLayout()
  })
  await expect(failure).rejects.toThrow('layout: #dock-left is missing from the page')
})
