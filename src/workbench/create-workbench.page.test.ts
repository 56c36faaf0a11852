/*
 * Exercises the workbench in a real page: side bar, panel, lazy views, status bar, editor groups
 * and saving. All tests share one page and one workbench, so what a test registers is still there
 * in the next. Callbacks given to `page.evaluate` run in the browser and can't use variables of
 * this file, which is why the helpers are put on `window`. Views record their calls in
 * `viewEvents`, and each test that causes events drains them with `takeEvents`.
 */
import { expect, test } from 'vitest'
import type * as activitiesModule from '../activity-bar/activities'
import type * as viewModule from '../layout/view'
import { openWorkbenchWith } from '../testing/open-workbench-with'

/**
 * Types alone: the values exist in the page, not in the test process.
 */
declare const { activities }: typeof activitiesModule
declare const { lazyView }: typeof viewModule
declare global {
  /** What happened to the test's views, oldest first. */
  var viewEvents: string[]
  var recordingView: (id: string) => viewModule.View
}

const page = await openWorkbenchWith('activity-bar/activities', 'layout/view')
await page.evaluate(() => {
  window.viewEvents = []
  // Makes a view that does nothing but record when it is shown or focused. Its element has the ID,
  // so that selectors such as `#notes` find it.
  window.recordingView = (id) => ({
    element: Object.assign(document.createElement('div'), { id }),
    onShow: () => viewEvents.push(`show ${id}`),
    focus: () => viewEvents.push(`focus ${id}`),
  })
})

/**
 * `splice(0)` returns the events and empties the array, so each call gives just what happened
 * since the one before.
 */
const takeEvents = () => page.evaluate(() => viewEvents.splice(0))
const texts = (selector: string) => page.$$eval(selector, (all) => all.map(({ textContent }) => textContent))
const isVisible = (selector: string) => page.$eval(selector, (element) => element.checkVisibility())

test('side-bar views, sections and actions enable their items; a new item is appended', async () => {
  await page.evaluate(() => {
    const { sideBar } = workbench
    // Added first, yet its item is expected after Explorer and Source Control: the order of the
    // items doesn't follow the order of these calls.
    sideBar.addView(
      { id: 'notes', title: 'Notes', icon: '' },
      lazyView(async () => recordingView('notes')),
    )
    sideBar.addView(activities.explorer, recordingView('explorer'))
    // Source control gets no view of its own but a section inside the explorer's view.
    sideBar.addSection(activities.sourceControl, 'explorer', recordingView('git'))
    sideBar.addAction(activities.settings, () => viewEvents.push('settings'))
  })
  expect(
    await page.$$eval('.activity-item:enabled', (all) => all.map((item) => item.getAttribute('title'))),
  ).toEqual(['Explorer', 'Source Control', 'Notes', 'Settings'])

  const clickItem = async (id: string) => {
    await page.click(`[data-activity="${id}"]`)
    return takeEvents()
  }
  // The explorer was shown as soon as it was added, together with its section but without taking
  // the focus. The notes view wasn't.
  expect(await takeEvents()).toEqual(['show explorer', 'show git'])
  expect(await clickItem('notes')).toEqual(['show notes', 'focus notes'])
  expect([await isVisible('#notes'), await isVisible('#explorer')]).toEqual([true, false])
  // A second click on the active item closes the side bar, so no view is shown or focused.
  expect(await clickItem('notes')).toEqual([])
  expect(await isVisible('#dock-left')).toBe(false)
  // The side bar was closed, so both parts of the explorer's view are shown again, but the focus
  // goes to the section whose item was clicked.
  expect(await clickItem('source-control')).toEqual(['show explorer', 'show git', 'focus git'])
  expect(await clickItem('settings')).toEqual(['settings'])
  // An action has no view, so the explorer stays in place after the click on Settings.
  expect(await isVisible('#explorer > #git')).toBe(true)
})

