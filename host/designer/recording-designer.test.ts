/*
 * Checks that edits recorded in one designer can be carried to another designer, opened on text
 * that others have changed. Both tests edit and save in a former designer, change the saved text
 * by a plain string replacement, and hand the former's history to a later designer. The first test
 * drives random edits and compares the two texts through every undo and redo that the later one
 * allows. The second checks whether one saved edit can still be undone once the change may depend
 * on it.
 */
import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import type { ElementDesigner, ElementLookups } from './element-designer'
import type { UncheckedIntent } from './intent-fields'
import { openDesigner } from './open-designer'

/**
 * Nothing is found and no element uses anything. `partial: false` presents that as a complete
 * answer, not as an index still being built.
 */
const lookups: ElementLookups = {
  findEdt: async () => undefined,
  findMenuItemTypes: async () => [],
  findDataSourceFields: async () => undefined,
  findDataSourceElement: async () => null,
  findMemberUses: async () => ({ uses: [], partial: false }),
}

function open(relPath: string, text: string): ElementDesigner {
  // An empty list still selects the form engine, because `openInEngine` tests only whether the
  // field is there.
  const formExtensions = relPath.startsWith('AxForm') ? [] : undefined
  const opened = openDesigner(lookups, { relPath, text, formExtensions })
  if (!opened.ok) throw new Error(opened.reason)
  return opened.value
}

/** As for a designer in the worker, which gets the history as JSON. */
async function openLaterVersion(relPath: string, text: string, former: ElementDesigner) {
  const later = open(relPath, text)
  await later.repeatHistory(JSON.parse(JSON.stringify(former.recordedHistory())))
  return later
}

function stateOf(designer: ElementDesigner) {
  // The history values are fillers. The designer adds `unrepeated` itself, and only while edits
  // are waiting.
  const { state, formState } = designer.snapshot({
    canUndo: false,
    canRedo: false,
    dirty: false,
    revision: 0,
  })
  return formState ?? state
}

async function textOf(designer: ElementDesigner) {
  const saved = await designer.serialize()
  // A refusal becomes its reason, so a failed save shows up in the comparison of texts.
  return saved.ok ? saved.xml : saved.reason
}

const FIELD =
  '<AxTableField xmlns=""\n\t\t\ti:type="AxTableFieldInt">\n\t\t\t<Name>Theirs</Name>\n\t\t</AxTableField>'

// Each change touches a spot apart from the edits, so changing the file first and editing it
// afterwards must give the same text as the reverse order. Three files with five seeds make 15
// runs.
test.each(
  [
    ['AxTable/DemoRentalTable.xml', /\t<Fields>\n(?=\t\t<AxTableField )/, `$&\t\t${FIELD}\n`],
    ['AxEnum/DemoFuelType.xml', /<Name>DemoFuelType</, '<Name>Theirs<'],
    ['AxForm/DemoRentalTable.xml', /<Name>DemoRentalTable</, '<Name>Theirs<'],
  ].flatMap(([path, from, to]) => [1, 2, 3, 4, 5].map((seed) => [path, seed, from, to] as const)),
)('random edits of %s go on in its later version, seed %i', async (path, seed, from, to) => {
  const change = (text: string) => text.replace(from as RegExp, to as string)
  let fileText = readFileSync(new URL(`../../samples/DemoFleet/DemoFleet/${path}`, import.meta.url), 'utf8')
  let state = seed
  // A repeatable generator, so a failing seed can be run again. The product stays below 2^53 and
  // is therefore exact. Seed 1 first gives 48271, so `random(10)` returns 1 and the run starts
  // with a redo.
  const random = (below: number) => (state = (state * 48271) % 2147483647) % below
  const former = open(path as string, fileText)
  for (let step = 0; step < 30; step++) {
    // 0 undoes, 1 redoes, 2 saves and 3 to 9 edit. Refused steps are ignored, as an undo with
    // nothing to undo is part of the mix.
    const choice = random(10)
    if (choice === 0) former.undo()
    else if (choice === 1) former.redo()
    else if (choice > 2) await former.execute(randomIntent(stateOf(former).nodeIds, random))
    else {
      const saved = await former.serialize()
      if (!saved.ok) continue
      // The text and `markSaved` must change together: the history counts its saved edits as
      // contained in `fileText`.
      fileText = saved.xml
      former.markSaved()
    }
  }

  const later = await openLaterVersion(path as string, change(fileText), former)
  const expectSame = async () => expect(await textOf(later)).toBe(change(await textOf(former)))
  expect(stateOf(later).unrepeated).toBeUndefined()
  expect(later.isDirty()).toBe(former.isDirty())
  await expectSame()
  // The later designer leads, since it may have fewer edits to undo. The former follows in the
  // body, and the texts are compared after both have moved.
  for (; later.undo().ok; await expectSame()) former.undo()
  for (; later.redo().ok; await expectSame()) former.redo()
  // Both must run out of redos together, or the later one has lost an undone edit.
  expect(former.redo().ok).toBe(false)
})

