/*
 * Exercises structured designer sessions from the outside: text is opened, edited through commands
 * and saved, and the result is compared with the expected XML, issues or refusal. The helpers at
 * the top build small XML fragments, and open wraps a session with shortcuts for applying commands
 * and saving. Fixed cases cover tables, enums and EDTs. The last group makes random edits on
 * sample files and awkward texts, then undoes and redoes them. Since most comparisons are of exact
 * strings, spacing and element order in the fragments matter.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { describe, expect, test } from 'vitest'
import { createRandom } from '../../../../bench/generated-content'
import type { DesignerCommand } from '../commands'
import type { PropertyValue } from '../document'
import type { DesignerResult } from '../result'
import {
  applyDesignerCommand,
  makeAddNodeCommand,
  makeRemoveNodeCommand,
  makeReorderCommand,
  makeSetPropertyCommand,
  redoDesignerCommand,
  undoDesignerCommand,
} from './structured-commands'
import {
  buildDesignerInspector,
  createDesignerSession,
  designerNodeIds,
  serializeDesigner,
  validateDesigner,
} from './structured-session'

/**
 * The element name here is a fallback, used when the text itself has no name, as in the enum with
 * an empty Name below.
 */
const META = { targetElementName: 'FromPath', model: 'P', module: 'M' }
const XMLNS = 'xmlns:i="http://www.w3.org/2001/XMLSchema-instance"'

const table = (fields: string, rest = '') =>
  `<AxTable ${XMLNS}><Name>T</Name><Fields>${fields}</Fields>${rest}</AxTable>`
/**
 * An empty type leaves out both the namespace reset and i:type, which gives a plain AxTableField.
 * The name comes last because most cases are content with A.
 */
const field = (type: string, children = '', name = 'A') =>
  `<AxTableField${type && ` xmlns="" i:type="AxTableField${type}"`}><Name>${name}</Name>${children}</AxTableField>`
const edtOf = (name: string) => `<ExtendedDataType>${name}</ExtendedDataType>`
/**
 * Nests one list in one element: the tag AxTableIndex with the list Fields, the item
 * AxTableIndexField and the name A gives an index with a single DataField A. Relation constraints
 * pass Field as the last argument, as they name their field in that tag.
 */
const part = (tag: string, list: string, item: string, fields: string[], fieldTag = 'DataField') =>
  `<${tag}><${list}>${fields.map((name) => `<${item}><${fieldTag}>${name}</${fieldTag}></${item}>`).join('')}</${list}></${tag}>`
const NO_YES = '<EnumType>NoYes</EnumType>'

/** Files with old forms, odd spellings, unknown values and names that the designer would refuse. */
const AWKWARD = [
  `<?xml version="1.0" encoding="utf-8"?>
<AxTable ${XMLNS}>
  <!-- hand-written -->
  <Name>T</Name>
  <Fields>
    ${field('Int', '<Mandatory> true </Mandatory><Visible>maybe</Visible><Unknown a="1">x</Unknown>', '1st')}
    <AxTableField />
    ${field('', '<Enum>NoYes</Enum><Label></Label>', 'Twice')}
    ${field('String', '<HelpText>a&#xD;\nb</HelpText><Label><![CDATA[<b>]]></Label><StringSize>010</StringSize>', 'twice')}
    ${field('Enum', edtOf('NoYesId') + NO_YES, '')}
    ${field('Future', '<ExtendedDataType />', 'Last')}
  </Fields>
</AxTable>
`,
  '<AxTable>\n\t<Name>T</Name>\n\t<Fields />\n</AxTable>',
  '<AxEnum>\n\t<Name>E</Name>\n</AxEnum>',
  '<AxEnum><Name /><EnumElements><AxEnumElement><Name>A</Name><Value>x</Value></AxEnumElement></EnumElements><IsExtensible>Yes</IsExtensible></AxEnum>',
  '<AxEdt><Name>D</Name><AxEdtString><Label>L</Label><StringSize>30 chars</StringSize></AxEdtString></AxEdt>',
  '<AxEdt i:type="AxEdtFuture"><Name>D</Name><ChangeCase>Odd</ChangeCase><StringSize>(Memo)</StringSize></AxEdt>',
]

