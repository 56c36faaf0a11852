/*
 * Drives the wizards in a real page against a fake host, and compares the requests they send and
 * the issues they show with what is expected. One page serves all tests, so `beforeEach` closes
 * the dialog that a test left open and resets the host's answers and recorded calls. Most tests go
 * through `open`, which launches a wizard by its page event, and `perform`, which plays a short
 * script of keys, clicks and entries. The generated requests are also given to the actual
 * builders, so that the form and the generator can't drift apart unnoticed.
 */
import { WIZARDS, type WizardId } from '@tarn-forge/common/wizards'
import type { ResolvedTypes } from '@tarn-forge/scaffolding/builders/builder'
import { BUILDERS } from '@tarn-forge/scaffolding/builders/registry'
import { beforeAll, beforeEach, expect, test } from 'vitest'
import type { ModelRecord } from '../../host/models/channels'
import type { WizardBasics } from '../../host/wizard/channels'
import { fakeHost } from '../testing/fake-host'
import { openPageWith } from '../testing/open-page-with'
import { pause } from '../testing/pause'
import type * as start from './start'

/**
 * Declares only a type: the function exists in the page, so it can be called only inside callbacks
 * that run there.
 */
declare const { installWizardLauncher }: typeof start

const page = await openPageWith('wizard/start')
const { answer, called } = fakeHost(page)
const DESTINATION = { model: 'Fleet', module: 'Fleet' }
const FILE = {
  relPath: 'Fleet/Fleet/AxEnum/New.xml',
  fileName: 'New.xml',
  axFolder: 'AxEnum',
  xml: '<AxEnum />',
}

/**
 * Every lookup finds nothing, so a builder has to manage with the parameters of the request alone.
 */
const NO_TYPES: ResolvedTypes = {
  edt: () => undefined,
  field: () => undefined,
  dataSourceFields: () => undefined,
  reportDesign: () => undefined,
}

const texts = (selector: string) => page.$$eval(selector, (all) => all.map(({ textContent }) => textContent))
/**
 * Leaves out the line with the counts, which has a class of its own.
 */
const issues = () => texts('.wizard-step-aggregate-item')

/**
 * The default prefill completes the first step, so a script can begin with ">" and needs no
 * entries for folders and name.
 */
async function open(wizardId: string, prefill: object = { ...DESTINATION, targetName: 'New1' }) {
  const previous = await page.$('#wizard-overlay')
  await page.evaluate((detail) => dispatchEvent(new CustomEvent('xpp:new-object', { detail })), {
    kind: 'wizard',
    wizardId,
    prefill,
  })
  // Waiting for the selector alone would be satisfied at once by an earlier dialog that the new
  // one is about to replace.
  await page.waitForFunction((old) => document.querySelector('#wizard-overlay') !== old, {}, previous)
}

/** Runs actions: ">" is Enter, "<" is Back, "+" adds a row to the last list, "id=value" fills in a field. */
async function perform(...actions: string[]) {
  // The one-character actions are tested first; anything else is split at "=". An entry may be
  // empty, as in "module=", but can't contain a second "=", since `fillIn` uses only the first two
  // parts.
  for (const action of actions) {
    await pause(page)
    // Enter goes to whatever has the focus, so this also tests that each step leaves the focus
    // where Enter moves on.
    if (action === '>') await page.keyboard.press('Enter')
    else if (action === '<') await page.click('.wizard-back')
    else if (action === '+')
      await page.$$eval('.wizard-table-add', (all) => (all.at(-1) as HTMLElement).click())
    else if (action === '-') await page.click('.wizard-table-remove')
    else await page.evaluate(fillIn, ...(action.split('=') as [string, string]))
  }
}

/**
 * Runs in the page, where it is sent as text, so it can't use variables of this module.
 */
function fillIn(fieldId: string, value: string) {
  const control = document.getElementById(`wizard-f-${fieldId}`) as HTMLInputElement
  // Taking the focus makes the previous field lose it, which is what lets the dialog report that
  // field's issues.
  control.focus()
  // For a checkbox the value is ignored and the state is toggled: "useEnumValue=" given twice
  // restores the original state.
  if (control.type === 'checkbox') return control.click()
  control.value = value
  // The events must bubble, because the dialog listens on the container of its fields.
  for (const type of ['input', 'change']) control.dispatchEvent(new Event(type, { bubbles: true }))
}

