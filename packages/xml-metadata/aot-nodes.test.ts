/*
 * Checks how parsed XML is flattened into a node list with parent indexes and lines, and which
 * texts the parser turns down.
 */
import { expect, test } from 'vitest'
import { extractAotNodes, parseAotXml } from './index'

test('nodes come in document order with parent, properties and line', () => {
  const text = `<AxTable>
	<Name>T</Name>
	<Label>${'x'.repeat(300)}</Label>
	<!-- <Method> -->
	<SourceCode><Methods>
		<Method />
		<Method><Name>m</Name><Source><![CDATA[
<Method>
]]></Source></Method>
	</Methods></SourceCode>
	<Fields>
		<AxTableField i:type="AxTableFieldInt"><Name>F</Name><Visible>No</Visible><Help></Help></AxTableField>
	</Fields>
	<Relations>
		<AxTableRelation><Name></Name><Constraints><AxConstraint><Name>C</Name></AxConstraint></Constraints></AxTableRelation>
	</Relations>
</AxTable>`
  const document = parseAotXml(text)!
  // The label of 300 characters is cut to 256, and the empty Help leaves no property. The relation
  // has an empty name and is no node, so "C" gets the table at index 0 as its parent.
  const nodes = [
    { tag: 'AxTable', name: 'T', parentIndex: -1, properties: { Label: 'x'.repeat(256) }, line: 1 },
    { tag: 'Method', name: 'm', parentIndex: 0, properties: {}, line: 7 },
    {
      tag: 'AxTableField',
      name: 'F',
      parentIndex: 0,
      properties: { '@i:type': 'AxTableFieldInt', Visible: 'No' },
      line: 12,
    },
    { tag: 'AxConstraint', name: 'C', parentIndex: 0, properties: {}, line: 15 },
  ]
  expect(extractAotNodes(document, text)).toEqual(nodes)
  expect(extractAotNodes(document)).toEqual(nodes.map(({ line: _, ...node }) => node))
})

// In turn: no root, an empty root, two roots, and an end tag that doesn't match.
test.each(['', '<a/>', '<a><b/></a><c/>', '<a><b></a>'])('%j has no nodes', (text) => {
  expect(parseAotXml(text)).toBeNull()
})