/**
 * Throws the reason, so a step that should succeed fails the test at once instead of being passed
 * over.
 */
function unwrap<T>(result: DesignerResult<T>): T {
  if (!result.ok) throw new Error(result.reason)
  return result.value
}

/**
 * Ids follow from the text: the first field is f0, and the enum or EDT itself is $element. Both
 * are used directly in the cases below.
 */
function open(text: string) {
  const session = unwrap(createDesignerSession(text, META))
  // The keys are lower case because the commands look EDTs up that way, so Stamp in a file finds
  // stamp. Names not registered here, such as Count or NotFound, stand for EDTs that the session
  // does not know.
  if (session.kind === 'table') {
    session.edts
      .set('stamp', { baseType: 'utcdatetime' })
      .set('status', { baseType: 'enum', enumType: 'State' })
  }
  // A command that could not be built passes its refusal through, so a test sees one kind of
  // result whether building or applying failed.
  const apply = (command: DesignerResult<DesignerCommand>) =>
    command.ok ? applyDesignerCommand(session, command.value) : command
  return {
    session,
    apply,
    set: (nodeId: string, key: string, value?: PropertyValue) =>
      apply(makeSetPropertyCommand(session, nodeId, key, value)),
    // A blocked save returns its reason in place of the XML, so one string comparison covers both
    // outcomes.
    save() {
      const saved = serializeDesigner(session)
      return saved.ok ? saved.xml : saved.reason
    },
  }
}

// Rows without a code compare it as undefined, which toEqual treats like a missing key. The last
// text is cut off and ends up as an element of type Unknown.
test.each([
  ['<AxForm><Name>F</Name></AxForm>', 'AxForm elements use the form designer session', 'form'],
  ['<AxClass><Name>C</Name></AxClass>', 'no designer for AxClass — classes are edited as source'],
  ['<AxQuery><Name>Q</Name></AxQuery>', 'no designer for AxQuery elements'],
  ['<AxTable><Name>', 'no designer for Unknown elements'],
])('%s is refused', (text, reason, code?: string) =>
  expect(createDesignerSession(text, META)).toEqual({ ok: false, reason, code }),
)