// Done once for the whole page: installing the launcher for each test would add listeners, and one
// event would then open several dialogs.
beforeAll(() => page.evaluate(() => installWizardLauncher(() => {})))

beforeEach(async () => {
  // Cancel closes an untouched dialog at once, but a changed one first asks whether to discard it.
  // The next line confirms that question; both do nothing if their button is absent.
  await page.evaluate(() => document.querySelector<HTMLElement>('.wizard-cancel')?.click())
  await page.evaluate(() => document.querySelector<HTMLElement>('#wizard-discard-overlay .primary')?.click())
  // By default there is no active model, no index and no list of models, so that folders and names
  // come only from the test. A test that needs more overrides these answers before it opens a
  // wizard.
  await answer('activeModel.get', { activeModel: null, source: null })
  await answer('aot.elements', { ready: false, elements: [] })
  await answer('models.list', { ok: true, models: [] })
  await answer('wizard.lookUp', [])
  await answer('wizard.checkBasics', {})
  await answer('aot.suggestNames', [])
  // The calls are cleared after the old dialog has been closed, so that those it made earlier
  // don't count. The array is emptied in place, since the page goes on recording in it.
  await page.evaluate((file) => {
    calls.length = 0
    Object.assign(answers, { 'wizard.preview': { ok: true, files: [file], existing: [] } })
  }, FILE)
})

/**
 * Each case has the wizard, its script and the expected parameters without the name. In the enum
 * case, ">" leaves the first step, "useEnumValue=" ticks the box, which also makes the enum
 * non-extensible, and ">" goes to the elements. There the first row, whose default name is None,
 * gets the value 5, "+" adds a second row named Open, and the last ">" reaches the Summary. Other
 * cases cover discarded input: "A,,B" gives two fields, and the relation name of a join without
 * related fields is left out.
 */
const REQUESTS: [wizardId: WizardId, actions: string, params: object][] = [
  [
    'enum',
    '> useEnumValue= > elements.0.value=5 + elements.1.name=Open >',
    {
      isExtensible: false,
      useEnumValue: true,
      elements: [{ name: 'None', value: '5' }, { name: 'Open' }],
    },
  ],
  ['edt', '> > < baseType=int > > >', { baseType: 'int' }],
  [
    'edt',
    '> baseType=enum > enumType=Color > >',
    { baseType: 'enum', extraProperties: { EnumType: 'Color' } },
  ],
  [
    'table',
    '> > fields.0.name=A fields.0.source=new fields.0.edtName=AId > autoReport= < fields.0.name=B > > >',
    {
      tableGroup: 'Transaction',
      cacheLookup: 'None',
      saveDataPerCompany: true,
      fields: [{ name: 'B', type: 'string', newEdt: { name: 'AId', baseType: 'string', stringSize: '10' } }],
      fieldGroups: { autoReport: [], autoLookup: ['B'] },
      primaryIndex: { name: 'New1Idx', fields: ['B'], unique: true },
    },
  ],
  [
    'menu',
    'object=Old kind=output object=New1 > > > placementMode=new >',
    {
      kind: 'output',
      object: 'New1',
      objectType: 'SSRSReport',
      placement: { mode: 'new', menuName: 'New1Menu' },
    },
  ],
  [
    'query',
    '> rootTable=Cust > + joins.0.table=Trans joins.0.relationName=Unused > fields=A,,B >',
    { rootTable: 'Cust', fields: ['A', 'B'], ranges: [], dataSources: [{ table: 'Trans' }] },
  ],
  ['view', `> query=${'Q'.repeat(41)} >`, { query: 'Q'.repeat(41) }],
  [
    'security',
    '> entryPoints.0.objectName=Item > dutyEnabled= >',
    { entryPoints: [{ objectName: 'Item' }], duty: { name: 'New1Duty' } },
  ],
  [
    'report',
    '> fields.0.name=A fields.0.edt=Qty + dataSets.0.name=Lines dataSets.0.fields=A:B:C,Qty > menuItem= >',
    {
      table: 'New1Tmp',
      tableType: 'InMemory',
      fields: [{ name: 'A', edt: 'Qty', type: 'string' }],
      dataSets: [{ name: 'Lines', fields: [{ name: 'A', edt: 'B' }, { name: 'Qty' }] }],
      menuItem: false,
    },
  ],
  [
    'dialog',
    '> flavor=simple > + fields.0.name=A fields.0.edt=Qty > menuItem= > >',
    {
      pattern: 'dialog',
      dataSources: [],
      options: { buttonSet: 'okCancel' },
      fields: [{ name: 'A', edt: 'Qty' }],
    },
  ],
  [
    'listPage',
    '> table=Cust > gridFields=A,,B, > actionEdit= > >',
    {
      pattern: 'listPage',
      dataSources: [{ name: 'Cust', table: 'Cust' }],
      options: { grid: true, quickFilter: true },
      menuItem: { name: 'New1' },
      gridFields: ['A', 'B'],
      actionPane: { new: true, delete: true, edit: false },
    },
  ],
  [
    'details',
    '> masterTable=Cust > sections.0.name=A sections.0.table=cust + sections.1.name=B + sections.2.name=C sections.2.table=Line > gridFields=Id,Date > menuItem= >',
    {
      pattern: 'detailsMaster',
      dataSources: [
        { name: 'Cust', table: 'Cust' },
        { name: 'Line', table: 'Line' },
      ],
      options: { grid: true, detailsTabName: 'Details' },
      gridFields: ['Id', 'Date'],
      detailSections: [{ name: 'A', table: 'cust' }, { name: 'B' }, { name: 'C', table: 'Line' }],
    },
  ],
  ['class', '> flavor=final > >', { flavor: 'final', methods: [] }],
  [
    'form',
    '> > + dataSources.0.table=Cust > > >',
    {
      pattern: 'dialog',
      caption: 'Cust',
      dataSources: [{ name: 'Cust', table: 'Cust' }],
      options: { grid: false, buttonSet: 'okCancel' },
    },
  ],
]

