/*
 * Runs the Projects view and the New Project dialog in a real browser page against a fake host. A
 * test sets the host's answers, pushes its events, works the page by mouse and keyboard, then
 * checks the visible texts and the calls that reached the host. The tests share one page, which is
 * reloaded before each of them, so the order of steps matters only within a test: an answer has to
 * be set before the event or click that makes the view ask for it.
 */
import type { UdeProfile } from '@tarn-forge/environment'
import { beforeEach, expect, test } from 'vitest'
import { emptyState } from '../../host/git-remote/remote-ops'
import { fakeHost } from '../testing/fake-host'
import { openPageWith } from '../testing/open-page-with'
import { projectElement, projectsState } from '../testing/projects-state'
import type * as newProject from './new-project-dialog'
import type * as view from './projects-view'

/**
 * Types only. The functions passed to `page.evaluate` run in the page, where the setup below puts
 * these names on `window`.
 */
declare const { createProjectsView }: typeof view
declare const { openNewProjectDialog }: typeof newProject
declare global {
  var openedPaths: string[]
}

const page = await openPageWith()
const { answer, push, called } = fakeHost(page)

const PROJECT = 'Rent/Rent.rnrproj'
/**
 * Covers the cases that the grouping tells apart: a folder, a nested folder, no folder, an
 * extension, and an element without a file.
 */
const elements = [
  projectElement('AxTable', 'Car', { folder: 'Data' }),
  projectElement('AxTableExtension', 'Cust.Rent', { folder: 'Data\\Ext' }),
  projectElement('AxClass', 'Setup', { startupEligible: true }),
  projectElement('AxClass', 'Gone', { folder: 'Data', filePath: null }),
]

/**
 * Hidden elements are left out, so rows of a closed group don't appear and an empty result means
 * that nothing is visible.
 */
const texts = (selector: string) =>
  page.$$eval(selector, (all) => all.filter((one) => one.checkVisibility()).map((one) => one.textContent))
const rows = () => texts('.projects-tree .row')
const toasts = () => texts('.xpp-toast')
/**
 * The answer comes first because the event makes the view read the state again.
 */
const change = async (state: ReturnType<typeof projectsState>) => {
  await answer('projects.state', state)
  await push('projects.onChanged', { kind: 'element-add' })
}
/**
 * Dispatches the event directly, without moving the mouse or the focus. The text is a prefix, so
 * "Data (" finds the group whatever its count, and "" takes the first match.
 */
const click = (selector: string, text: string, type = 'click') =>
  page.$$eval(
    selector,
    (all, text, type) => {
      // If nothing matches, the next line throws inside the page, and the test fails there rather
      // than at a later check.
      const target = all.find((one) => one.textContent!.startsWith(text))!
      target.dispatchEvent(new MouseEvent(type, { bubbles: true, cancelable: true }))
    },
    text,
    type,
  )
const openMenu = (row: string) => click('#projects-view .row', row, 'contextmenu')
const choose = (label: string) => click('#projects-context-menu .aot-context-item', label)

beforeEach(async () => {
  await page.reload()
  // A reload empties `window`, so the modules have to be imported again for every test.
  for (const module of ['projects-view', 'new-project-dialog'])
    await page.evaluate(`import('/projects/${module}.ts').then((all) => Object.assign(window, all))`)
  await answer('projects.state', projectsState(elements))
  // "tree" is none of the known modes. The view then groups by folder, which the tests that look
  // for "Data (" without choosing a mode depend on.
  await answer('projects.uiState', { ok: true, state: { grouping: 'tree' } })
  await answer('projects.listArtifacts', { ok: true, artifacts: [{ name: 'a.md', relPath: 'ai/a.md' }] })
  await page.evaluate(() => {
    window.openedPaths = []
    const open = (path: string) => void openedPaths.push(path)
    const lists = { files: [], staged: [], unstaged: [], conflicts: [] }
    answers['git.status'] = { isRepo: true, merging: false, root: '', branch: 'main', ...lists }
    // The three ways of opening a file share one recorder, so the tests check which path was
    // opened but not by which callback.
    const { element } = createProjectsView({
      openSource: open,
      openToSide: open,
      openWorkspaceFile: open,
      revealInAotExplorer() {},
      showChatPanel() {},
      showSourceControl() {},
    })
    element.style.height = '700px'
    document.body.replaceChildren(element)
  })
})

