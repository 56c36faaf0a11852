/*
 * Checks that saving a form from the designer changes just the text that an edit calls for. Most
 * tests build a form as XML text, open it as a session, run commands and compare the saved text
 * with the expected text character by character. Further tests cover renamed data sources in
 * sample files, extensions laid over a form, and the layout of new controls. A seeded random test
 * mixes the commands, then undoes and redoes them all. The helpers at the end choose its edits,
 * reduce a form to a comparable outline and check the order of elements.
 */
import { readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import {
  control,
  dataSource,
  element,
  elements,
  extensionControl,
  extensionXml,
  formXml,
  idOf,
  type Lines,
  open,
  run,
  save,
  set,
} from '@tarn-forge/testing/form-fixtures'
import { describe, expect, test } from 'vitest'
import { createRandom } from '../../../../bench/generated-content'
import { childOrder } from '../../child-order'
import { extractFormStructure, type FormStructureNode } from '../../form-structure'
import { isChildTag, isNode, parseXml, type XmlValue } from '../../object-tree'
import { typeOf } from '../../write-xml'
import { accept } from '../result'
import { canvasToFormStructure } from './canvas-serializer'
import { dataSourcesOf, nodeName } from './form-nodes'
import { AX_FORM_WIDGETS } from './form-widgets'
import {
  type FormDesignerSession,
  formDesignerNodeIds,
  makeFormAddNodeCommand,
  makeFormMoveCommand,
  makeFormRemoveNodeCommand,
  makeFormRenameCommand,
  makeFormReparentCommand,
  makeFormSetPropertyCommand,
  redoFormDesignerCommand,
  undoFormDesignerCommand,
  validateFormDesigner,
} from './index'

/**
 * Holds values that a careless save would normalise: spaces around "true", leading zeros in "007",
 * an escaped ampersand, a name with a space and two controls called Twin. Since the tests compare
 * whole texts, rewriting any of these would fail them.
 */
const FORM = formXml(
  [
    extensionControl('Filter', 'QuickFilterControl'),
    control('Grid', 'Grid', {
      own: { DataSource: 'Cust', Style: 'Tabular' },
      children: [
        control('String', 'Account', {
          common: { Enabled: ' true ', Height: '007' },
          own: { Label: 'A &amp; B' },
        }),
        control('Integer', 'Count', { common: { Left: '10', Top: '20' } }),
        control('ReferenceGroup', 'Worker', { children: [control('String', 'WorkerName')] }),
      ],
    }),
    control('Group', 'Details', {
      own: { Columns: '2', Style: 'Card' },
      children: [
        control('Table', 'Cells', { children: [control('Real', 'Cell'), control('Date', 'Bad name')] }),
        control('ListBox', 'Choices', { own: { Items: '' } }),
        control('CheckBox', 'Twin', { common: { Enabled: 'Auto' } }),
        control('CheckBox', 'Twin'),
      ],
    }),
  ],
  { Pattern: 'Custom', Style: 'Auto' },
  [dataSource('Cust'), dataSource('Vend')],
)

/**
 * Demo.A refers to "account" in lower case, so names have to match regardless of case. Demo.B puts
 * a control into the group that Demo.A adds and sets the Label of Account again. The added names
 * and the texts start with "Ext" and a capital, which lets the random test search for them in a
 * saved form.
 */
const EXTENSIONS = [
  extensionXml('Demo.A', {
    added: [['Details', 'Group', 'ExtGroup']],
    modified: { account: { Label: 'ExtLabel', Enabled: 'No' }, Count: { Left: '99', Width: '98' } },
    design: { Caption: 'ExtCaption' },
    dataSources: [dataSource('ExtSource')],
  }),
  extensionXml('Demo.B', {
    added: [['ExtGroup', 'String', 'ExtText']],
    modified: { Account: { Label: 'ExtAgain' } },
  }),
]

/**
 * The second style also ends the file with an extra line break, so a save has to keep the mark,
 * the line ends and the end of the file.
 */
const FILE_STYLES: [string, (text: string) => string][] = [
  ['LF', (text) => text],
  ['CR LF with a byte-order mark', (text) => `\uFEFF${text.replaceAll('\n', '\r\n')}\r\n`],
]

test.each(['DemoRentalTable', 'DemoVehicleTable', 'DemoVehicleLookup', 'DemoOpenRentalsListPage'])(
  'what refers to a data source of %s follows when that is renamed',
  (form) => {
    const path = `../../../../samples/DemoFleet/DemoFleet/AxForm/${form}.xml`
    const text = readFileSync(fileURLToPath(new URL(path, import.meta.url)), 'utf8')
    const session = open(text)
    const node = dataSourcesOf(session.document)[0]!
    const stored = nodeName(node)
    // Finds the stored name in three places: directly in an element whose tag ends in DataSource
    // or JoinSource, and in the Name that opens a data source, which is the definition itself. A
    // table of the same name is not matched and must stay as it is.
    const reference = new RegExp(`(DataSource|JoinSource)((?: xmlns="")?>(?:\\s*<Name>)?)${stored}<`, 'g')
    expect(run(session, accept(makeFormRenameCommand(session, node, 'Renamed')))).toBeUndefined()
    expect(save(session)).toBe(text.replace(reference, '$1$2Renamed<'))
    // The rename must bring no new issue, such as a reference to a name that is gone, and must not
    // hide one that was there before.
    expect(validateFormDesigner(session)).toEqual(validateFormDesigner(open(text)))
    undoFormDesignerCommand(session)
    expect(save(session)).toBe(text)
  },
)

describe.each(FILE_STYLES)('a file with %s', (_, styled) => {
  // The last two columns are arguments for `replace` on the form's text, where `$&` repeats the
  // match and `$1` its indentation, so a new element lands on its own line below. Setting Height
  // to 7 expects no change at all, because "007" already means 7.
  test.each([
    ['Account', 'Name', 'Number', '<Name>Account<', '<Name>Number<'],
    ['Account', 'Enabled', false, '> true <', '>No<'],
    ['Account', 'Height', undefined, /\t+<Height>.*\n/, ''],
    ['Account', 'Height', 7, '', ''],
    ['Count', 'Visible', false, /(\t+)<Type>Integer.*\n/, '$&$1<Visible>No</Visible>\n'],
    ['Details', 'Caption', 'A<', /(\t+)<Columns>.*\n/, '$&$1<Caption>A&lt;</Caption>\n'],
    ['$design', 'Caption', 'New', '<Design>\n', '$&\t\t<Caption xmlns="">New</Caption>\n'],
    ['$design', 'Pattern', 'Other', '>Custom<', '>Other<'],
    ['$design', 'Pattern', '', /\t+<Pattern .*\n/, ''],
    ['Vend', 'Table', 'VendTable', '<Table>Vend<', '<Table>VendTable<'],
  ])('setting %s.%s to %s changes nothing else', (name, key, value, before, after) => {
    const session = open(styled(FORM), ...EXTENSIONS)
    expect(set(session, name, key, value)).toBeUndefined()
    // The replacement is done before the styling, so the patterns can be written for plain line
    // feeds and still hold for both file styles.
    expect(save(session)).toBe(styled(FORM.replace(before, after)))
  })

  test.each([1, 2, 3, 4])('random edits with seed %i are saved as shown and can all be undone', (seed) => {
    const text = styled(FORM)
    // Seeds 2 and 4 run with the extensions and seeds 1 and 3 without them.
    const hasExtensions = seed % 2 === 0
    const session = open(text, ...(hasExtensions ? EXTENSIONS : []))
    // A deep copy, so that edits to the session's document can't reach the state that the undo is
    // compared with.
    const opened = structuredClone(session.document)
    const random = createRandom(seed)
    for (let step = 0; step < 80; step++) {
      editRandomly(session, random)
      const saved = save(session)
      // Nothing from an extension may leak into the form's own file. Tags such as
      // ExtensionProperties don't match, as a small letter follows their "Ext".
      expect(saved).not.toMatch(/Ext[A-Z]/)
      // Strips the mark, the carriage returns and the end of the text, then applies the style
      // again. A single line feed without its carriage return, or a lost final line break, makes
      // the two differ.
      expect(styled(saved.replace(/^\uFEFF|\r/g, '').trimEnd())).toBe(saved)
      expectPlatformOrder('', parseXml(saved))
      // With extensions, the canvas also shows controls and values that the file must not have, so
      // the two outlines can be compared just without them.
      if (!hasExtensions) {
        const shown = canvasToFormStructure(session.document, session.registry)
        expect(outline(extractFormStructure(parseXml(saved))!)).toEqual(outline(shown))
      }
    }
    const edited = save(session)
    // Read before the loop, since each undo shortens the stack. It can be less than 80, because
    // some steps are undos themselves.
    const depth = session.undoStack.length
    for (let step = 0; step < depth; step++) expect(undoFormDesignerCommand(session).ok).toBe(true)
    expect(session.document).toEqual(opened)
    expect(save(session)).toBe(text)
    // Redoing the same number of steps has to lead back to the text from before the undos.
    for (let step = 0; step < depth; step++) redoFormDesignerCommand(session)
    expect(save(session)).toBe(edited)
  })
})

// The first column is the designer's key for a widget, which can differ from the stored type:
// "Int" is saved as Integer and "Enum" as a ComboBox with an empty Items element.
test.each([
  ['Int', control('Integer', 'N')],
  ['Enum', control('ComboBox', 'N', { own: { Items: '' } })],
  ['ActionPaneGroup', control('ButtonGroup', 'N', { children: [] })],
  ['MenuItemButton', control('MenuFunctionButton', 'N')],
  ['Group', control('Group', 'N', { children: [] })],
])('a new %s has the layout of a stored control', (widget, expected) => {
  const session = open(formXml([]))
  run(session, makeFormAddNodeCommand(session, widget, null, { name: 'N' }))
  expect(save(session)).toBe(formXml([expected]))
})

test('a new data source has its empty lists', () => {
  const session = open(formXml([]))
  run(session, makeFormAddNodeCommand(session, 'Table', '$design', { name: 'T', properties: { Table: 'T' } }))
  expect(save(session)).toBe(formXml([], {}, [dataSource('T')]))
})

test('a new quick filter and a new form part keep their settings in the control extension', () => {
  const extension = (Name: string, ...settings: Record<string, string>[]) =>
    element('FormControlExtension', [
      ...elements({ Name, ExtensionComponents: '' }),
      ...element(
        'ExtensionProperties',
        settings.flatMap((setting) => element('AxFormControlExtensionProperty', elements(setting))),
      ),
    ])
  // The only grid in the form. The new filter is given no target, yet the expected XML names
  // "Lines" as its target control.
  const grid = control('Grid', 'Lines', { children: [] })
  const session = open(formXml([grid]))
  run(
    session,
    makeFormAddNodeCommand(session, 'QuickFilter', null, {
      name: 'Q',
      properties: { PlaceholderText: 'Find' },
    }),
  )
  run(
    session,
    makeFormAddNodeCommand(session, 'Part', null, { name: 'P', properties: { MenuItemName: 'Info' } }),
  )
  const filter = element('AxFormControl', [
    ...element('Name', 'Q'),
    ...extension(
      'QuickFilterControl',
      { Name: 'targetControlName', Type: 'String', Value: 'Lines' },
      { Name: 'defaultColumnName', Type: 'String' },
      { Name: 'placeholderText', Type: 'String', Value: 'Find' },
    ),
  ])
  const part = element('AxFormControl', [
    ...element('Name', 'P'),
    ...extension('FormPartControl', { Name: 'targetName', Type: 'String', Value: 'Info' }),
  ])
  const saved = save(session)
  expect(saved).toBe(formXml([grid, filter, part]))

  // Opens the saved text again, so that the settings are now edited from stored XML and not from
  // newly added nodes. A changed setting keeps its place, while a cleared one is removed as a
  // whole and not left with an empty value.
  const reopened = open(saved)
  set(reopened, 'Q', 'PlaceholderText', 'Look')
  expect(save(reopened)).toBe(saved.replace('Find', 'Look'))
  set(reopened, 'Q', 'PlaceholderText')
  expect(save(reopened)).not.toContain('placeholderText')
  set(reopened, 'P', 'MenuItemName', 'Other')
  expect(save(reopened)).toContain('<Value>Other</Value>')
})

// The control stores Left 1 and Top 2 and is moved to 5 and 2 with a size of 160 by 30. Left
// changes, Top stays because it was stored, and Height is new, but the width of 160 isn't written,
// so it has to count as unchanged. The added button has nothing stored and gets all four bounds.
test('only the bounds that are stored, changed or new are written', () => {
  const session = open(formXml([control('String', 'A', { common: { Left: '1', Top: '2' } })]))
  run(
    session,
    makeFormMoveCommand(session, 'c0', { mode: 'absolute', bounds: { x: 5, y: 2, width: 160, height: 30 } }),
  )
  run(session, makeFormAddNodeCommand(session, 'Button', null, { position: { x: 3, y: 4 } }))
  expect(extractFormStructure(parseXml(save(session)))?.children.map(({ properties }) => properties)).toEqual(
    [
      { Name: 'A', Type: 'String', Left: '5', Top: '2', Height: '30' },
      { Name: 'NewButton', Type: 'Button', Left: '3', Top: '4', Width: '90', Height: '24' },
    ],
  )
})

// "Newer" stands for a property that the designer doesn't know. Moving the control into the group
// and changing its Label must neither drop it nor shift it.
test('a control that is moved and edited keeps the place of a property from a newer version', () => {
  const text = (Label: string) => control('String', 'A', { common: { Newer: '1' }, own: { Label } })
  const group = (children: Lines[]) => control('Group', 'G', { children })
  const session = open(formXml([text('Old'), group([])]))
  run(session, makeFormReparentCommand(session, idOf(session, 'A'), idOf(session, 'G'), 0))
  set(session, 'A', 'Label', 'New')
  expect(save(session)).toBe(formXml([group([text('New')])]))
})

// The new control takes the name of the removed group. If a save looked up stored XML by name
// alone, the filter would pick up the group's type attribute and Caption.
test('a control that replaces one of another type inherits nothing from it', () => {
  const session = open(formXml([control('Group', 'A', { children: [], own: { Caption: 'C' } })]))
  run(session, makeFormRemoveNodeCommand(session, 'c0'))
  run(session, makeFormAddNodeCommand(session, 'QuickFilter', null, { name: 'A' }))
  expect(save(session)).not.toMatch(/i:type|Caption/)
})

test('a value that the user sets over an extension is saved, and the other base values are restored', () => {
  const session = open(FORM, ...EXTENSIONS)
  // The later extension wins for Label, while Enabled still comes from the first one.
  expect(session.document.nodes[idOf(session, 'Account')]).toMatchObject({
    properties: { Label: 'ExtAgain', Enabled: false },
    extensionProperties: ['Label', 'Enabled'],
  })
  set(session, 'Account', 'Label', 'Mine')
  // Setting Label makes that value the form's own. Enabled was not touched, so the file gets back
  // its stored " true " and not the extension's "No".
  expect(save(session)).toBe(FORM.replace('A &amp; B', 'Mine'))
})

// The grid shows Vend from the extension, but the form itself stores Cust underneath. That hidden
// value has to follow the rename as well, or the saved file would refer to a data source that no
// longer exists. The Table element keeps "Cust", as it names a table.
test("a reference follows a new name even if an extension hides the form's own value", () => {
  const session = open(FORM, extensionXml('Demo.A', { modified: { Grid: { DataSource: 'Vend' } } }))
  const node = session.document.nodes[idOf(session, 'Cust')]!
  run(session, accept(makeFormRenameCommand(session, node, 'New')))
  expect(save(session)).toBe(FORM.replace(/<(Name|DataSource)>Cust</g, '<$1>New<'))
})

test('an older form keeps its other designs and its plain design properties', () => {
  const text =
    '<AxForm><Name>F</Name><Designs a="1"><AxFormDesign><Caption>C</Caption><Controls><AxFormControl><Name>A</Name>' +
    '<Type>String</Type></AxFormControl></Controls></AxFormDesign><AxFormDesign><Name>B</Name></AxFormDesign></Designs></AxForm>'
  const session = open(text)
  set(session, 'A', 'Name', 'Z')
  expect(save(session)).toBe(text.replace('>A<', '>Z<'))
})

/**
 * Performs one random edit. The choices depend on nothing but the session and `random`, so a seed
 * repeats the same run; an extra `pick` call shifts every later choice of that seed.
 */
function editRandomly(session: FormDesignerSession, random: () => number) {
  const pick = <T>(choices: readonly T[]) => choices[Math.floor(random() * choices.length)]!
  const ids = formDesignerNodeIds(session)
  const node = session.document.nodes[pick(ids)]!
  // Offers the top level, the nodes that have children, and the node itself, which makes some
  // moves impossible on purpose. The results of the commands are ignored, so a refused edit is
  // just a step that changes nothing.
  const parentId = pick([null, ...ids.filter((id) => session.document.nodes[id]?.children.length), node.id])
  // 50 is meant to lie past the end of a list of children, to try an index that is out of range.
  const index = pick([0, 1, 2, 50])
  const setProperty = () => {
    // For a type without properties this is undefined, and the command below then tries "Label"
    // with one of the text values.
    const property = pick(session.registry.get(node.type)?.properties ?? [])
    const values = { boolean: [true, false], number: [0, 40], text: ['N1', 'N2', 'a <b> & c', ''] }
    const value = pick([
      undefined,
      ...values[property?.kind === 'boolean' || property?.kind === 'number' ? property.kind : 'text'],
    ])
    run(session, makeFormSetPropertyCommand(session, node.id, property?.key ?? 'Label', value))
  }
  const add = () =>
    run(session, makeFormAddNodeCommand(session, pick(AX_FORM_WIDGETS).typeKey, parentId, { index }))
  const move = () =>
    run(session, makeFormReparentCommand(session, node.id, pick([parentId, node.parentId]), index))
  const remove = () => run(session, makeFormRemoveNodeCommand(session, node.id))
  const undo = () => session.undoStack.length > 0 && expect(undoFormDesignerCommand(session).ok).toBe(true)
  // Three of ten entries add a node and one removes one, so the form tends to grow. The entries
  // are functions, so just the chosen one runs and draws further random numbers.
  pick([setProperty, setProperty, setProperty, add, add, add, move, move, remove, undo])()
}

/** Leaves out what is stored differently than it is shown: empty texts and the settings of extension controls. */
function outline({ typeName, properties, children }: FormStructureNode): unknown {
  const texts = Object.entries(properties).filter(
    ([key, text]) => text !== '' && !/^(PlaceholderText|TargetControl|DefaultColumn|MenuItemName)$/.test(key),
  )
  return { typeName, ...Object.fromEntries(texts), children: children.map(outline) }
}

/**
 * Walks the whole tree. The items of an array share the tag of the array, and plain text ends the
 * walk.
 */
function expectPlatformOrder(tag: string, value: XmlValue | undefined) {
  if (Array.isArray(value)) for (const item of value) expectPlatformOrder(tag, item)
  if (!isNode(value)) return
  const children = Object.keys(value).filter(isChildTag)
  const order = childOrder(tag, typeOf(value))
  // Children that the platform's order doesn't list are left out, so an unknown property can't
  // fail the check. Without an order for the tag the list is empty and the comparison passes.
  const listed = children.filter((child) => order?.has(child))
  expect(listed).toEqual(listed.toSorted((a, b) => order!.rank(a, false) - order!.rank(b, false)))
  for (const child of children) expectPlatformOrder(child, value[child])
}