// A wizard added to `WIZARDS` without a case fails here. Sets are compared because a wizard may
// have several cases, as edt does.
test('every wizard has a case', () => {
  expect(new Set(REQUESTS.map(([wizardId]) => wizardId))).toEqual(new Set(Object.keys(WIZARDS)))
})

test.each(REQUESTS)(
  'the %s wizard builds a request that its builder accepts',
  async (wizardId, actions, params) => {
    await open(wizardId)
    await perform(...actions.split(' '))
    const request = { wizardId, ...DESTINATION, params: { name: 'New1', ...params } }
    // The outer list holds the calls and the inner one the arguments, so this also demands that
    // the preview was requested exactly once.
    expect(await called('wizard.preview')).toEqual([[request]])

    // The builder gets the expected parameters, which the line above has shown to equal those
    // sent. It fails the test by throwing if it rejects them.
    const files = BUILDERS[wizardId](request.params, NO_TYPES)
    // The last check counts, because earlier ones may have been sent before a choice changed the
    // type of the element.
    const [basics] = (await called('wizard.checkBasics')).at(-1) as [WizardBasics]
    // Takes the first tag that starts with Ax in each file, so '<AxEnum />' gives 'AxEnum'. A
    // builder may return several files, of which one must have the type that the name was checked
    // for.
    expect(files.map(({ xml }) => /<(Ax\w+)/.exec(xml)?.[1])).toContain(basics.type)
  },
)

