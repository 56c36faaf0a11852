/*
 * Parses small forms and checks the tree of their controls and the name that the design gets.
 */
import { expect, test } from 'vitest'
import { extractFormStructure } from './index'
import { parseXml } from './object-tree'

test('a form gives the tree of its controls', () => {
  // The design has no name of its own and takes the form's, "F". The action pane has no `i:type`,
  // so its type is built from `Type`: "AxForm" + "ActionPane" + "Control". "X" isn't an extension
  // with a type name, which leaves "Q" an `AxFormControl`.
  const text = `<AxForm><Name>F</Name><Design><Caption xmlns="">C</Caption><Controls xmlns="">
    <AxFormControl i:type="AxFormGridControl"><Name>G</Name><Controls>
      <AxFormControl><Type>ActionPane</Type></AxFormControl>
    </Controls></AxFormControl>
    <AxFormControl><Name>Q</Name><FormControlExtension><Name>X</Name></FormControlExtension></AxFormControl>
  </Controls></Design></AxForm>`
  expect(extractFormStructure(parseXml(text))).toEqual({
    typeName: 'AxFormDesign',
    name: 'F',
    properties: { Caption: 'C' },
    children: [
      {
        typeName: 'AxFormGridControl',
        name: 'G',
        properties: { Name: 'G' },
        children: [{ typeName: 'AxFormActionPaneControl', properties: { Type: 'ActionPane' }, children: [] }],
      },
      { typeName: 'AxFormControl', name: 'Q', properties: { Name: 'Q' }, children: [] },
    ],
  })
})

// The first design of a list counts, and "Design" stands in when neither the design nor the form
// has a name. Without a form or a design the result is null, so `?.` gives undefined.
test.each([
  [
    '<AxForm><Designs><AxFormDesign><Name>A</Name></AxFormDesign><AxFormDesign><Name>B</Name></AxFormDesign></Designs></AxForm>',
    'A',
  ],
  ['<AxForm><Design><Style>x</Style></Design></AxForm>', 'Design'],
  ['<AxForm><Name>F</Name></AxForm>', undefined],
  ['<AxTable><Name>T</Name></AxTable>', undefined],
])('the design of %s is called %s', (text, name) => {
  expect(extractFormStructure(parseXml(text))?.name).toBe(name)
})
