/*
 * Checks how long names are shortened in the rows of a narrow tree. The style sheet draws the
 * shortened name while the DOM keeps the whole one, so `compare` can't read the result as text. It
 * works out the expected text by measuring, takes a picture of the row, puts that text in place of
 * the label and compares a second picture with the first.
 */
import { expect, test } from 'vitest'
import { openPageWith } from '../testing/open-page-with'
import type * as treeModule from './tree'

declare const { createTree }: typeof treeModule

const page = await openPageWith('widgets/tree')

/** Shows a name in a tree of this width, next to the shortened text that it should look like. */
async function compare(name: string, end: string, width: number) {
  const shown = await page.evaluate(
    (name, end, width) => {
      const tree = createTree('Names')
      tree.element.style.width = `${width}px`
      tree.show('names', [{ key: name, label: name, tooltip: 'a note' }])
      document.querySelector('#dock-left')!.replaceChildren(tree.element)
      const row = tree.element.querySelector<HTMLElement>('.row')!
      const expected = document.createElement('span')
      const room = row.clientWidth - Number.parseFloat(getComputedStyle(row).paddingLeft) - 10
      row.after(expected)
      expected.style.whiteSpace = 'pre'
      expected.textContent = name
      // The whole name is tried first, so `end` plays no part if that fits. Otherwise each step
      // cuts one more character in front of the ellipsis.
      for (let length = name.length; expected.getBoundingClientRect().width > room; length--)
        expected.textContent = `${name.slice(0, length)}…${end}`
      const text = expected.textContent
      expected.remove()
      return { text, tooltip: row.title, content: row.textContent }
    },
    name,
    end,
    width,
  )
  const picture = async () => (await page.$('.tree .row'))!.screenshot({ encoding: 'base64' })
  const actual = await picture()
  await page.$eval(
    '.tree .row > span',
    (label, text) => {
      label.replaceWith(Object.assign(document.createElement('span'), { textContent: text }))
    },
    shown.text,
  )
  return { ...shown, looksRight: actual === (await picture()) }
}

// The patterns leave the cut open, as it depends on the measured width. Both ends have 14
// characters, the length that `rowLabel` keeps of these names.
test.each([
  ['DemoFleetEventHandlers', 'ntHandlers', 'DemoFleetEventHandlers', 250],
  ['DemoRentalAgreementLineServiceContract', 'erviceContract', /^Demo.*…erviceContract$/, 220],
  ['Copy of the "first" report - final.xml', 'rt - final.xml', /^Copy.*…rt - final.xml$/, 221],
])('%s keeps its end, and is whole in the tooltip', async (name, end, text, width) => {
  // The tooltip goes by the name's length, not the row's width: 22 characters are more than 14 +
  // 2, so even the first name is repeated there.
  expect(await compare(name, end, width)).toEqual({
    text: typeof text === 'string' ? text : expect.stringMatching(text),
    tooltip: `${name}\na note`,
    content: name,
    looksRight: true,
  })
})

test("an element's name is shortened before that of its member", async () => {
  const isWhole = await page.evaluate(() => {
    const tree = createTree('Names')
    tree.element.style.width = '260px'
    const label = 'DemoRentalAgreementLineServiceContract › updateTotals'
    tree.show('names', [{ key: 'member', label }])
    document.querySelector('#dock-left')!.replaceChildren(tree.element)
    // The element's name comes first, then the member's. "updateTotals" has 12 characters, which
    // is within 10 + 2, so it gets no ellipsis handling.
    const names = [...tree.element.querySelectorAll('.row-text-member .row-text')]
    return names.map(({ scrollWidth, clientWidth }) => scrollWidth <= clientWidth)
  })
  expect(isWhole).toEqual([false, true])
})
