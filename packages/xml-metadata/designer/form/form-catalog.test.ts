/*
 * Checks the form designer's tables of widgets, patterns and property order against each other.
 * Small forms are built as XML from shared control fixtures, then parsed and reduced to the
 * structure that both the pattern checks and the wireframe take as input. The expected lists are
 * compared in order, so a change in the order of diagnostics or keys fails a test just as a
 * missing entry does.
 */
import { control, extensionControl, formXml, type Lines } from '@tarn-forge/testing/form-fixtures'
import { expect, test } from 'vitest'
import { listedChildren } from '../../child-order'
import { extractFormStructure } from '../../form-structure'
import { parseXml } from '../../object-tree'
import { createRawRecord } from './control-types'
import { orderControlPropertyMap, orderDesignPropertyMap } from './form-order'
import { getFormPattern } from './form-patterns'
import { buildFormPreview } from './form-preview'
import { AX_FORM_WIDGETS } from './form-widgets'
import { validateFormPattern } from './pattern-checks'

const PANE = control('ActionPane', 'Pane')
const GRID = control('Grid', 'Grid')
const FILTER = extensionControl('Filter', 'QuickFilterControl')
const COMMIT = control('ButtonGroup', 'Commit', {
  own: { Style: 'DialogCommitContainer' },
  children: [control('CommandButton', 'OK')],
})
/**
 * Nesting the commit group here gives it the path `Content/Commit`, and lets this one control meet
 * all of the Dialog pattern's control checks.
 */
const CONTENT = control('Group', 'Content', { own: { Style: 'DialogContent' }, children: [COMMIT] })

function structure(controls: Lines[], Style = '') {
  return extractFormStructure(parseXml(formXml(controls, { Style })))!
}

// The three exceptions have no entry of their own among the control types: `QuickFilter` and
// `Part` are written as the plain `AxFormControl` with an extension name, and `Table` is a data
// source.
test('every control widget is written as a type that the platform has', () => {
  const unknown = AX_FORM_WIDGETS.filter(
    ({ typeKey }) => !listedChildren('AxFormControl', createRawRecord(typeKey).originalType),
  )
  expect(unknown.map(({ typeKey }) => typeKey)).toEqual(['QuickFilter', 'Part', 'Table'])
})

// Each row holds the pattern, the controls, the design's style and the expected diagnostics. An
// entry without "at" is reported on the form itself.
test.each<[string, Lines[], string, string[]]>([
  ['Dialog', [CONTENT], 'Dialog', []],
  ['Dialog', [], '', ['commit-container', 'commit-button', 'style', 'content-group']],
  ['SimpleList', [], '', ['grid', 'custom-filter-group', 'action-pane']],
  ['DetailsMaster', [], '', ['grid', 'action-pane', 'details-container']],
  ['DetailsMaster', [PANE, GRID, CONTENT], '', []],
  ['ListPage', [PANE, FILTER, GRID], '', []],
  [
    'ListPage',
    [extensionControl('Tile', 'TileButtonControl'), GRID, GRID],
    '',
    ['action-pane', 'grid at Grid', 'quick-filter'],
  ],
  ['LookupGridOnly', [PANE], 'lookup', ['grid', 'no-action-pane at Pane', 'style']],
  [
    'WorkspaceOperational',
    [CONTENT],
    '',
    ['panorama-sections', 'no-commit-container at Content/Commit', 'style'],
  ],
])('pattern %s, case %#', (id, controls, style, expected) => {
  const diagnostics = validateFormPattern(getFormPattern(id)!, structure(controls, style))
  // Shortens a diagnostic to the third part of its code and its path below the form:
  // `Demo/Content/Commit` becomes " at Content/Commit", while `Demo` alone becomes nothing.
  expect(
    diagnostics.map(
      ({ code, nodePath }) =>
        code.split('/')[2] + nodePath.replace(/^Demo(\/)?/, (_, slash) => (slash ? ' at ' : '')),
    ),
  ).toEqual(expected)
})

test('the wireframe gives each control the box of its role', () => {
  const preview = buildFormPreview(
    structure([PANE, FILTER, GRID, CONTENT, control('Group', 'Empty')]),
    getFormPattern('ListPage'),
  )
  // Index 3 is `Content`, so its commit group comes last in the list, after `Empty`.
  const boxes = [preview, ...preview.children, ...preview.children[3]!.children]
  expect(boxes.map(({ kind, label }) => `${kind}: ${label}`)).toEqual([
    'form: List Page form (Demo)',
    'action-pane: Action pane (Pane)',
    'filter: Quick filter (Filter)',
    'content: Grid (Grid)',
    'content: Group (Content)',
    'control: Group (Empty)',
    'footer: Commit buttons (Commit)',
  ])
})

test('properties are ordered around the extension and the child controls', () => {
  const group = { Style: '', Columns: '', Visible: '', Controls: '', Caption: '', Type: '' }
  expect(Object.keys(orderControlPropertyMap('Group', group)).join(' ')).toBe(
    'Type Visible Controls Columns Caption Style',
  )
  expect(Object.keys(orderControlPropertyMap('Int64', { Label: '', Visible: '' }))).toEqual([
    'Visible',
    'Label',
  ])
  // Attributes have to come first and the text last, wherever they stood in the input.
  const element = { '#text': '', DataField: '', FormControlExtension: '', Type: '', Name: '', '@_xmlns': '' }
  expect(Object.keys(orderControlPropertyMap('String', element)).join(' ')).toBe(
    '@_xmlns Name Type FormControlExtension DataField #text',
  )
  // Unlike in a group, where `Columns` follows `Controls`, the design's child controls come after
  // all its properties here.
  expect(
    Object.keys(orderDesignPropertyMap({ Controls: '', Zoom: '', Style: '', Caption: '' })).join(' '),
  ).toBe('Caption Style Zoom Controls')
})