// A row's text is its label followed by its detail. Data counts 2 for Gone and Car, and Gone
// precedes Car because AxClass sorts before AxTable. By type, Setup shows Fleet, its model folder,
// since it has no folder in the project.
test.each([
  ['Folder', 'Setup class|Data (2)|Gone class|Car table|Data\\Ext (1)|Cust.Rent table extension'],
  ['Type', 'Class (2)|Gone Data|Setup Fleet|Table (1)|Car Data|TableExtension (1)|Cust.Rent Data\\Ext'],
  ['Location', 'Fleet (3)|Setup class|Car table|Cust.Rent table extension|(unresolved) (1)|Gone class'],
  ['Kind', 'Extensions (1)|Cust.Rent table extension|New objects (3)|Gone class|Setup class|Car table'],
])('groups by %s', async (label, expected) => {
  await click('.projects-grouping-btn', label)
  expect(await rows()).toEqual(expected.split('|'))
})

test('the grouping is stored for its project and restored for another', async () => {
  await click('.projects-grouping-btn', 'Type')
  // The last call is the one that stores; earlier ones may have read the setting.
  expect((await called('projects.uiState')).at(-1)).toEqual([{ relPath: PROJECT, set: { grouping: 'type' } }])
  await answer('projects.uiState', { ok: true, state: { grouping: 'kind' } })
  // Same project, so the stored answer "kind" must not replace the mode that the user has just
  // chosen. Only the other relPath below brings it in.
  await change(projectsState(elements))
  expect(await texts('.projects-grouping-btn.active')).toEqual(['Type'])
  await change(projectsState(elements, { relPath: 'Other.rnrproj' }))
  expect(await texts('.projects-grouping-btn.active')).toEqual(['Kind'])
})

test('a refresh keeps closed groups, the focus and unsaved properties', async () => {
  await click('.projects-tree summary', 'Data (')
  await click('.projects-props summary', 'Properties')
  await page.type('[placeholder="e.g. usmf"]', 'dat')
  await page.focus('.projects-element')
  // The file now holds "usmf" while "dat" is typed but unsaved, and the startup object has changed
  // as well.
  await change(
    projectsState(elements, { startupObjectType: 'Class', startupObject: 'Setup', company: 'usmf' }),
  )

  // Data is still closed, so its rows Gone and Car are missing, while the separate group Data\Ext
  // keeps its row.
  expect(await rows()).toEqual(['Setup ▶ class', 'Data (2)', 'Data\\Ext (1)', 'Cust.Rent table extension'])
  expect(await texts(':focus')).toEqual(['Setup ▶ class'])
  await answer('projects.setProperties', { ok: true })
  await page.focus('[placeholder="e.g. usmf"]')
  await page.keyboard.press('Enter')
  // Only the company is sent. The startup values were taken over from the new state, so they don't
  // count as edits.
  expect(await called('projects.setProperties')).toEqual([[PROJECT, { company: 'dat' }]])
})

test('another project is selected only after a question about typed properties', async () => {
  const state = projectsState(elements)
  // The picker needs a second project, and the active one stays the same.
  await change({ ...state, projects: [...state.projects, { ...state.projects[0]!, relPath: 'B.rnrproj' }] })
  await click('.projects-props summary', 'Properties')
  await page.type('[placeholder="e.g. usmf"]', 'dat')
  await answer('projects.setActive', { ok: true })
  await answer('projects.setProperties', { ok: true })
  // The number is the index of the pressed button. With 2 the user stays with this project, and
  // the picker goes back to it; with 0 the properties are saved and the switch goes ahead.
  for (const pressed of [2, 0]) {
    await answer('files.confirm', pressed)
    await page.select('.projects-picker', 'B.rnrproj')
    expect(await page.$eval('.projects-picker', (picker) => (picker as HTMLSelectElement).value)).toBe(
      pressed === 0 ? 'B.rnrproj' : PROJECT,
    )
  }
  // One call over both rounds shows that the first one neither saved nor switched.
  expect(await called('projects.setProperties')).toEqual([[PROJECT, { company: 'dat' }]])
  expect(await called('projects.setActive')).toEqual([['B.rnrproj']])
})

test('typed properties return with their project after another window has shown a different one', async () => {
  const company = '[placeholder="e.g. usmf"]'
  await click('.projects-props summary', 'Properties')
  await page.type(company, 'dat')
  const shown: string[] = []
  // Goes to the other project and back without any question, since the change comes from outside
  // this window.
  for (const relPath of ['B.rnrproj', PROJECT]) {
    await change(projectsState(elements, { relPath, company: relPath === PROJECT ? '' : 'usmf' }))
    shown.push(await page.$eval(company, (input) => (input as HTMLInputElement).value))
  }
  // B shows its own value, not the typed one. On the way back "dat" wins over the empty value in
  // the file.
  expect(shown).toEqual(['usmf', 'dat'])
})