// The first case goes back twice from the index step to the fields, adds C and renames B to B2,
// then goes back to the first step and renames the table. The groups and the index follow the new
// name and keep their order, so "B,A" becomes B2, A; C does not join them. The index, which was
// never named by hand, becomes CustIdx. In the second case, field A is deleted and added again,
// and still has its place in the group.
test.each([
  [
    'table',
    '> > fields.0.name=A fields.0.edtName=E + fields.1.name=B fields.1.edtName=E > autoReport=B,A > indexFields=B,A indexUnique= < < + fields.2.name=C fields.2.edtName=E fields.1.name=B2 < < name=Cust > > > > >',
    {
      fieldGroups: { autoReport: ['B2', 'A'], autoLookup: ['A', 'B2'] },
      primaryIndex: { name: 'CustIdx', fields: ['B2', 'A'], unique: false },
    },
  ],
  [
    'table',
    '> > fields.0.name=A fields.0.edtName=E + fields.1.name=B fields.1.edtName=E > autoReport=A,B > < < - + fields.1.name=A fields.1.edtName=E > > >',
    { fieldGroups: { autoReport: ['A', 'B'] } },
  ],
  [
    'report',
    '> fields.0.name=A fields.0.edt=Qty > < < name=Cust > > >',
    { table: 'CustTmp', menuItem: { name: 'Cust' } },
  ],
  [
    'report',
    '> table=Own fields.0.name=A fields.0.edt=Qty > menuItemName= < < name=Cust > > >',
    { table: 'Own', menuItem: { name: 'Cust' } },
  ],
  [
    'security',
    '> entryPoints.0.objectName=I > dutyEnabled= < < name=Cust > > >',
    { duty: { name: 'CustDuty' } },
  ],
  [
    'menu',
    'object=F > > > placementMode=new < < < object=Cust > > > >',
    { name: 'Cust', placement: { menuName: 'CustMenu' } },
  ],
  [
    'form',
    '> > + dataSources.0.table=T > > menuItem= < < dataSources.0.table=Cust < < name=Cust > > > > >',
    { caption: 'Cust', dataSources: [{ name: 'Cust', table: 'Cust' }], menuItem: { name: 'Cust' } },
  ],
  ['dialog', '> > < flavor=simple > > > >', { pattern: 'dialog' }],
  ['enum', '> useEnumValue= useEnumValue= > >', { isExtensible: true, useEnumValue: false }],
])(
  'going back in the %s wizard keeps what was changed, and updates defaults: %s',
  async (wizardId, actions, params) => {
    await open(wizardId)
    await perform(...actions.split(' '))
    // Compares only the listed parameters, but the number of calls must still be one.
    expect(await called('wizard.preview')).toMatchObject([[{ params }]])
  },
)

// The limits are tested just beyond the edge: 82 characters where 81 are allowed. Names are
// compared without regard to case, so "RUN" repeats "run" even behind an attribute, and "itemid"
// repeats "ItemId". Numbers in messages start at 1, so `methods.2` is reported as method #3. The
// empty part in "ItemId,,Qty" is dropped, whereas the one in the path "A//B" is an error.
test.each([
  ['class', 'name=ttsBegin', ['Class name is an X++ reserved word.']],
  ['class', `name=${'A'.repeat(82)}`, ['Class name must be 81 characters or fewer.']],
  ['class', '> attribute=MyAttr', ['Attribute must look like AttributeName(arguments).']],
  [
    'class',
    '> > + methods.0.source=run() + methods.1.source=[A(1)]RUN() + methods.2.source=x',
    ['Duplicate method name "RUN".', 'Method #3 has no recognizable signature (name(args)).'],
  ],
  ['edt', '> > stringSize=0', ['String size must be a positive integer.']],
  [
    'table',
    '> > fields.0.name=A fields.0.edtName=E > autoLookup=a',
    ['AutoLookup references unknown field "a".'],
  ],
  [
    'menu',
    'object=F > > > menu=M submenuPath=A//B',
    [
      'Submenu path segments must be non-empty (e.g. Common/WorkItems).',
      'Index unavailable — the menu was not checked.',
    ],
  ],
  [
    'query',
    '> rootTable=T > + joins.0.table=A + joins.1.table=A + joins.2.table=B joins.2.name=a joins.2.relationField=F',
    ['Duplicate joined data source "a".', 'Joined source "a" relation needs both field and related field.'],
  ],
  [
    'dialog',
    '> > fields.0.name=A fields.0.edt=Qty > > controllerName=new1',
    ['Controller class name must differ from the dialog form name.'],
  ],
  ['listPage', '> table=T > gridFields=ItemId,,Qty,itemid', ['Duplicate grid field "itemid".']],
])('the %s wizard stops at "%s"', async (wizardId, actions, expected) => {
  await open(wizardId)
  await perform(...actions.split(' '))
  // Called on the element itself, the click doesn't move the focus to Next, and does nothing if
  // Next is already disabled.
  await page.$eval('.wizard-next', (next) => (next as HTMLElement).click())
  // Tab runs a waiting validation at once and leaves the field, so that its issues are reported
  // even if Next was disabled.
  await page.keyboard.press('Tab')
  await expect.poll(issues).toEqual(expected)
  expect(await page.$('[aria-invalid="true"]')).not.toBeNull()
})