describe('tables', () => {
  // Each row gives the field before, the edit and the field after. Choosing NoYes drops the
  // unknown EDT Name, while State keeps Status because that EDT has the same enum. The rows with
  // an Enum child show that the old form is kept: the new value is written into that tag and no
  // type attribute is added.
  test.each([
    [field('Int', edtOf('Count')), 'ExtendedDataType', undefined, field('Int')],
    [field('Int', edtOf('Count')), 'ExtendedDataType', 'NotFound', field('Int', edtOf('NotFound'))],
    [field('Int'), 'ExtendedDataType', 'Stamp', field('UtcDateTime', edtOf('Stamp'))],
    [
      field('Int'),
      'ExtendedDataType',
      'Status',
      field('Enum', `${edtOf('Status')}<EnumType>State</EnumType>`),
    ],
    [field('String', edtOf('Name')), 'EnumType', 'NoYes', field('Enum', NO_YES)],
    [field('String', '<StringSize>9</StringSize>'), 'EnumType', 'NoYes', field('Enum', NO_YES)],
    [
      field('Enum', edtOf('Status')),
      'EnumType',
      'State',
      field('Enum', `${edtOf('Status')}<EnumType>State</EnumType>`),
    ],
    [field('Enum', NO_YES), 'EnumType', undefined, field('String')],
    [field('Enum', edtOf('NoYesId') + NO_YES), 'ExtendedDataType', undefined, field('Enum', NO_YES)],
    [
      field('Enum', edtOf('NoYesId') + NO_YES),
      'ExtendedDataType',
      'Stamp',
      field('UtcDateTime', edtOf('Stamp')),
    ],
    [field('', '<Enum>Old</Enum>'), 'EnumType', 'New', field('', '<Enum>New</Enum>')],
    [field('', '<Enum>Old</Enum>'), 'Name', 'B', field('', '<Enum>Old</Enum>', 'B')],
    [field('Int', '<Visible>maybe</Visible>'), 'Visible', false, field('Int', '<Visible>No</Visible>')],
  ])('%s with %s = %s', (before, key, value, after) => {
    // One undo must restore the whole text, including what was cleared along with the edited
    // property, such as the StringSize of 9 or the former EDT.
    const { session, set, save } = open(table(before))
    set('f0', key, value)
    expect(save()).toBe(table(after))
    undoDesignerCommand(session)
    expect(save()).toBe(table(before))
  })

  // The text starts with three errors: B and b clash, 1 is no valid name, and the index lists
  // Gone. RECID and RecVersion are not reported, although no listed field has these names.
  test('reports names and references, and errors that the file had do not block a save', () => {
    const { session, apply, save } = open(
      table(
        field('Int') + field('Int', '', 'B') + field('Int', '', 'b') + field('Int', '', '1'),
        `<FieldGroups>${part('AxTableFieldGroup', 'Fields', 'AxTableFieldGroupField', ['a'])}</FieldGroups>
         <Indexes>${part('AxTableIndex', 'Fields', 'AxTableIndexField', ['RECID', 'RecVersion', 'Gone'])}</Indexes>
         <Relations>${part('AxTableRelation', 'Constraints', 'AxTableRelationConstraint', ['A'], 'Field')}</Relations>`,
      ),
    )
    expect(save()).toBe(session.sourceText)
    // The group refers to the field as a, so removal has to match without regard to case. It adds
    // only a warning to the issues, and that does not block the save.
    apply(makeRemoveNodeCommand(session, 'f0'))
    expect(validateDesigner(session).map(({ severity, code }) => `${severity} ${code}`)).toEqual([
      'error duplicate-field-name',
      'error invalid-field-name',
      'error index-missing-field',
      'warning lost-field-references',
    ])
    // The relation's single constraint used the removed field, so the relation disappears with it
    // and leaves an empty list.
    expect(save()).toContain('<Relations />')
  })

  test('what has lost a deleted field is named until the deletion is undone', () => {
    // A string pattern replaces just the first match, so the name lands directly inside the
    // opening AxTableIndex tag.
    const index = (name: string, ...fields: string[]) =>
      part('AxTableIndex', 'Fields', 'AxTableIndexField', fields).replace('>', `><Name>${name}</Name>`)
    // Removing A treats the indexes differently: Line keeps B and is merely changed, Old had
    // nothing but A and goes together with the PrimaryIndex that names it, and Other is untouched.
    // TitleField1 also stays, as it names B.
    const { session, apply, save } = open(
      table(
        field('Int') + field('Int', '<AliasFor>A</AliasFor>', 'B'),
        `<PrimaryIndex>Old</PrimaryIndex><TitleField1>B</TitleField1>
         <Indexes>${index('Line', 'B', 'A')}${index('Old', 'A')}${index('Other', 'B')}</Indexes>`,
      ),
    )
    apply(makeRemoveNodeCommand(session, 'f0'))
    // The new field has the old name, yet the warning must remain, because its references have not
    // come back with it.
    apply(makeAddNodeCommand(session, 0, 'A'))
    const message =
      'Field "A" was deleted. Changed with it: unique index "Line". Removed with it: PrimaryIndex, unique index "Old", ' +
      'AliasFor of field "B". Adding the field again doesn\'t restore this; only Undo does.'
    expect(validateDesigner(session)).toEqual([
      { severity: 'warning', code: 'lost-field-references', message },
    ])
    // Two undos are enough: one takes back the added field, the other the removal with all its
    // reference changes as a single step.
    undoDesignerCommand(session)
    undoDesignerCommand(session)
    expect(validateDesigner(session)).toEqual([])
    expect(save()).toBe(session.sourceText)
  })

  // Show matches the method show without regard to case, and A[2] counts as an element of the
  // field A, so only Gone is reported. Once the table extends another, Gone might be inherited and
  // is no longer reported.
  test('a field group may list display methods and array elements, and a derived table inherited fields', () => {
    const group = part('AxTableFieldGroup', 'Fields', 'AxTableFieldGroupField', ['Show', 'A[2]', 'Gone'])
    const method = '<SourceCode><Methods><Method><Name>show</Name></Method></Methods></SourceCode>'
    const lists = `${method}<FieldGroups>${group}</FieldGroups>`
    const issuesOf = (more: string) =>
      validateDesigner(open(table(field('Int'), more + lists)).session).map(({ message }) => message)
    expect(issuesOf('')).toEqual([expect.stringContaining('"Gone"')])
    expect(issuesOf('<Extends>Parent</Extends>')).toEqual([])
  })

  test('the references of the table follow a renamed field, and an undo restores them', () => {
    // The parameter stands wherever the field is meant, and a literal A wherever something else
    // happens to share its name: the group, the index, the relations and the constraints.
    // RelatedField follows only in the relation of T to itself; in the relation to Other it means
    // a field of that table.
    const text = (name: string) =>
      table(
        field('Int', '', name) + field('Int', '', 'B'),
        `<TitleField1>${name}</TitleField1><TitleField2>B</TitleField2>
         <FieldGroups><AxTableFieldGroup><Name>A</Name><Fields><AxTableFieldGroupField><DataField>${name}</DataField></AxTableFieldGroupField></Fields></AxTableFieldGroup></FieldGroups>
         <Indexes><AxTableIndex><Name>A</Name><Fields><AxTableIndexField><DataField>B</DataField></AxTableIndexField><AxTableIndexField><DataField>${name}</DataField></AxTableIndexField></Fields></AxTableIndex></Indexes>
         <Relations>${['T', 'Other']
           .map(
             (relatedTable) =>
               `<AxTableRelation><Name>A</Name><RelatedTable>${relatedTable}</RelatedTable><Constraints><AxTableRelationConstraint><Name>A</Name><Field>${name}</Field><RelatedField>${relatedTable === 'T' ? name : 'A'}</RelatedField></AxTableRelationConstraint></Constraints></AxTableRelation>`,
           )
           .join('')}</Relations>`,
      )
    const { session, set, save } = open(text('A'))
    set('f0', 'Name', 'Renamed')
    expect(validateDesigner(session)).toEqual([])
    expect(save()).toBe(text('Renamed'))
    undoDesignerCommand(session)
    expect(save()).toBe(text('A'))
  })

  // Only acceptance is checked here. A fraction, zero and a huge number are refused, while -1 is
  // accepted despite its sign.
  test.each([
    ['StringSize', 1.5, false],
    ['StringSize', 0, false],
    ['StringSize', 1e30, false],
    ['StringSize', 20, true],
    ['StringSize', -1, true],
  ])('%s = %s is accepted: %s', (key, value, isAccepted) =>
    expect(open(table(field('String'))).set('f0', key, value).ok).toBe(isAccepted),
  )

  test('a refused edit changes nothing, also as part of a composite', () => {
    const { session, apply, set, save } = open(table(field('Int') + field('Int', '', 'B')))
    // Valid on its own, so in the composite below the first part succeeds before the second fails
    // on its unknown key. The whole must then leave no trace of the new name.
    const rename = {
      type: 'set-property',
      nodeId: 'f0',
      key: 'Name',
      value: 'C',
      previousValue: 'A',
    } as const
    // The calls run in order on one session, so a refused edit that left something behind would
    // disturb the next. The undo comes last: it finds nothing, which shows that no refused edit
    // was recorded. The new name b clashes with B because names are compared without regard to
    // case.
    const results = [
      set('f0', 'Name', 'b'),
      set('f0', 'Name', 'a b'),
      set('f0', 'Name', 'createdDateTime'),
      set('$element', 'Label', 'x'),
      set('f0', 'BaseType', 'int'),
      apply(makeReorderCommand(session, 'f0', 2)),
      applyDesignerCommand(session, { type: 'composite', commands: [rename, { ...rename, key: 'Other' }] }),
      undoDesignerCommand(session),
    ]
    expect(results.map((result) => result.ok || result.reason)).toEqual([
      'duplicate name "b"',
      '"a b" is not a valid X++ identifier',
      '"CreatedDateTime" is a system field, which a table has if its property CreatedDateTime is Yes',
      'unknown node "$element"',
      'BaseType is only editable on an EDT designer',
      'reorder index 2 is out of range',
      'property "Other" has no descriptor for this node',
      'nothing to undo',
    ])
    expect(save()).toBe(session.sourceText)
  })
})

