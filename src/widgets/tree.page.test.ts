/*
 * Drives a tree in a browser page: the tests press keys, click or call the tree through
 * `page.evaluate`, then compare the visible rows, written as one string, with the expected ones.
 * One page serves all tests, and before each of them a new tree with the top-level nodes Cars,
 * Bikes and Boat takes the place of the old one. Node callbacks push strings to the global `ran`,
 * and the children of Cars come from the global `cars`, which tests reassign before a branch loads
 * or reloads. Functions given to `page.evaluate` see these globals but not this module's
 * constants, so other values are passed as arguments.
 */
import { beforeEach, expect, test } from 'vitest'
import { openPageWith } from '../testing/open-page-with'
import { pause } from '../testing/pause'
import type * as treeModule from './tree'
import type { Tree, TreeNode } from './tree'

declare const { createTree }: typeof treeModule
declare global {
  var tree: Tree
  var ran: string[]
  /** The children of "Cars", or the error that loading them throws. */
  var cars: string[] | Error
  var nodes: () => TreeNode[]
}

const page = await openPageWith('widgets/tree')

/** The visible rows, indented by their level; the one with the focus in brackets. */
const rows = () =>
  page.evaluate(() =>
    [...tree.element.querySelectorAll<HTMLElement>('[role=treeitem]')]
      .filter((row) => row.checkVisibility())
      .map((row) => {
        // Brackets need the focus on the row itself; while one of its action buttons has it, the
        // row appears without them.
        const text = row === document.activeElement ? `[${row.textContent}]` : row.textContent
        // Levels count from 1, so Cars gets no dash and Audi, at level 2, gets one.
        return '-'.repeat(Number(row.ariaLevel) - 1) + text
      })
      .join(' '),
  )
/**
 * The rows are read once, right after the last key. A test that depends on a slower load has to
 * wait for it before it calls this.
 */
const press = async (...keys: string[]) => {
  for (const key of keys) await page.keyboard.press(key as 'Enter')
  return rows()
}
const show = (subject = 'vehicles') => page.evaluate((subject) => tree.show(subject, nodes()), subject)

beforeEach(() =>
  page.evaluate(() => {
    window.ran = []
    window.cars = ['Audi', 'Fiat', 'Ford']
    const leaf = (label: string): TreeNode => ({
      key: label,
      label,
      activate: () => ran.push(`open ${label}`),
      openMenu: () => ran.push(`menu ${label}`),
      keys: { Delete: () => ran.push(`delete ${label}`) },
    })
    window.nodes = () => [
      {
        key: 'cars',
        label: 'Cars',
        data: { kind: 'car' },
        // Reads `cars` when the branch loads, not when the nodes are built, so a new value takes
        // effect at the next load.
        async children() {
          if (cars instanceof Error) throw cars
          return cars.map(leaf)
        },
      },
      { ...leaf('Bikes'), isListItem: true, children: () => [leaf('Bell')] },
      leaf('Boat'),
    ]
    window.tree = createTree('Vehicles')
    tree.element.style.height = '200px'
    document.querySelector('#dock-left')!.replaceChildren(tree.element)
    tree.show('vehicles', nodes())
    // Key presses go to the focused element, so without this the first `press` of a test would
    // miss the tree.
    tree.focus()
  }),
)

