/*
 * Checks the ranks from childOrder by sorting reversed child lists and comparing the result with
 * the expected order.
 */
import { expect, test } from 'vitest'
import { childOrder } from './child-order'
import CHILDREN from './child-order.json'

function sorted(kind: string, children: string[]): string[] {
  const [tag, type] = kind.split(':')
  const order = childOrder(tag!, type)!
  // The sort is stable, so children of equal rank would keep their given order; reversing the list
  // first makes such a tie show up as a failure. With holdsElements false, an unlisted child is
  // ranked among the simple properties and not among the lists.
  return children.toReversed().toSorted((a, b) => order.rank(a, false) - order.rank(b, false))
}

test("a kind's own order is never disturbed by the other types of its family", () => {
  // Children taken over from sibling types are inserted between a kind's own, so the own list must
  // come back unchanged. The second argument of expect names the kind that fails.
  for (const [kind, list] of Object.entries(CHILDREN))
    expect(sorted(kind, list.split(' ')).join(' '), kind).toBe(list)
})

test.each([
  ['AxTable', 'Name CountryRegionCodes Label CacheLookup Fields'],
  ['AxTableField:AxTableFieldString', 'Name Visible StringSize'],
  ['AxQuerySimpleRootDataSource', 'Name FirstOnly Table Fields'],
  ['FormControl:AxFormButtonGroupControl', 'Name Controls Columns Caption'],
  // Seen only on other types of the family.
  ['AxEdt:AxEdtGuid', 'Name DisplayLength Extends IsObsolete Label ReferenceTable ArrayElements'],
  [
    'AxFormControl:AxFormGuidControl',
    'Name Enabled Type Visible Width FormControlExtension DataMethod Label',
  ],
  // Unknown or missing type.
  ['AxFormControl:AxFormFutureControl', 'Name HelpText Type Visible FormControlExtension DataField'],
  ['AxEdt', 'Name Label ArrayElements StringSize'],
  // Unknown properties.
  ['AxTable', 'Name Label CacheLookup Future TableType DeleteActions'],
  ['Design', 'Caption Future Style Controls'],
])('%s: %s', (kind, list) => expect(sorted(kind, list.split(' ')).join(' ')).toBe(list))