function randomIntent(nodeIds: string[], random: (below: number) => number): UncheckedIntent {
  const nodeId = nodeIds[random(nodeIds.length)]!
  const value = `N${random(1000)}`
  // All seven intents are built before one is picked, so each call draws five numbers whatever the
  // choice. The `Label` intent without a value clears the property.
  const intents: UncheckedIntent[] = [
    ...['Label', 'HelpText', 'Name'].map((key) => ({ kind: 'set-property', nodeId, key, value })),
    { kind: 'set-property', nodeId, key: 'Label' },
    { kind: 'add-node', widgetType: ['String', 'Group', 'Grid'][random(3)], anchorNodeId: nodeId },
    { kind: 'reorder', nodeId, index: random(4) },
    { kind: 'remove-node', nodeId },
  ]
  return intents[random(intents.length)]!
}

const SMALL_TABLE = `<AxTable xmlns:i="http://www.w3.org/2001/XMLSchema-instance">
<Name>T</Name><Fields>
<AxTableField xmlns="" i:type="AxTableFieldInt"><Name>Count</Name></AxTableField>
<AxTableField xmlns="" i:type="AxTableFieldString"><Name>Text</Name></AxTableField>
</Fields></AxTable>`
const SMALL_FORM = `<AxForm xmlns:i="http://www.w3.org/2001/XMLSchema-instance">
<Name>F</Name><DataSources /><Design><Controls xmlns="">
<AxFormControl i:type="AxFormGroupControl"><Name>Main</Name><Controls /></AxFormControl>
</Controls></Design></AxForm>`
const ADD_FIELD = { kind: 'add-node' }
const ADD_GROUP = { kind: 'add-node', widgetType: 'Group', parentId: null }
const ADD_DATA_SOURCE = { kind: 'add-node', widgetType: 'Table' }
/**
 * `$&` puts the closing tag back after the insertion. With an empty `xml` the text stays as it is.
 */
const inTable = (xml: string) => (text: string) => text.replace('</AxTable>', `${xml}$&`)
const indexOn = (field: string) =>
  `<Indexes><AxTableIndex><Name>I</Name><Fields><AxTableIndexField><DataField>${field}</DataField></AxTableIndexField></Fields></AxTableIndex></Indexes>`
const setProperty = (nodeId: string, key: string, value: string) => ({
  kind: 'set-property',
  nodeId,
  key,
  value,
})

// The last column tells whether the undo must succeed. Additions are renamed to `Mine`, so a
// change that mentions `Mine` refers to the added node, while one on `Count` or `Other` leaves it
// free.
test.each<[string, string, UncheckedIntent, (text: string) => string, boolean]>([
  ['a field, beside an index on another', SMALL_TABLE, ADD_FIELD, inTable(indexOn('Count')), true],
  ['a field with an index', SMALL_TABLE, ADD_FIELD, inTable(indexOn('Mine')), false],
  [
    'a field that a state machine needs',
    SMALL_TABLE,
    ADD_FIELD,
    inTable('<StateMachines><AxStateMachine><DataField>Mine</DataField></AxStateMachine></StateMachines>'),
    false,
  ],
  ['a group', SMALL_FORM, ADD_GROUP, (text) => text.replace('>Main<', '>Other<'), true],
  [
    'a group with a control',
    SMALL_FORM,
    ADD_GROUP,
    (text) =>
      text.replace(
        /(<Name>Mine<.*?)<Controls \/>/s,
        '$1<Controls><AxFormControl i:type="AxFormStringControl"><Name>S</Name></AxFormControl></Controls>',
      ),
    false,
  ],
  ['a data source', SMALL_FORM, ADD_DATA_SOURCE, (text) => text.replace('>Main<', '>Other<'), true],
  [
    'a data source with a control',
    SMALL_FORM,
    ADD_DATA_SOURCE,
    (text) => text.replace('<Name>Main</Name>', '$&<DataSource>Mine</DataSource>'),
    false,
  ],
  ['the enum of a string', SMALL_TABLE, setProperty('f1', 'EnumType', 'NoYes'), inTable(''), true],
  ['the enum of a number', SMALL_TABLE, setProperty('f0', 'EnumType', 'NoYes'), inTable(''), false],
])('after a save and a change by others, whether %s can be undone', async (_, text, intent, change, can) => {
  const path = text === SMALL_TABLE ? 'AxTable/T.xml' : 'AxForm/F.xml'
  const former = open(path, text)
  expect(await former.execute(intent)).toMatchObject({ ok: true })
  // `new1` is the id of the node just added. The rename is a second edit, so undoing the whole
  // addition takes two steps.
  if (intent.kind === 'add-node') await former.execute(setProperty('new1', 'Name', 'Mine'))
  const saved = await textOf(former)
  former.markSaved()
  const changed = change(saved)
  const later = await openLaterVersion(path, changed, former)
  // Opening reverts the saved edits and redoes them, which must leave no trace in the text.
  expect(await textOf(later)).toBe(changed)
  expect(later.undo().ok).toBe(can)
  // The name goes with the addition.
  if (can && intent.kind === 'add-node') expect(later.undo().ok).toBe(true)
})