test('unresolved rows follow the index, which keeps pending folders; a project change drops them', async () => {
  await click('.projects-tree', '', 'contextmenu')
  await choose('New Folder…')
  // The prompt has the focus, so the text goes into its input and the line break submits it.
  await page.keyboard.type('Later\n')
  // Gone has no file yet, so this click must open nothing.
  await click('.projects-element', 'Gone')
  await answer('projects.state', projectsState([projectElement('AxClass', 'Gone')]))
  await push('aot.onIndexed', { background: true })
  await click('.projects-element', 'Gone')
  // A single path, although the row was clicked twice: only the click after the index update had a
  // file to open.
  expect(await page.evaluate(() => openedPaths)).toEqual(['FleetPackage/Fleet/AxClass/Gone.xml'])
  expect(await rows()).toEqual(['Gone class', 'Later (0)'])
  // Unlike the index event, a change of the project itself clears the pending folders, so Later
  // disappears.
  await push('projects.onChanged', { kind: 'properties' })
  expect(await rows()).toEqual(['Gone class'])
})

test('a change of the file on disk is shown, and keeps folders that are still empty', async () => {
  await click('.projects-tree', '', 'contextmenu')
  await choose('New Folder…')
  await page.keyboard.type('Later\n')
  const car = projectElement('AxTable', 'Car')
  await answer('projects.state', projectsState([car], { model: '', hasContentReferences: true }))
  // The kind "file" stands for a change on disk, after which Later has to survive, in contrast to
  // the kind "properties" in the test above.
  await push('projects.onChanged', { kind: 'file' })
  await expect.poll(rows).toEqual(['Car table', 'Later (0)'])
  expect(await texts('.projects-format')).toEqual([expect.stringContaining('in its own format')])
  await answer('projects.state', projectsState([car, projectElement('AxTable', 'Van')]))
  // No event is pushed this time; the window regaining the focus is enough to read the state
  // again. The result arrives later, hence the polling.
  await page.evaluate(() => void dispatchEvent(new Event('focus')))
  await expect.poll(rows).toEqual(['Car table', 'Van table', 'Later (0)'])
})

test('elements can be renamed, except in a UDE environment and those of a Microsoft model', async () => {
  // The refusal has to reach the open dialog instead of closing it.
  await answer('projects.renameElement', { ok: false, reason: 'name taken' })
  await openMenu('Car')
  await choose('Rename Element…')
  // The message names the file concerned, so the user can see which copy is about to change.
  expect(await texts('.dialog-message')).toEqual(['C:\\Repo\\Fleet\\AxTable\\Car.xml'])
  await page.keyboard.type('Van\n')
  expect(await called('projects.renameElement')).toEqual([
    [{ relPath: PROJECT, model: 'Fleet', name: 'Car', axType: 'AxTable', newName: 'Van' }],
  ])
  // The name can be corrected.
  expect(await texts('.dialog .status-line')).toEqual(['name taken'])
  await click('#projects-prompt-overlay button', 'Cancel')
  expect(await texts('.dialog')).toEqual([])

  await answer('projects.renameElement', { ok: true, refsUpdated: 1 })
  await openMenu('Car')
  await choose('Rename Element…')
  await page.keyboard.type('Zebra\n')
  // The renamed element arrives only with this new state. The tree then has to select it by its
  // new name, at a different place from the old row.
  await change(
    projectsState(
      [...elements, projectElement('AxTable', 'Zebra', { folder: 'Data' })].filter(
        ({ name }) => name !== 'Car',
      ),
    ),
  )
  await expect.poll(() => texts('.projects-tree .selected')).toEqual(['Zebra table'])
  // Brings Car back for the menu checks that follow.
  await change(projectsState(elements))

  await answer('env.active', { kind: 'ude', name: 'cloud' } as UdeProfile)
  await openMenu('Car')
  // In this environment just these two commands are unavailable for an element that has a file.
  expect(await texts('.aot-context-item.disabled')).toEqual(['Rename Element…', 'Delete Element…'])

  // The environment answer above is still in force, and Gone has no file, so only commands that
  // leave the element's source alone remain enabled.
  await change(projectsState(elements, { publisher: 'Microsoft Corporation' }))
  await openMenu('Gone')
  expect(await texts('.aot-context-item:not(.disabled)')).toEqual([
    'Reveal in AOT Explorer',
    'Copy AOT Name',
    'Remove from Project (reference only)',
  ])
})