test('arrow keys expand, traverse and collapse branches; typing finds a row', async () => {
  expect(await press('ArrowRight', 'ArrowDown', 'ArrowDown')).toBe('Cars -Audi -[Fiat] -Ford Bikes Boat')
  expect(await press('ArrowLeft', 'ArrowLeft')).toBe('[Cars] Bikes Boat')
  // Home leaves the row that the prefix "bo" had found, so the next "b" starts afresh and finds
  // Bikes, and "bo" then finds Boat. A prefix that went on as "bob" would match nothing.
  expect(await press('b', 'o', 'Home', 'b', 'o')).toBe('Cars Bikes [Boat]')
  expect(await press('ArrowUp', 'ArrowRight', 'ArrowRight')).toBe('Cars Bikes -[Bell] Boat')
  expect(await press('Home')).toBe('[Cars] Bikes -Bell Boat')
  expect(await press('End')).toBe('Cars Bikes -Bell [Boat]')
  await page.evaluate(() => {
    tree.element.tabIndex = 0
    // With the focus on the tree element instead of a row, an arrow key only brings it back to the
    // current row, here Boat.
    tree.element.focus()
  })
  expect(await press('ArrowDown')).toBe('Cars Bikes -Bell [Boat]')
})

test('a space continues the type-ahead prefix; navigation keys reset it', async () => {
  await page.evaluate(() => {
    cars = ['Alfa', 'Alfa Romeo', 'Romeo']
  })
  await press('ArrowRight', 'ArrowDown')
  // The first "a" moves on from Alfa to Alfa Romeo, and the longer prefixes keep matching there.
  // If the space ended the prefix, it would activate the row and "r" would go to Romeo.
  expect(await press('a', 'l', 'f', 'a', 'Space', 'r')).toContain('[Alfa Romeo]')
  // "c" wraps round to Cars itself and ArrowRight enters the open branch at Alfa. "r" then has to
  // start a new prefix, since "cr" would match nothing.
  expect(await press('Home', 'c', 'ArrowRight', 'r')).toContain('[Romeo]')
  expect(await page.evaluate(() => ran)).toEqual([])
})

test('click and Enter activate a node; the chevron only expands it', async () => {
  await press('ArrowDown', 'Enter', 'Delete')
  // Bikes is a plain `li` until it is first opened, whereas Cars has its `details` from the start,
  // so this selector finds the chevron of Bikes.
  await page.click('li > .tree-chevron')
  expect(await rows()).toBe('Cars [Bikes] -Bell Boat')
  await page.click('ul ul li, details li')
  await page.click('summary')
  // Cars has no `openMenu`, so this adds nothing to `ran`; the next click opens the menu of Bikes.
  await page.click('summary', { button: 'right' })
  await page.click('li summary', { button: 'right' })
  expect(await page.evaluate(() => ran)).toEqual(['open Bikes', 'delete Bikes', 'open Bell', 'menu Bikes'])
  expect(await rows()).toBe('Cars -Audi -Fiat -Ford [Bikes] -Bell Boat')
})

test('only Enter and a double click let a document take the focus', async () => {
  await page.evaluate(() => {
    const open = (takesFocus: boolean) => ran.push(takesFocus ? 'text' : 'tree')
    tree.show('files', [{ key: 'file', label: 'File', open }])
    tree.focus()
  })
  await press('Enter', 'Space')
  await page.click('li')
  await page.click('li', { count: 2 })
  // In order: Enter, Space, the single click, then the two clicks of the double click followed by
  // its `dblclick` event.
  expect(await page.evaluate(() => ran)).toEqual(['text', 'tree', 'tree', 'tree', 'tree', 'text'])
})

test('a branch opened by other code loads its children', async () => {
  await page.evaluate(() => {
    tree.element.querySelector<HTMLDetailsElement>('details[data-kind=car]')!.open = true
  })
  await page.waitForFunction(() => tree.element.textContent!.includes('Fiat'))
  expect(await press('ArrowLeft')).toBe('[Cars] Bikes Boat')
})