test('new enum elements get free names and values, and new children their place in the order', () => {
  // The text uses the tag EnumValues, so new elements must be written as AxEnumValue to match it.
  const { session, apply, set, save } = open('<AxEnum><Name>E</Name><EnumValues /></AxEnum>')
  apply(makeAddNodeCommand(session))
  apply(makeAddNodeCommand(session))
  // The third element takes the highest value plus one: after 7 it gets 8. The first is saved
  // without a Value.
  set('new2', 'Value', 7)
  apply(makeAddNodeCommand(session))
  // This one edit also writes UseEnumValue as No, and the expected XML has it ahead of the values,
  // with IsExtensible after them.
  set('$element', 'IsExtensible', true)
  const values = [
    'NewElement</Name>',
    'NewElement1</Name><Value>7</Value>',
    'NewElement2</Name><Value>8</Value>',
  ]
  const list = values.map((value) => `<AxEnumValue><Name>${value}</AxEnumValue>`).join('')
  expect(save()).toBe(
    `<AxEnum><Name>E</Name><UseEnumValue>No</UseEnumValue><EnumValues>${list}</EnumValues><IsExtensible>true</IsExtensible></AxEnum>`,
  )
  set('new3', 'Value', 7)
  expect(validateDesigner(session)).toMatchObject([{ code: 'duplicate-element-value', nodeId: 'new3' }])
  // The setting itself is accepted. It is validation that rejects the combination, so the problem
  // shows up when saving.
  set('$element', 'UseEnumValue', true)
  expect(save()).toContain('"Use enum value" must be off in the extensible enum "E"')
})

