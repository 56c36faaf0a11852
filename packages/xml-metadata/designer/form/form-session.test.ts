/*
 * Drives form designer sessions from XML to result. The fixtures build the XML of a form and its
 * extensions, open turns them into a session, and run or set applies an edit and returns the
 * reason of a refusal, or undefined on success. The tests then look at the document, the undo
 * stack, the inspector, the preview, the issues or the saved text. Edits stay in the session, so a
 * test opens a fresh one and the order of its steps matters.
 */
import {
  control,
  dataSource,
  element,
  extensionControl,
  extensionXml,
  formXml,
  idOf,
  open,
  run,
  save,
  set,
  tryOpen,
} from '@tarn-forge/testing/form-fixtures'
import { expect, test } from 'vitest'
import { accept } from '../result'
import {
  applyFormDesignerCommand,
  buildFormInspector,
  buildFormPreviewVM,
  type FormDesignerSession,
  formDesignerNodeIds,
  formProvenanceView,
  makeFormAddNodeCommand,
  makeFormPatternCommand,
  makeFormRemoveNodeCommand,
  makeFormReparentCommand,
  serializeFormDesigner,
  undoFormDesignerCommand,
  validateFormDesigner,
} from './index'

/**
 * The tests rely on the ids that follow from this order: Outer is c0, NewGroup c1, newgroup1 c2,
 * Tab c3, Cells c4, Cell c5, and the data source Cust is ds0. A control inserted in between shifts
 * the later ids. The names NewGroup and newgroup1 differ in case on purpose of the free-name test,
 * and Cells is the opaque control of the set.
 */
const FORM = formXml(
  [
    control('Group', 'Outer', {
      children: [control('Group', 'NewGroup', { children: [] }), control('Integer', 'newgroup1')],
    }),
    control('Tab', 'Tab', { children: [] }),
    control('Table', 'Cells', { children: [control('String', 'Cell')] }),
  ],
  { Caption: 'Customers' },
  [dataSource('Cust')],
)
/**
 * The tuple holds the parent's name, the type and the new control's name. Its id depends on the
 * place of the extension among those opened: x0c0 when it is the first or stands alone, x1c0 when
 * it is the second.
 */
const EXTENSION = extensionXml('Demo.A', { added: [['Outer', 'Group', 'Added']] })

/**
 * The parent's id is looked up when the edit runs, because the session doesn't exist yet while the
 * test tables are built. A null parent is passed on as it is and puts the control at the top
 * level.
 */
const add = (type: string, parent: string | null) => (session: FormDesignerSession) =>
  run(session, makeFormAddNodeCommand(session, type, parent && idOf(session, parent)))
/**
 * Returns the refusal reason like the other edits, so it fits into the table of refused edits as
 * well as into a sequence of steps.
 */
const remove = (name: string) => (session: FormDesignerSession) =>
  run(session, makeFormRemoveNodeCommand(session, idOf(session, name)))

/**
 * Flattens the sections into one record by property key. A row without a value keeps its key, so
 * Object.keys tells which rows are shown, whether they are filled or not.
 */
function inspectorValues(session: FormDesignerSession, nodeId: string) {
  // An unknown node id gives null here and makes the test throw rather than compare an empty
  // record.
  const rows = buildFormInspector(session, nodeId)!.sections.flatMap(({ rows }) => rows)
  return Object.fromEntries(rows.map(({ property, value }) => [property.key, value]))
}

// The rows go one level deeper each time: text that isn't XML, a known root of another kind, and
// the right root without its Design element.
test.each([
  ['not XML', 'not an AxForm document (unrecognized root element)'],
  ['<AxTable><Name>T</Name></AxTable>', 'the form designer edits AxForm elements, not AxTable'],
  ['<AxForm><Name>F</Name></AxForm>', 'malformed AxForm document (missing Design container)'],
])('%s is not opened', (text, reason) => expect(tryOpen(text)).toEqual({ ok: false, reason }))

test('nodes are listed depth-first after the data sources, and a table control is not a data source', () => {
  // The first extension can't be parsed but still takes index 0, which is why the control of the
  // second one is expected as x1c0.
  const session = open(FORM, '<broken', EXTENSION)
  // Added comes after c2 because the extension's control is appended to the children of Outer.
  // Cells is listed as opaque, yet its child c5 is a typed String node.
  expect(
    formDesignerNodeIds(session)
      .map((id) => `${id} ${session.document.nodes[id]?.type}`)
      .join(', '),
  ).toBe(
    '$design FormDesign, ds0 Table, c0 Group, c1 Group, c2 Int, x1c0 Group, c3 Tab, c4 opaque, c5 String',
  )
  // An extension whose name can't be read is reported by its position, here Input0.
  expect(session.extensions[0]).toMatchObject({
    extension: 'Input0',
    skipped: ['not an AxFormExtension document'],
  })
})