test('panel tabs keep their order, and only the one that is shown loads its view', async () => {
  await page.evaluate(() => {
    workbench.layout.togglePanel()
    // Registered in another order than the one expected below, to prove that the tabs don't depend
    // on it.
    for (const id of ['designer', 'chat', 'debug', 'problems', 'terminal']) {
      const view = lazyView(async () => {
        viewEvents.push(`load ${id}`)
        return recordingView(id)
      })
      workbench.layout.registerPanelTab(id, id, view)
    }
  })
  expect(await texts('.panel-tab')).toEqual(['OUTPUT', 'problems', 'terminal', 'chat', 'designer', 'debug'])
  // Registering a tab must not load its view.
  expect(await takeEvents()).toEqual([])
  await page.evaluate(() => workbench.layout.showPanelTab('chat'))
  expect(await takeEvents()).toEqual(['load chat', 'show chat', 'focus chat'])
  // The first toggle hides the panel and the second shows it. The chat view is then shown again,
  // without a second load and without taking the focus.
  for (const _ of ['hide', 'show']) await page.evaluate(() => workbench.layout.togglePanel())
  expect(await takeEvents()).toEqual(['show chat'])
})

test('a view that fails to load shows the reason and is retried', async () => {
  const shown = await page.evaluate(async () => {
    let attempts = 0
    const view = lazyView(async () => {
      if (++attempts === 1) throw new Error('file is missing')
      return { element: Object.assign(document.createElement('div'), { textContent: 'loaded' }) }
    })
    // The text is read in the handler, before the second `load` replaces it. `load` has to reject
    // for this, besides showing the reason in the element.
    const afterFailure = await view.load().catch(() => view.element.textContent)
    await view.load()
    return [afterFailure, view.element.textContent]
  })
  expect(shown).toEqual(['could not load this view: file is missing', 'loaded'])
})

test('status segments go to their reserved places', async () => {
  const ids = await page.evaluate(() => {
    // The reverse of the expected order for `environment` and `update`, so that plain appending
    // would fail the test.
    for (const id of ['update', 'task-center', 'environment'] as const)
      workbench.statusBar.addSegment(id, Object.assign(document.createElement('span'), { id }))
    return [...document.querySelectorAll('#statusbar > * > *')].map(({ id }) => id)
  })
  // Compares just the two ends, so segments in the middle can change freely.
  expect([ids.slice(0, 2), ids.slice(-3)]).toEqual([
    ['environment', 'status-branch'],
    ['status-language', 'task-center', 'update'],
  ])
})

test('an editor action reaches present and future groups', async () => {
  const hasAction = await page.evaluate(() => {
    const { editorGroups } = workbench
    editorGroups.addEditorAction({ id: 'test.action', label: 'Test', run() {} })
    // The second group is created after the action was added, and must have it as well.
    editorGroups.splitRight()
    return editorGroups.groups().map(({ editor }) => editor.getAction('test.action') !== null)
  })
  expect(hasAction).toEqual([true, true])
})

test('unsaved work outside the editors keeps the window open until it is saved', async () => {
  const outcomes = await page.evaluate(async () => {
    let saves = 0
    const uri = 'file:///c:/aot/CustTable.xml'
    // `saves++` returns the count before the increase: the first save gives 0, which counts as a
    // failure, and the second gives 1. After that `saves` is 2 and the work is no longer listed.
    const work = { name: 'CustTable.xml', uri, version: 1, save: async () => saves++ }
    // The first save fails, so the work stays listed.
    workbench.saving.addUnsavedWork(() => (saves < 2 ? [work] : []))
    // Answers each question with the first choice, which saves, and records the question.
    answers['files.confirm'] = ({ message }) => {
      viewEvents.push(message)
      return 0
    }
    const { mayLeave, unsavedPaths } = workbench.saving
    // The calls run one after another. The first `mayLeave` asks and its save fails, the second
    // asks and succeeds, and the third has nothing to ask about. Hence two questions for three
    // calls.
    return [await unsavedPaths(), await mayLeave(), await mayLeave(), await mayLeave()]
  })
  expect(outcomes).toEqual([['c:/aot/CustTable.xml'], false, true, true])
  expect(await takeEvents()).toEqual(
    Array(2).fill('Do you want to save the changes you made to CustTable.xml?'),
  )
})