test('Enter on Back goes back until the first step', async () => {
  await open('table')
  await perform('>', '>')
  // After two steps forward, the first Enter must leave the focus on Back so that the second can
  // work. On the first step Back is disabled, so the focus stays in the name field, which is
  // expected because the folders are filled in.
  await page.focus('.wizard-back')
  await pause(page)
  for (let press = 0; press < 2; press++) await page.keyboard.press('Enter')
  expect(await page.$eval(':focus', ({ id }) => id)).toBe('wizard-f-name')
})

test('the type box follows the EDT, and names that the index lacks give a warning', async () => {
  await page.evaluate(() => {
    // Returns one result for each reference, in the same order, with null for a name that the
    // index lacks.
    answers['wizard.lookUp'] = (references: { name: string }[]) =>
      references.map(({ name }) => (name === 'Qty' ? { fieldType: 'real' } : null))
  })
  await open('table')
  await perform('>', '>', 'fields.0.name=A', 'fields.0.edtName=Qty')
  // The field ids contain dots, which a CSS selector would read as classes unless they are
  // escaped.
  await page.waitForSelector('#wizard-f-fields\\.0\\.type:disabled')
  expect(await page.$eval('#wizard-f-fields\\.0\\.type', (box) => (box as HTMLSelectElement).value)).toBe(
    'real',
  )
  await perform('fields.0.edtName=Nope')
  await page.keyboard.press('Tab')
  await page.waitForSelector('#wizard-f-fields\\.0\\.type:enabled')
  await expect.poll(issues).toEqual([expect.stringContaining('"Nope" was not found in the index')])
  // A name that isn't found is only a warning, so Next must stay usable.
  await page.waitForSelector('.wizard-next:enabled')

  // A new EDT has no type to look up, so the type can be chosen again; an enum type then needs the
  // name of its enum, and ">" is refused until it is given.
  await perform('fields.0.source=new', 'fields.0.type=enum', 'fields.0.edtName=AId', '>')
  await expect.poll(issues).toEqual(['Field "A" enum is required.'])
  await perform('fields.0.enumName=Color', '>', '>', '>')
  const fields = [{ name: 'A', type: 'enum', enumType: 'Color', newEdt: { name: 'AId', baseType: 'enum' } }]
  expect(await called('wizard.preview')).toMatchObject([[{ params: { fields } }]])
})

test('arrows choose a form pattern, and names and caption follow the table until they are edited', async () => {
  const longTable = 'T'.repeat(41)
  await open('form')
  await perform('>')
  // The arrow key changes the chosen card without a click, and ">" then moves on from it.
  await page.keyboard.press('ArrowRight')
  expect(await texts('[aria-pressed="true"] .wizard-pattern-title')).toEqual(['List Page UX7 1.0'])
  // The table is entered twice: the name of the data source and the caption must follow from "T"
  // to the long name, not stop at the first default.
  await perform('>', '+', 'dataSources.0.table=T', `dataSources.0.table=${longTable}`)
  // Here the name is typed before the table and happens to equal the first table. It still counts
  // as edited, so it stays Sales when the table becomes SalesLine.
  await perform('+', 'dataSources.1.name=Sales', 'dataSources.1.table=Sales', 'dataSources.1.table=SalesLine')
  await perform('>', '>', '>')
  const params = {
    name: 'New1',
    pattern: 'listPage',
    caption: longTable,
    dataSources: [
      { name: longTable, table: longTable },
      { name: 'Sales', table: 'SalesLine' },
    ],
    options: { quickFilter: true },
  }
  expect(await called('wizard.preview')).toEqual([[{ wizardId: 'form', ...DESTINATION, params }]])
})

test('a name that another variant has is reported, and does not stop the wizard', async () => {
  await answer('wizard.checkBasics', { nameWarning: 'Color exists in Rival' })
  await open('enum', { model: 'Fleet', module: 'Fleet' })
  await perform('name=Color')
  await page.keyboard.press('Tab')
  await expect.poll(issues).toEqual(['Color exists in Rival'])
  await perform('>')
  // The name field is on the first step only, so its absence shows that the wizard has moved on.
  await expect.poll(() => page.$('#wizard-f-name')).toBeNull()
})