// Each edit runs on FORM merged with EXTENSION. Removing Outer is refused because its subtree
// holds Added, although Outer itself belongs to the form. The container "constructor" guards
// against a lookup that finds a member inherited by plain objects, and "CELLS" shows that names
// are compared without regard to case.
test.each<[string, (session: FormDesignerSession) => string | undefined]>([
  ['data sources live on the data-source plane', add('Table', null)],
  ['only Table data sources live on the data-source plane', add('String', '$design')],
  ['"Table (data source)" does not accept "String"', add('String', 'Cust')],
  ['"Tab" does not accept "String"', add('String', 'Tab')],
  ['unknown container "constructor"', add('String', 'constructor')],
  ['opaque containers do not accept new children', add('String', 'Cells')],
  [
    '"Added" comes from a form extension from Demo.A and accepts no new children here',
    add('String', 'Added'),
  ],
  ['"Added" comes from a form extension from Demo.A and is read-only here', remove('Outer')],
  ['the form design node is not removable', remove('$design')],
  [
    'cannot drop a node into itself',
    (session) => run(session, makeFormReparentCommand(session, 'c0', 'c1', 0)),
  ],
  ['duplicate name "CELLS"', (session) => set(session, 'Tab', 'Name', 'CELLS')],
  ['"1a" is not a valid X++ identifier', (session) => set(session, 'Tab', 'Name', '1a')],
  ['opaque controls have no typed properties', (session) => set(session, 'Cells', 'Visible', true)],
  [
    'property "Name" has no descriptor for a "FormDesign" node',
    (session) => set(session, '$design', 'Name', 'A'),
  ],
])('a refused edit changes nothing: %s', (reason, edit) => {
  const session = open(FORM, EXTENSION)
  // The clone makes a change in place visible. Without it the document would be compared with
  // itself and the check would pass regardless.
  const before = structuredClone(session.document)
  expect(edit(session)).toContain(reason)
  // A refused edit must not leave a step on the undo stack either, or the next undo would revert
  // something that was not done.
  expect([session.document, session.undoStack]).toEqual([before, []])
})

test('a composite is rolled back when a later member is refused', () => {
  const session = open(FORM)
  // Both members rename c3. Free is unused, while Outer is already the name of c0, so the second
  // member is the one that is refused.
  const rename = (value: string) =>
    ({ type: 'set-property', nodeId: 'c3', key: 'Name', value, previousValue: 'Tab' }) as const
  expect(
    applyFormDesignerCommand(session, { type: 'composite', commands: [rename('Free'), rename('Outer')] }).ok,
  ).toBe(false)
  // Ids follow from the positions in the file, so a second session opened from the same text is
  // equal to the untouched first one.
  expect(session.document).toEqual(open(FORM).document)
})

test('a new control gets the first free name, and may share it with a data source', () => {
  const session = open(FORM)
  // NewGroup is taken, and newgroup1 blocks NewGroup1 because case doesn't count, so the new group
  // becomes NewGroup2.
  add('Group', null)(session)
  // Finding the node by that name proves the choice. Cust belongs to ds0, and the rename still
  // succeeds because controls and data sources are checked for duplicates separately.
  expect(set(session, 'NewGroup2', 'Name', 'Cust')).toBeUndefined()
})

test('a control is marked as customized until its edit is undone', () => {
  const session = open(FORM)
  set(session, 'Tab', 'Visible', false)
  expect(formProvenanceView(session).nodes.c3?.origin).toBe('customization')
  // The mark is derived from the commands on the undo stack and isn't stored in the node, so it
  // goes away with the command.
  undoFormDesignerCommand(session)
  expect(formProvenanceView(session).nodes.c3?.origin).toBeUndefined()
})