test('showing the same subject reloads open branches and touches only changed rows', async () => {
  await press('ArrowRight', 'ArrowDown', 'ArrowDown')
  const changes = await page.evaluate(async () => {
    const changes: unknown[] = []
    // An added node is recorded by its text, any other change by its type, so a row that was
    // needlessly removed or rewritten would show up in the list.
    const observer = new MutationObserver((records) =>
      changes.push(...records.map(({ type, addedNodes }) => addedNodes[0]?.textContent ?? type)),
    )
    observer.observe(tree.element, { subtree: true, childList: true, characterData: true })
    cars = ['Audi', 'BMW', 'Fiat', 'Ford']
    tree.show('vehicles', nodes())
    while (!tree.element.textContent!.includes('BMW')) await new Promise(requestAnimationFrame)
    return changes
  })
  expect(changes).toEqual(['BMW'])
  expect(await rows()).toBe('Cars -Audi -BMW -[Fiat] -Ford Bikes Boat')

  await page.evaluate(() => {
    cars = ['Audi', 'Ford']
  })
  await show()
  // Fiat was at index 2 of four children. Only two are left, so the index is capped at 1 and Ford
  // gets the focus.
  expect(await rows()).toBe('Cars -Audi -[Ford] Bikes Boat')
  await show('others')
  expect(await rows()).toBe('[Cars] Bikes Boat')
})

test('goTo focuses a node that loads later, unless the user has selected another', async () => {
  await press('ArrowRight')
  const add = async (name: string) => {
    await page.evaluate((name) => {
      // The path isn't listed yet, so it stays pending until a later `show` reloads the open
      // branch.
      tree.goTo(['cars', name])
      cars = [name, ...(cars as string[])]
    }, name)
  }
  await add('BMW')
  await show()
  expect(await rows()).toBe('Cars -[BMW] -Audi -Fiat -Ford Bikes Boat')
  await add('Kia')
  // Selecting Boat drops the pending path, so Kia is added without taking the focus.
  await press('End')
  await show()
  expect(await rows()).toBe('Cars -Kia -BMW -Audi -Fiat -Ford Bikes [Boat]')
})

test('a load error replaces the children until the branch is reopened', async () => {
  await page.evaluate(() => {
    cars = new Error('no garage')
  })
  expect(await press('ArrowRight')).toBe('[Cars] -no garage Bikes Boat')
  await page.evaluate(() => {
    cars = ['Seat']
  })
  expect(await press('ArrowLeft', 'ArrowRight')).toBe('[Cars] -Seat Bikes Boat')
})

/** Opens a name field, which refuses the name "taken". */
async function promptName(text: string) {
  await page.evaluate((text) => {
    tree.promptName(['cars'], {
      text,
      accept: async (name) => name !== 'taken',
      onAccepted: (name, hasFocus) => ran.push(`${name} ${hasFocus}`),
    })
  }, text)
}
const isAsking = () => page.evaluate(() => document.querySelector('.tree-prompt') !== null)

// The second list is what `ran` holds afterwards: nothing for an unchanged, blank or cancelled
// name, otherwise the trimmed name and whether a key ended the input with the focus back in the
// tree. Tab accepts the name but gives false.
test.each([
  [['Enter'], []],
  [['Backspace', 'Space', 'Enter'], []],
  [['x', 'Escape'], []],
  [['x', 'Space', 'Enter'], ['x true']],
  [['x', 'Tab'], ['x false']],
])('the keys %j in the name field give %j', async (keys, names) => {
  await promptName('Old')
  await press(...keys)
  await expect.poll(isAsking).toBe(false)
  expect(await page.evaluate(() => ran)).toEqual(names)
  expect(await rows()).toMatch(/^\[?Cars\]? -Audi/)
})

test('the name field stays open in an inactive window, and after a refusal', async () => {
  await promptName('Old')
  await page.keyboard.type('take')
  // Sent when another window becomes active; the field keeps the focus.
  await page.evaluate(() => document.activeElement!.dispatchEvent(new FocusEvent('blur')))
  // The line break is typed as Enter and submits "taken", which is refused. Had the blur ended the
  // field, "take" would have been accepted before.
  await page.keyboard.type('n\n')
  await page.keyboard.press('End')
  await page.keyboard.type('2\n')
  await expect.poll(isAsking).toBe(false)
  expect(await page.evaluate(() => ran)).toEqual(['taken2 true'])
})