test('an EDT gets another base type with its properties, and cannot extend itself', () => {
  const { session, set, save } = open(`<AxEdt ${XMLNS} i:type="AxEdtFuture"><Name>D</Name></AxEdt>`)
  // Builds the inspector anew on each call, so it reflects the current base type. While the type
  // is unknown, StringSize is offered; for real it is not.
  const hasSize = () => JSON.stringify(buildDesignerInspector(session, '$element')).includes('StringSize')
  expect(hasSize()).toBe(true)
  expect(validateDesigner(session)).toMatchObject([{ code: 'unknown-base-type' }])
  set('$element', 'BaseType', 'real')
  expect(save()).toBe(session.sourceText.replace('Future', 'Real'))
  expect(hasSize()).toBe(false)
  // The edit is accepted and the save refuses it. The count is one because the unknown base type
  // was there at opening.
  set('$element', 'Extends', 'D')
  expect(save()).toBe('1 new validation error(s) block saving: EDT "D" cannot extend itself.')
})

test('an EDT loses the properties of its old base type', () => {
  const edt = (type: string, body = '') =>
    `<AxEdt ${XMLNS} i:type="AxEdt${type}"><Name>D</Name><Label>L</Label>${body}</AxEdt>`
  // Changing to real drops EnumType but keeps Label, which both types have. Going back to enum
  // does not revive the old enum, so saving is blocked until one is chosen.
  const { set, save } = open(edt('Enum', '<EnumType>NoYes</EnumType>'))
  set('$element', 'BaseType', 'real')
  expect(save()).toBe(edt('Real'))
  set('$element', 'BaseType', 'enum')
  expect(save()).toContain('EDT "D" has the base type enum, but names no enum.')
  set('$element', 'EnumType', 'Color')
  expect(save()).toBe(edt('Enum', '<EnumType>Color</EnumType>'))
})