test('a pattern is set with its version and style, in one step', () => {
  const text = formXml([], {
    Caption: 'Cars',
    Pattern: 'SimpleList',
    PatternVersion: '1.1',
    Style: 'SimpleList',
  })
  const session = open(text)
  // Applies a pattern and returns the texts of Pattern, PatternVersion and Style as saved, leaving
  // out those that are absent. The expression wants a space after the tag name, so it finds these
  // elements by their attributes. The second replacement then cuts everything up to the text.
  const choose = (pattern?: string) => {
    expect(run(session, accept(makeFormPatternCommand(session, pattern)))).toBeUndefined()
    return save(session)
      .match(/<(?:Pattern|PatternVersion|Style) .*(?=<\/)/g)
      ?.map((line) => line.replace(/.*>/, ''))
  }
  // The id is found without regard to case and saved as the catalogue spells it. Version and style
  // come along with it.
  expect(choose('detailstransaction')).toEqual(['DetailsTransaction', '1.4', 'DetailsFormTransaction'])
  // This pattern has no style of its own, so the style of the previous one is removed.
  expect(choose('TaskParentChild')).toEqual(['TaskParentChild', '1.2'])
  expect(choose('WorkspaceOperational')).toEqual(['WorkspaceOperational', '1.1', 'Workspace'])
  // Custom and a name of one's own drop the version but leave the style, so Workspace stays from
  // the step before. The empty string also removes the pattern itself.
  expect(choose('Custom')).toEqual(['Custom', 'Workspace'])
  expect(choose('Own')).toEqual(['Own', 'Workspace'])
  expect(choose('')).toEqual(['Workspace'])
  // Six patterns were chosen, so five undos leave the first one, DetailsTransaction, in place.
  // This works only if each choice is a single step.
  for (let step = 0; step < 5; step++) undoFormDesignerCommand(session)
  // With undefined the values that the form was opened with come back, including version 1.1, and
  // not those of the choice before.
  expect(choose(undefined)).toEqual(['SimpleList', '1.1', 'SimpleList'])
  // One step was left after the undos and the last choice adds another, so going back to the
  // original values is an edit too.
  expect(session.undoStack).toHaveLength(2)
})

test('the inspector hides what the pattern fixes, unless the form contradicts it', () => {
  const session = open(FORM)
  expect(inspectorValues(session, '$design')).toMatchObject({ Caption: 'Customers', Style: undefined })
  // Sets the id alone. The form has no style then, which differs from the style of Dialog, so the
  // Style row stays visible next to the five keys.
  set(session, '$design', 'Pattern', 'Dialog')
  const keys = ['Caption', 'Pattern', 'PatternVersion', 'DataSource', 'TitleDataSource']
  // Both sides are sorted because the place of the Style row doesn't matter here. The check below
  // compares the order as well.
  expect(Object.keys(inspectorValues(session, '$design')).sort()).toEqual([...keys, 'Style'].sort())
  // The pattern command also writes the style, so nothing contradicts the pattern any more and the
  // Style row is hidden.
  run(session, accept(makeFormPatternCommand(session, 'Dialog')))
  expect(Object.keys(inspectorValues(session, '$design'))).toEqual(keys)
})

test.each([
  [
    'MenuItemButton',
    'Name Text MenuItemType MenuItemName DataSource Width Visible NeedsRecord',
    'Label Dock',
  ],
  ['Grid', 'Name DataSource Visible', 'Label Caption ViewEditMode'],
  ['Segment', 'DataSource ReferenceField', 'DataField DataMethod'],
  ['Guid', 'DataField Visible HelpText', 'Left'],
  ['QuickFilter', 'Name PlaceholderText TargetControl Visible', 'Label DataSource'],
  ['Part', 'Name MenuItemName', 'DataSource'],
  ['Table', 'Name Table', 'Label'],
])('the inspector offers the properties that a %s has on the platform', (type, offered, others) => {
  const session = open(FORM)
  // Table is the type of a data source and goes below the design node, the others go to the top
  // level. Either way the first added node gets the id new1.
  expect(add(type, type === 'Table' ? '$design' : null)(session)).toBeUndefined()
  const keys = Object.keys(inspectorValues(session, 'new1'))
  expect(keys).toEqual(expect.arrayContaining(offered.split(' ')))
  // Filtering shows any unwanted key that turns up. A negated arrayContaining would already pass
  // when just one of them is missing.
  expect(keys.filter((key) => others.split(' ').includes(key))).toEqual([])
})