test('a field complains after it was left, and a step after Next', async () => {
  await answer('wizard.checkBasics', { name: 'New1 is taken' })
  await open('enum', {})
  // Without waiting for the check, an empty list of issues could just mean that the answer had not
  // arrived yet.
  await expect.poll(() => called('wizard.checkBasics')).toHaveLength(1)
  expect(await issues()).toEqual([])
  // Leaves only the first field, so neither the missing name nor the host's complaint about it may
  // appear yet.
  await page.keyboard.press('Tab')
  await expect.poll(issues).toEqual(['Destination model is required.'])

  // With one folder given, Enter is refused and reports the whole step at once. The focus goes to
  // the first invalid field, which is the module, not the name.
  await open('enum', { model: 'Fleet' })
  await perform('>')
  expect(await issues()).toEqual([
    'Destination module is required.',
    'Enum name is required.',
    'New1 is taken',
  ])
  expect(await page.$eval(':focus', ({ id }) => id)).toBe('wizard-f-module')
})

test('choosing a package fills in its only model', async () => {
  const model = { name: 'Rentals', module: 'Fleet', packageFolder: 'Fleet' } as ModelRecord
  await answer('models.list', { ok: true, models: [model] })
  await open('enum', {})
  // The field `model` takes the package folder and `module` the name of the model. So "fleet"
  // matches the folder Fleet whatever its case, and its only model, Rentals, goes into `module`.
  await perform('model=fleet', 'name=Color')
  const module = () => page.$eval('#wizard-f-module', (input) => (input as HTMLInputElement).value)
  await expect.poll(module).toBe('Rentals')
})

test('typing a package fills in its only model, so that Next can be clicked', async () => {
  const models = ['Zoo/Zoo', 'ZooTests/Apes', 'ZooTests/Bears'].map((path) => {
    const [packageFolder, name] = path.split('/')
    return { name, packageFolder } as ModelRecord
  })
  await answer('models.list', { ok: true, models })
  await open('enum', {})
  // Visiting the module and leaving it empty gets it reported, which is why Next is disabled until
  // a model has been filled in.
  await perform('module=', 'name=Color')
  await page.focus('#wizard-f-model')
  await page.waitForSelector('.wizard-next:disabled')
  await page.keyboard.type('Zoo')
  await page.waitForSelector('.wizard-next:enabled')
  // The model of a package whose name is only the start of the typed one doesn't stay.
  await page.keyboard.type('Tests')
  await page.waitForSelector('.wizard-next:disabled')
  // Runs five times, once for each letter of "Tests", which leaves "Zoo" in the field. That
  // package has one model, whereas ZooTests has two, so only "Zoo" can be completed.
  for (const _ of 'Tests') await page.keyboard.press('Backspace')
  await page.waitForSelector('.wizard-next:enabled')
  await page.click('.wizard-next')
  await page.waitForSelector('#wizard-f-useEnumValue')
})

test('a model in another package is replaced by its folders, and an untouched wizard closes at once', async () => {
  const model = { name: 'ZooTests', module: 'Zoo', packageFolder: 'Zoo' } as ModelRecord
  await answer('models.list', { ok: true, models: [model] })
  // The prefill has the model's name where the package folder belongs; the list of models supplies
  // the right pair, Zoo and ZooTests.
  await open('enum', { model: 'ZooTests', module: '' })
  const values = () => page.$$eval('.wizard-page input', (all) => all.map(({ value }) => value))
  await expect.poll(values).toEqual(['Zoo', 'ZooTests', ''])
  await page.keyboard.press('Escape')
  // Values that the wizard filled in by itself are no change by the user, so Escape must close it
  // without the question.
  expect(await page.$('#wizard-overlay, #wizard-discard-overlay')).toBeNull()
})

test('typing replaces the default text of the first field', async () => {
  await open('enum')
  await perform('>', '>')
  // The first element starts with the default name None. As its text is selected, typing replaces
  // it; otherwise the two would be joined.
  await page.keyboard.type('Open')
  await perform('>')
  expect(await called('wizard.preview')).toMatchObject([[{ params: { elements: [{ name: 'Open' }] } }]])
})

test('removing the faulty row enables Next again', async () => {
  await open('enum')
  await perform('>', '>', '+', '>')
  expect(await issues()).toEqual(['Element #2 name is required.'])
  // The issue must go with its row: a report kept for the deleted field would leave Next disabled.
  await page.click('.wizard-table-row:last-child .wizard-table-remove')
  await page.waitForSelector('.wizard-next:enabled')
})