describe('random edits', () => {
  const samples = join(import.meta.dirname, '../../../../samples')
  // Paths are matched with either separator, and line ends are reduced to LF, so each format below
  // starts from the same text.
  const sampleTexts = readdirSync(samples, { recursive: true, encoding: 'utf8' })
    .filter((path) => /Ax(Table|Enum|Edt)[/\\].*\.xml$/.test(path))
    .map((path) => readFileSync(join(samples, path), 'utf8').replaceAll('\r\n', '\n'))

  /** The explicit values of every node, except for types, which a save may complete. */
  const valuesOf = ({ session }: ReturnType<typeof open>) =>
    designerNodeIds(session).map((id) =>
      buildDesignerInspector(session, id)!
        .sections.flatMap(({ rows }) => rows)
        .filter(({ property }) => property.key !== 'EnumType')
        .map(({ value }) => (value === '' ? undefined : value)),
    )

  // Results are ignored by the caller, so refused actions are fine, such as removing the root of
  // an enum. Half of the picks are property edits, as set is listed four times out of eight.
  function editRandomly({ session, apply, set }: ReturnType<typeof open>, random: () => number) {
    const pick = <T>(items: readonly T[]) => items[Math.floor(random() * items.length)]!
    // With no nodes, pick yields undefined, so adding is the one action left. Its index is then
    // -1, which addNode clamps.
    const ids = designerNodeIds(session)
    const id = pick(ids)
    const action =
      ids.length === 0 ? 'add' : pick(['add', 'remove', 'reorder', 'undo', 'set', 'set', 'set', 'set'])
    if (action === 'add') return apply(makeAddNodeCommand(session, ids.indexOf(id)))
    if (action === 'remove') return apply(makeRemoveNodeCommand(session, id))
    if (action === 'reorder') return apply(makeReorderCommand(session, id, ids.indexOf(pick(ids))))
    if (action === 'undo') return undoDesignerCommand(session)
    const { key, kind, options } = pick(pick(buildDesignerInspector(session, id)!.sections).rows).property
    // Includes values that may be refused, such as 0, and a text with markup characters, a line
    // break and a non-ASCII letter to test escaping. Picking undefined clears the property.
    const values =
      kind === 'boolean' ? [true, false] : kind === 'number' ? [0, 12] : ['Stamp', 'Status', 'a<&"\nü', '']
    return set(id, key, pick([undefined, ...(options ?? values)]))
  }

  test.each([
    ['LF', (text: string) => text],
    ['CR LF and a byte-order mark', (text: string) => `\uFEFF${text.replaceAll('\n', '\r\n')}`],
  ])('are saved, undone and redone in files with %s', (_format, convert) => {
    // One generator runs through all the texts of a format, so a failing text tried alone would
    // get different edits.
    const random = createRandom(15)
    // The six awkward texts are each run 20 times, which makes 120 runs, while a sample file is
    // used once.
    for (const text of [...sampleTexts, ...Array(20).fill(AWKWARD).flat()].map(convert)) {
      const designer = open(text)
      const { session, save } = designer
      expect(save()).toBe(text)
      for (let step = 0; step < 15; step++) editRandomly(designer, random)

      const edited = save()
      // After random edits the save may be refused, and then edited holds the reason instead of
      // XML. Reopening makes no sense in that case, but undo and redo are still compared.
      if (serializeDesigner(session).ok) {
        expect(valuesOf(open(edited))).toEqual(valuesOf(designer))
        expect(edited).not.toMatch(text.includes('\r\n') ? /[^\r]\n/ : /\r/)
      }
      // The depth is counted because refused edits add nothing and random undos shorten the stack.
      // Redoing exactly as many steps matters too: commands undone during the random phase may
      // still be waiting, and one more redo would go past the edited state.
      const depth = session.undoStack.length
      for (let step = 0; step < depth; step++) unwrap(undoDesignerCommand(session))
      expect(save()).toBe(text)
      for (let step = 0; step < depth; step++) unwrap(redoDesignerCommand(session))
      expect(save()).toBe(edited)
    }
  })
})