test('the containers of real forms are accepted, and their controls can be reordered', () => {
  // The type doubles as the name. These are the type names of the file, and some differ from the
  // designer's own: the widgets for the first and the last are called Separator and DropDialog.
  const menu = ['ButtonSeparator', 'CommandButton', 'DropDialogButton'].map((type) => control(type, type))
  const session = open(
    formXml([
      control('MenuButton', 'Menu', { children: menu }),
      control('ReferenceGroup', 'Worker', { children: [control('String', 'A'), control('Integer', 'B')] }),
      control('Table', 'Cells', { children: [control('Real', 'C'), control('Date', 'D')] }),
      control('Tab', 'Tab', { children: [control('Group', 'Odd'), control('TabPage', 'Page')] }),
    ]),
  )
  // Odd is a Group in a Tab, which takes tab pages only. The other children must pass, including
  // those of the opaque table.
  expect(validateFormDesigner(session).map(({ nodeId }) => nodeId)).toEqual([idOf(session, 'Odd')])
  // Takes the first child of each parent. Cells is opaque and Tab doesn't accept Odd, but moving a
  // control within its own parent is allowed all the same.
  for (const name of ['ButtonSeparator', 'A', 'C', 'Odd']) {
    const id = idOf(session, name)
    const { parentId } = session.document.nodes[id]!
    expect(run(session, makeFormReparentCommand(session, id, parentId, 1))).toBeUndefined()
    // The target index counts the positions after the node has been taken out. From A, B, moving A
    // to 1 gives B, A, whereas inserting before the old index 1 would leave it where it was.
    expect(session.document.nodes[parentId!]!.children[1]).toBe(id)
  }
})

test('only errors that the file did not have block a save', () => {
  // The names A and a clash because case doesn't count. Gone doesn't exist, while person matches
  // the referenced data source Person, again without regard to case.
  const grids = [
    control('Grid', 'A', { own: { DataSource: 'Gone' } }),
    control('String', 'a', { own: { DataSource: 'person' } }),
  ]
  // Person is nested in Cust and is no data source node of its own, but a control may still be
  // bound to it.
  const referenced = element('AxFormReferencedDataSource', element('Name', 'Person'))
  const text = formXml(
    [control('ActionPane', 'Pane'), extensionControl('Q', 'QuickFilterControl'), ...grids],
    { Pattern: 'ListPage' },
    [dataSource('Cust', referenced)],
  )
  const session = open(text)
  const issues = () => validateFormDesigner(session).map(({ code, nodeId }) => `${code} ${nodeId}`)
  // The later of two equal names is the one reported, so the duplicate is on c3 and not on c2.
  expect(issues()).toEqual(['duplicate-control-name c3', 'dangling-datasource-reference c2'])
  remove('A')(session)
  // Removing A clears both earlier issues but leaves the list page without its grid. There is no
  // control to blame for that, so the issue lands on the design node.
  expect(issues()).toEqual(['pattern/list-page/grid $design'])
  undoFormDesignerCommand(session)
  // The duplicate name is an error, yet the save goes through because the file already had it. The
  // text must come back unchanged after remove and undo.
  expect(save(session)).toBe(text)

  add('Grid', null)(session)
  expect(issues()).toContain('pattern/list-page/grid new1')
  expect(buildFormPreviewVM(session).children.at(-1)?.label).toBe('Grid (NewGrid)')
  // Only the surplus grid counts as new, which is why the message says 1 although the duplicate
  // name is still an error.
  expect(serializeFormDesigner(session)).toMatchObject({
    ok: false,
    reason:
      '1 new validation error(s) block saving: List Page requires exactly one content Grid. (found 2, at most 1 allowed)',
  })
})

test('what an extension cannot change becomes a note', () => {
  // Early asks for the parent Later before Later has been added, so it is skipped, while Later
  // itself finds its parent although it is written as "outer".
  const extension = extensionXml('E', {
    added: [
      ['Later', 'String', 'Early'],
      ['outer', 'Group', 'Later'],
    ],
    modified: {
      Tab: { Name: 'X', Visible: 'Maybe', Skip: 'Yes', Width: '12' },
      Cells: { Visible: 'No' },
      Later: { Visible: 'No' },
    },
  })
  // Modifications are merged before additions, so Later can't be modified by the extension that
  // adds it. Of the changes to Tab just the width survives, and its base value is undefined
  // because the form had none.
  expect(open(FORM, extension).extensions).toEqual([
    {
      extension: 'E',
      referencedDataSources: [],
      addedNodes: 1,
      modifiedNodes: 1,
      baseValues: { c3: { Width: undefined } },
      skipped: [
        'E: renaming "Tab" via an extension is not supported',
        'E: value "Maybe" of "Tab.Visible" does not map to the descriptor kind',
        'E: property "Skip" on "Tab" has no descriptor for a "Tab" node',
        'E: property "Visible" on opaque control "Cells" is not merged (opaque nodes are raw XML)',
        'E: modification target "Later" not found on the form',
        'E: parent "Later" of "Early" not found on the form',
      ],
    },
  ])
})