test('the active model fills in empty folders, and its note shows only while they name it', async () => {
  await answer('activeModel.get', { activeModel: 'Fleet', source: 'setting' })
  await open('enum', {})
  await page.waitForSelector('.wizard-active-model-note', { visible: true })
  // The folders are filled in without typing, so the user can start with the name, and none of the
  // fields passed over may be reported as left.
  expect(await page.$eval(':focus', ({ id }) => id)).toBe('wizard-f-name')
  expect(await issues()).toEqual([])
  await perform('module=Other')
  // The note stays in the document and is only made invisible, which `hidden` accepts as well.
  await page.waitForSelector('.wizard-active-model-note', { hidden: true })
})

test('without an active model, the only own one fills in the folders', async () => {
  const own = { name: 'Rentals', packageFolder: 'Fleet' } as ModelRecord
  const platform = { name: 'Foundation', packageFolder: 'Suite', microsoft: true } as ModelRecord
  // The platform's model comes first in the list, so simply taking the first entry would fail the
  // test.
  await answer('models.list', { ok: true, models: [platform, own] })
  await open('enum', {})
  const values = () => page.$$eval('.wizard-page input', (all) => all.map(({ value }) => value))
  await expect.poll(values).toEqual(['Fleet', 'Rentals', ''])
})

test('a name typed before the active model is known is the name of the element', async () => {
  await page.evaluate(() => {
    // The 300 ms exceed the 150 ms that the dialog waits for the active model, so it opens with
    // empty folders. The text must already go to the name, and must survive when the folders are
    // filled in.
    answers['activeModel.get'] = () =>
      new Promise((resolve) => setTimeout(resolve, 300, { activeModel: 'Fleet', source: 'setting' }))
  })
  await open('enum', {})
  await page.keyboard.type('Color')
  await page.waitForSelector('.wizard-active-model-note', { visible: true })
  expect(await page.$$eval('.wizard-page input', (all) => all.map(({ value }) => value))).toEqual([
    'Fleet',
    'Fleet',
    'Color',
  ])
})

test('a missing reference is offered before the summary, which then appears', async () => {
  await answer('models.addReference', { ok: true, descriptorPath: '', moduleReferences: [] })
  await page.evaluate((file) => {
    const missingReference = { model: 'Fleet', elementModel: 'Suite', elementName: 'Q' }
    // Fails until the reference has been added and succeeds from then on, so the Summary can
    // appear only if the preview is requested again after the offer is accepted.
    const preview = () =>
      calls.some(([name]) => name === 'models.addReference')
        ? { ok: true, files: [file], existing: [] }
        : { ok: false, reason: 'Q is missing', missingReference }
    Object.assign(answers, { 'wizard.preview': preview })
  }, FILE)
  await open('view')
  await perform('>', 'query=Q', '>')
  await page.waitForSelector('#modelref-card-accept')
  await page.click('#modelref-card-accept')
  await page.waitForSelector('.wizard-finish:enabled')
  expect(await called('models.addReference')).toEqual([['Fleet', 'Suite']])
})

test('a double click commits once, and a refusal keeps the dialog and its entries', async () => {
  await answer('wizard.commit', { ok: false, reason: 'the disk is full' })
  await open('view')
  await perform('>', 'query=Q', '>')
  await page.waitForSelector('.wizard-finish:enabled')
  // The first click disables Finish before the host is asked, so the second finds nothing to
  // press.
  await page.click('.wizard-finish', { count: 2 })
  await expect.poll(() => texts('.wizard-summary-error')).toEqual(['the disk is full'])
  expect(await called('wizard.commit')).toHaveLength(1)

  // The first Escape asks whether to discard the entries and the second dismisses that question.
  // The commit that follows succeeds without any new input, which shows that the refusal and the
  // question left the entries intact.
  await page.keyboard.press('Escape')
  await page.waitForSelector('#wizard-discard-overlay')
  await page.keyboard.press('Escape')
  await answer('wizard.commit', { ok: true, files: [{ relPath: FILE.relPath, fullPath: '' }] })
  await page.click('.wizard-finish')
  await page.waitForSelector('#wizard-overlay', { hidden: true })
})