test('a project whose own copy of the model is not open names the open one', async () => {
  // The two paths differ only in their root. The note in the view and the path in the delete
  // question must both show the open copy.
  const otherModelCopy = { own: 'D:\\Other\\Fleet', open: 'C:\\Repo\\Fleet' }
  await change(projectsState(elements, { otherModelCopy }))
  expect(await texts('.projects-copy')).toEqual([expect.stringContaining(otherModelCopy.open)])
  await openMenu('Car')
  await choose('Delete Element…')
  // The path has to stand on a line of its own, followed by the statement about what will not be
  // changed.
  expect(await texts('.dialog-message')).toEqual([
    expect.stringMatching(/\nC:\\Repo\\Fleet\\AxTable\\Car\.xml\n.*will not be changed/),
  ])
})

test('Add Existing adds the form that shares its name with a table, also after the filter has changed', async () => {
  // The entries differ in nothing but their type, so a choice remembered by name alone would
  // confuse them.
  const indexed = (type: string) => ({ name: 'Car', type, model: 'Fleet', file_path: '' })
  await page.evaluate(
    (elements) => {
      Object.assign(answers, { 'aot.elements': { ready: true, elements } })
    },
    [indexed('AxTable'), indexed('AxForm')],
  )
  await openMenu('Data (')
  await choose('Add Existing Element…')
  await page.waitForSelector('.projects-add-existing-row')
  // Moves from the table to the form; the space then ticks the form.
  await page.keyboard.press('ArrowDown')
  await page.keyboard.type(' ')
  // The next filter text finds nothing, so the ticked form is no longer listed when Add is
  // pressed.
  await answer('aot.elements', { ready: true, elements: [] })
  await page.keyboard.type('x')
  await expect.poll(() => texts('.quick-open-message')).toEqual(['no elements'])
  // The choice survives a request that fails, for example because another environment has been selected.
  await click('#projects-add-existing button', 'Add')
  // No answer has been set for adding, so the fake host fails the call. The dialog must stay open
  // with its choice.
  expect(await toasts()).toEqual([expect.stringContaining('no answer')])
  await answer('projects.addElements', { ok: false, reason: 'the project file is read-only' })
  await click('#projects-add-existing button', 'Add')
  expect(await toasts()).toEqual([expect.stringContaining('read-only')])
  await answer('projects.addElements', { ok: true, added: 1, already: 0, failed: [] })
  await click('#projects-add-existing button', 'Add')
  const request = [{ relPath: PROJECT, elements: [{ name: 'Car', axType: 'AxForm', folder: 'Data' }] }]
  // Three equal requests: neither the failed call nor the refusal has lost the choice, its type or
  // the folder Data whose menu opened the dialog.
  expect(await called('projects.addElements')).toEqual([request, request, request])
  expect(await toasts()).toEqual(['1 added'])
})

test("artifacts and Publish use the project's own folder", async () => {
  await click('.projects-artifact', 'a.md')
  // The host lists the artifact as "ai/a.md", relative to the project. The project file lies in
  // Rent, so the path within the workspace is "Rent/ai/a.md".
  expect(await page.evaluate(() => openedPaths)).toEqual(['Rent/ai/a.md'])
  const state = { ...emptyState('C:/ws'), isRepo: true }
  const failure = { ok: false, op: 'publish', kind: 'no-remote', code: null, stdout: '', state } as const
  await answer('gitRemote.publish', { ...failure, stderr: 'no remotes configured — add one first' })
  await click('.projects-tool-btn', 'Publish…')
  // The root is the project's folder rather than the workspace "C:\ws", written with backslashes
  // as in the workspace root.
  expect(await called('gitRemote.publish')).toEqual([[{ root: 'C:\\ws\\Rent' }]])
  expect(await toasts()).toEqual(['publish failed: no remotes configured — add one first'])
})

test('a repository that cannot be read shows why', async () => {
  const lists = { files: [], staged: [], unstaged: [], conflicts: [] }
  const error = 'the repository belongs to another user account'
  // The error comes with a repository that has no branch and no changes; the line must show the
  // error instead of that state.
  await answer('git.status', { isRepo: true, merging: false, root: '', branch: null, ...lists, error })
  await change(projectsState(elements))
  await expect.poll(() => page.$eval('.projects-git-line', (line) => line.textContent)).toBe(error)
})

test('an artifact that another window deletes disappears', async () => {
  await answer('projects.listArtifacts', { ok: true, artifacts: [] })
  // Names the folder relative to the workspace and the removed entry. The list is requested again,
  // and the answer for it is already empty.
  await push('fsops.onChanged', { parent: 'Rent/ai', removed: 'a.md' })
  await expect.poll(() => texts('.projects-ai-summary')).toEqual(['AI (0)'])
})