test('an extension opened by itself is read-only and shows its controls at the top level', () => {
  const session = open(EXTENSION)
  // The parent Outer isn't in this document, so the control becomes a root and a note says where
  // it belongs.
  expect(session.document.rootIds).toEqual(['x0c0'])
  expect(session.extensions[0]?.skipped).toEqual([
    'Demo.A: "Added" targets base-form container "Outer" — shown at the top level',
  ])
  // Both edits and the save must be refused for the same reason, so one matcher serves all three.
  const reason = expect.stringContaining('extension documents are read-only')
  expect([add('Group', null)(session), set(session, '$design', 'Caption', 'C')]).toEqual([reason, reason])
  expect(serializeFormDesigner(session)).toMatchObject({ ok: false, reason })
})

test('values that no control has are reported, and the known ones are offered', () => {
  const session = open(
    formXml(
      [
        control('CommandButton', 'Ok', { own: { Command: 'OK' } }),
        control('Group', 'Plain', { children: [] }),
      ],
      { ViewEditMode: 'View' },
      [dataSource('Cust')],
    ),
  )
  const issues = () =>
    validateFormDesigner(session).map(({ nodeId, propertyKey }) => `${nodeId} ${propertyKey}`)
  expect(issues()).toEqual([])
  // "ok" differs from the valid "OK" in case alone and is still reported, because values are
  // compared exactly, unlike names.
  for (const value of ['Nonsense', 'ok']) {
    set(session, 'Ok', 'Command', value)
    expect(issues()).toEqual(['c0 Command'])
  }
  // Covers a value from the descriptor's own list, one from the offered list, and the removal of
  // the value, which leaves nothing to check.
  for (const value of ['Yes', 'DeleteRecord', undefined]) {
    set(session, 'Ok', 'Command', value)
    expect(issues()).toEqual([])
  }
  set(session, '$design', 'ViewEditMode', 'Foo')
  set(session, 'Plain', 'Style', 'SidePanels')
  add('Table', '$design')(session)
  // The order is that of the checks, not of the edits: tables first, then the design node, then
  // the controls. The new data source is reported because it has no table yet.
  expect(issues()).toEqual(['new1 Table', '$design ViewEditMode', 'c1 Style'])

  const { sections } = buildFormInspector(session, idOf(session, 'Ok'))!
  const command = sections.flatMap(({ rows }) => rows).find(({ property }) => property.key === 'Command')
  // The list in the COMMAND descriptor begins with Yes, so these first values show that the
  // inspector offers what valuesOf returns for the node.
  expect(command?.property.values?.slice(0, 3)).toEqual(['DeleteRecord', 'OK', 'New'])
})

test.each([
  ['DataSources', 'AxFormDataSource'],
  ['DataSourceReferences', 'AxFormReferencedDataSource'],
])('a control may be bound to what the same extension adds to %s', (list, tag) => {
  // The control is bound to More, which neither the form nor a separate file defines. Only the
  // list at the end of the same extension does, once as a data source and once as a referenced
  // one.
  const extension = `<AxFormExtension><Name>Form.More</Name>
    <Controls><AxFormExtensionControl><Name>A</Name><FormControl i:type="AxFormStringControl">
      <Name>Added</Name><Type>String</Type><DataField>Id</DataField><DataSource>More</DataSource>
    </FormControl></AxFormExtensionControl></Controls>
    <${list}><${tag}><Name>More</Name><Table>More</Table></${tag}></${list}></AxFormExtension>`
  const codes = validateFormDesigner(open(FORM, extension)).map(({ code }) => code)
  expect(codes).not.toContain('dangling-datasource-reference')
  // The replacement renames the added data source but not the control's DataSource, so the binding
  // is left dangling. This proves that the first check didn't pass by accident.
  const without = validateFormDesigner(open(FORM, extension.replaceAll('<Name>More<', '<Name>Other<')))
  expect(without.map(({ code }) => code)).toContain('dangling-datasource-reference')
})