test('a new name is typed in the place of the old one, whose extension stays unless it is selected', async () => {
  await page.evaluate(() => {
    cars = ['Audi', 'Fiat.txt']
  })
  await press('ArrowRight')
  // `promptName` looks for the old name among the children already listed, so Fiat.txt has to be
  // loaded first.
  await page.waitForFunction(() => tree.element.textContent!.includes('Fiat.txt'))
  await promptName('Fiat.txt')
  const distance = await page.evaluate(() => {
    const row = [...document.querySelectorAll('li')].find(({ textContent }) => textContent === 'Fiat.txt')!
    const top = (element: Element) => element.getBoundingClientRect().top
    return top(document.querySelector('.tree-prompt .row')!) - top(row)
  })
  expect(distance).toBe(0)
  // Only "Fiat", the text before the last dot, is selected, so "x" replaces it and ".txt" stays.
  await press('x', 'Enter')
  await expect.poll(() => page.evaluate(() => ran)).toEqual(['x.txt true'])
})

test('open branches and the selection return after search results were shown', async () => {
  const showFleet = () => page.evaluate(() => tree.show('fleet', nodes(), true))
  await showFleet()
  const before = await press('ArrowRight', 'ArrowDown', 'ArrowDown')
  expect(before).toBe('Cars -Audi -[Fiat] -Ford Bikes Boat')
  await page.evaluate(() => tree.show('search', [{ key: 'Fiat', label: 'Fiat' }]))
  expect(await rows()).toBe('[Fiat]')
  await showFleet()
  // `returns` was true for this subject, so its rows, selection and scroll position were kept
  // while the search was shown.
  expect(await rows()).toBe(before)
})

test('of ten thousand rows, the last one comes into view and stays there in a lower tree', async () => {
  await page.evaluate(() => {
    cars = Array.from({ length: 10_000 }, (_, index) => `Car ${index}`)
  })
  await press('ArrowRight')
  await page.waitForFunction(() => tree.element.querySelectorAll('li').length > 10_000)
  // End goes to Boat, and two steps up lead past Bikes to the last car.
  await press('End', 'ArrowUp', 'ArrowUp')
  const seen = () =>
    page.evaluate(() => {
      const { top, bottom } = document.activeElement!.getBoundingClientRect()
      const box = tree.element.getBoundingClientRect()
      return [document.activeElement!.textContent, top >= box.top && bottom <= box.bottom]
    })
  expect(await seen()).toEqual(['Car 9999', true])
  await page.evaluate(() => {
    tree.element.style.height = '100px'
  })
  // The tree scrolls the row back into view from a `ResizeObserver`, which runs after the height
  // has changed, hence the polling.
  await expect.poll(seen).toEqual(['Car 9999', true])
})

test('row actions work by keyboard and mouse without activating the row, and survive an update', async () => {
  const showBoat = (detail: string) =>
    page.evaluate((detail) => {
      const actions = ['↑', '✕'].map((glyph) => ({
        icon: { glyph },
        tooltip: glyph,
        run: () => ran.push(`${glyph} ${detail}`),
      }))
      tree.show('boats', [
        { key: 'boat', label: 'Boat', detail, actions, children: () => [], activate: () => ran.push('open') },
      ])
    }, detail)
  await showBoat('old')
  await press('Tab', 'Tab', 'Enter')
  // The changed detail rebuilds the row's content with new buttons. The focus has to move to the
  // new ✕ button, so that Space runs the new callback.
  await showBoat('new')
  await pause(page)
  await press('Space')
  await page.click('.row-actions button')
  expect(await page.evaluate(() => ran)).toEqual(['✕ old', '✕ new', '↑ new'])
  expect(await rows()).toBe('Boat new↑✕')
  // The row is also a branch with an `activate` handler; neither may react to its buttons.
  expect(await page.$('.tree details[open]')).toBeNull()
})