test('while another environment is being opened, a row of the former project opens no namesake', async () => {
  await page.evaluate(() => {
    // A copy is equal in content but a different object, which is enough for the view to see that
    // its rows belong to another context.
    const newContext = { ...window.tarnForge }
    Object.assign(window.tarnForge, { currentContext: () => newContext })
  })
  await click('.projects-element', 'Setup')
  expect(await page.evaluate(() => openedPaths)).toEqual([])
  // Reading the state again ties the rows to the new context, so the same click now opens its
  // file.
  await change(projectsState(elements))
  await click('.projects-element', 'Setup')
  expect(await page.evaluate(() => openedPaths)).toHaveLength(1)
})

test('a double click on Build starts one build', async () => {
  await answer('projects.build', { ok: false, reason: 'a build is already running' })
  const [build] = await page.$$('.projects-tool-btn ::-p-text(Build)')
  // Sends two clicks through the browser's own mouse input, 50 ms being the time the button is
  // held down.
  await build!.click({ count: 2, delay: 50 })
  await expect.poll(toasts).toEqual(['a build is already running'])
  // Polling for the toast first makes sure that the build call has been answered before the calls
  // are counted.
  expect(await called('projects.build')).toHaveLength(1)
})

test('a declined delete shows nothing, and a missing project leaves only its message', async () => {
  // A cancelled request is no error, so its reason must not appear as a toast.
  await answer('projects.remove', { ok: false, reason: 'canceled', canceled: true })
  await click('.projects-tool-btn', 'Delete')
  expect(await toasts()).toEqual([])
  // There is no active project, but the host names the one it expected to find.
  await change({ ...projectsState([]), active: null, activeMissing: PROJECT })
  expect(await texts('.projects-statusline')).toEqual([
    `the active project "${PROJECT}" is not in this workspace`,
  ])
  // These commands need a project. The sections below are checked as not visible, whether they are
  // hidden or absent.
  expect(await texts('.projects-tool-btn:disabled')).toEqual(['Close', 'Delete', 'Build'])
  expect(
    await texts('.projects-ai, .projects-git, .projects-props, .projects-grouping, .projects-element'),
  ).toEqual([])
})

test('the New Project dialog proposes the first own model and stays open after a refusal', async () => {
  await answer('projects.listModels', { ok: true, models: ['Application', 'Fleet'], source: 'disk' })
  await answer('activeModel.get', { activeModel: null, source: null })
  await page.evaluate(() => {
    // Application is offered by the project service but missing here, so Fleet is the only
    // candidate although it is second in the list.
    const models = [{ name: 'Fleet', microsoft: false }]
    Object.assign(answers, { 'models.list': { ok: true, models } })
  })
  await answer('projects.proposeLocation', 'C:\\ws')
  await answer('projects.createAt', { ok: false, reason: 'name taken' })
  await page.evaluate(() => openNewProjectDialog())
  // Enter would be refused while the models are still loading, because the placeholder entry has
  // the value "".
  await page.waitForFunction(
    () => document.querySelector<HTMLSelectElement>('#project-wizard-model')!.value === 'Fleet',
  )
  // The name field has the focus at opening. The spaces are trimmed, as the request below shows,
  // and Enter submits.
  await page.keyboard.type(' Rent \n')
  expect(await called('projects.createAt')).toEqual([
    [{ name: 'Rent', model: 'Fleet', location: 'C:\\ws', seedAi: true }],
  ])
  expect(await texts('#project-wizard-status')).toEqual(['name taken'])
})

test('without a model of the developer, the New Project dialog proposes none', async () => {
  await answer('projects.listModels', { ok: true, models: ['Application', 'Vendor'], source: 'disk' })
  await answer('activeModel.get', { activeModel: null, source: null })
  await page.evaluate(() => {
    // Not a Microsoft model, but prebuilt, so it is not proposed either.
    const models = [{ name: 'Vendor', microsoft: false, isPrebuilt: true }]
    Object.assign(answers, { 'models.list': { ok: true, models } })
  })
  await answer('projects.proposeLocation', 'C:\\ws')
  await page.evaluate(() => openNewProjectDialog())
  // Three options are the request to choose plus the two models. While loading there is one, so
  // this also waits for the answer.
  await page.waitForFunction(
    () => document.querySelector<HTMLSelectElement>('#project-wizard-model')!.length === 3,
  )
  await page.keyboard.type('Rent\n')
  // The dialog itself stops the request, as the entry to choose a model is still selected.
  expect(await called('projects.createAt')).toEqual([])
  expect(await texts('#project-wizard-status')).toEqual([
    'choose a model, or create one (Model > Create Model…)',
  ])
})
