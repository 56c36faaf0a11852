/*
 * Drives editor groups in a browser page: the groups and Monaco are put on the page's `window`,
 * and tests act on them with `page.evaluate` or with real mouse and keyboard input. Tests mostly
 * compare `shown()`, which sums up tabs and text in strings. All tests share one page, so
 * `beforeEach` rebuilds the same start: one group with ann, bob and cid, where cid is active and
 * its editor has the focus. Other state that a test changes, such as the open folders or the Find
 * box, has to be restored by that test.
 */
import { beforeEach, expect, test } from 'vitest'
import { openPageWith } from '../testing/open-page-with'
import { pause } from '../testing/pause'
import type * as codeEditor from './code-editor'
import type * as editorGroupsModule from './editor-groups'

/**
 * Declared for the type checker alone: functions given to `page.evaluate` run in the page, where
 * this name must be a global.
 */
declare const { createEditorGroups }: typeof editorGroupsModule
declare global {
  var monaco: typeof codeEditor
  var groups: editorGroupsModule.EditorGroups
  /** The documents that the user was asked about. */
  var asked: string[]
}

const page = await openPageWith('editor/editor-groups')
// Passed as a string so that the page itself resolves the import; the test runner would rewrite an
// `import()` inside a function.
await page.evaluate(`import('/editor/code-editor.ts').then((all) => { window.monaco = all })`)
await page.evaluate(() => {
  window.groups = createEditorGroups(document.getElementById('dock-center')!, monaco)
})

beforeEach(async () => {
  await page.evaluate(() => {
    // Comes first because it moves the second group's tabs to the first and makes that one active,
    // so that the loop below closes them all. Does nothing if there is one group.
    groups.closeGroup(2)
    const { tabs } = groups.activeGroup()
    for (const uri of tabs.uris()) tabs.close(uri)
    window.asked = []
    // `push` returns the new length: the first question gets 1 < 2, so the tab closes, and from
    // the second one on the tab is kept.
    groups.beforeUserClose = async (uri) => asked.push(uri) < 2
    for (const name of ['ann', 'bob', 'cid'])
      groups.openInActiveGroup(`file:///${name}.xpp`, name, `// ${name}`, 'xpp')
  })
})

/** Describes each group: its tabs (active in capitals, dirty with "*"), then the editor's text. */
const shown = () =>
  page.evaluate(() =>
    groups.groups().map(({ tabsEl, editor }) => {
      // For example "ann bob CID* | new // cid". Labels must be in lower case for the active one
      // to stand out.
      const tabs = [...tabsEl.querySelectorAll('.editor-tab')].map((tab) => {
        const label = tab.querySelector('.editor-tab-label')!.textContent!
        const mark = tab.classList.contains('dirty') ? '*' : ''
        return (tab.classList.contains('active') ? label.toUpperCase() : label) + mark
      })
      // An editor without a model counts as empty text, so a group without tabs gives " | ".
      return `${tabs.join(' ')} | ${editor.getModel()?.getValue() ?? ''}`
    }),
  )
const tab = (name: string, group = 1) => `[data-group-id="${group}"] [data-uri="file:///${name}.xpp"]`
/**
 * Sets the marker directly and leaves the text as it is.
 */
const markDirty = (...names: string[]) =>
  page.evaluate((names) => {
    for (const name of names) groups.setDirty(`file:///${name}.xpp`, true)
  }, names)

/**
 * Drops at `fraction` of the target's width: 0.2 is in its left part, 0.8 in its right part.
 */
async function drag(from: string, to: string, fraction: number) {
  const start = (await (await page.$(from))!.boundingBox())!
  const end = (await (await page.$(to))!.boundingBox())!
  // Grabs near the left edge, or in the middle of a tab narrower than 40 pixels, to keep away from
  // the close button.
  await page.mouse.move(start.x + Math.min(20, start.width / 2), start.y + 15)
  await page.mouse.down()
  await page.mouse.move(end.x + end.width * fraction, end.y + 15, { steps: 5 })
  await page.mouse.up()
}

test('a document that opens later leaves the focus in the Find box', async () => {
  await page.evaluate(() => groups.runAction('actions.find'))
  await page.waitForSelector('.find-widget.visible textarea:focus')
  // The last argument, `takesFocus`, is false, so the element that had the focus before gets it
  // back.
  await page.evaluate(() => groups.openInActiveGroup('file:///dan.xpp', 'dan', '// dan', 'xpp', false))
  await page.keyboard.type('term')
  expect(await page.$eval('.find-widget textarea', (box) => (box as HTMLTextAreaElement).value)).toBe('term')
  expect(await shown()).toEqual(['ann bob cid DAN | // dan'])
  // Closes the Find box, which would otherwise stay open for the next tests.
  await page.keyboard.press('Escape')
})

test('documents of one name show their folder until only one of them is open', async () => {
  const labels = () => page.$$eval('.editor-tab-label', (all) => all.map(({ textContent }) => textContent))
  await page.evaluate(() => {
    for (const folder of ['M/AxTable', 'M/AxForm', 'N/AxForm'])
      groups.openInActiveGroup(`file:///${folder}/bob.xpp`, 'Fleet.xml', '', 'xml')
  })
  // Skips ann, bob and cid. One folder name tells AxTable apart, but the two AxForm documents need
  // their parent folder too.
  expect((await labels()).slice(3)).toEqual([
    'Fleet.xml (AxTable)',
    'Fleet.xml (M/AxForm)',
    'Fleet.xml (N/AxForm)',
  ])
  await page.evaluate(() => groups.setOpenFolders(['/M/']))
  expect((await labels()).slice(3)).toEqual([
    'Fleet.xml (AxTable)',
    'Fleet.xml (AxForm)',
    'Fleet.xml (N/AxForm)',
  ])
  await page.evaluate(() => {
    // `beforeEach` doesn't reset the folders; with "/M/" still set, later documents outside it
    // would show their folders.
    groups.setOpenFolders([])
    for (const folder of ['M', 'N']) groups.activeGroup().tabs.close(`file:///${folder}/AxForm/bob.xpp`)
  })
  expect((await labels()).slice(3)).toEqual(['Fleet.xml'])
})

test('a document that is open already keeps its text, whatever the spelling of its URI', async () => {
  // "%61" is an escaped "a", so this normalizes to the URI of ann. Its tab is activated and the
  // text "other" is ignored.
  await page.evaluate(() => groups.openInActiveGroup('file:///%61nn.xpp', 'ann', 'other', 'xpp'))
  expect(await shown()).toEqual(['ANN bob cid | // ann'])
})

test('both groups share one model, which is disposed with its last tab', async () => {
  await markDirty('cid')
  await page.evaluate(() => groups.splitRight())
  // The split has focused the second editor, with the cursor at the start. The text shows up in
  // both groups because they share the model.
  await page.keyboard.type('new ')
  expect(await shown()).toEqual(['ann bob CID* | new // cid', 'CID* | new // cid'])

  await page.click(`${tab('cid')} .editor-tab-close`)
  expect(await shown()).toEqual(['ann BOB | // bob', 'CID* | new // cid'])
  // Nobody is asked while the other group still shows the document, although it is dirty.
  expect(await page.evaluate(() => asked)).toEqual([])

  await page.click(`${tab('cid', 2)} .editor-tab-close`)
  expect(await shown()).toEqual(['ann BOB | // bob', ' | '])
  // The models of ann and bob remain. The group itself stays open without tabs.
  expect(await page.evaluate(() => monaco.editor.getModels().length)).toBe(2)
})

test('marks in the margin are still drawn after switching tabs', async () => {
  await page.evaluate(() => {
    const glyphMargin = { position: monaco.editor.GlyphMarginLane.Right }
    // The decoration is added to the model, not to the editor, so it survives while the editor
    // shows another document.
    const options = { glyphMarginClassName: 'mark', glyphMargin }
    groups
      .activeEditor()
      .getModel()!
      .deltaDecorations([], [{ range: new monaco.Range(1, 1, 1, 1), options }])
  })
  // The position is compared, not just the presence of the mark, to notice a margin that is laid
  // out differently after the switch.
  const positionOfMark = async () => (await (await page.waitForSelector('.mark'))!.boundingBox())!.x
  const position = await positionOfMark()
  await page.click(tab('bob'))
  await page.waitForSelector('.mark', { hidden: true })
  await page.click(tab('cid'))
  await expect.poll(positionOfMark).toBe(position)
})

test('the right-hand neighbour takes the place of a closed tab', async () => {
  await page.evaluate(() => groups.activeEditor().setSelection(new monaco.Selection(1, 1, 1, 4)))
  // Closing bob activates cid on its right; cid then has no right-hand neighbour, so ann on its
  // left follows.
  await page.click(tab('bob'))
  await page.click(tab('bob'), { button: 'middle' })
  expect(await shown()).toEqual(['ann CID | // cid'])
  await page.click(tab('cid'), { button: 'middle' })
  expect(await shown()).toEqual(['ANN | // ann'])
})

test('quick clicks at one place close the tabs that follow, whatever their widths', async () => {
  await page.evaluate(() => {
    for (const name of ['a much longer name', 'x', 'y', 'z', ...Array(20).keys()])
      groups.openInActiveGroup(`file:///${name}.xpp`, `${name}`, '', 'xpp')
    // Goes back to the first tab, since opening the last document has activated a tab far to the
    // right.
    groups.activeGroup().tabs.activate('file:///ann.xpp')
  })
  // Measured once: all four clicks hit the same spot and must close the long name, x, y and z in
  // turn.
  const { x, y } = (await (await page.$('[data-uri*="much"] .editor-tab-close'))!.boundingBox())!
  for (let click = 0; click < 4; click++) await page.mouse.click(x + 9, y + 9)
  expect(await shown()).toEqual([expect.stringMatching(/^ANN bob cid 0 1 /)])
})

test('after a close button was clicked, the wheel still stops at the last tab', async () => {
  await page.click(`${tab('ann')} .editor-tab-close`)
  await page.mouse.wheel({ deltaY: 500 })
  await pause(page)
  // The two remaining tabs fit into the strip, so there must be nothing to scroll, even with the
  // mouse still over it.
  expect(await page.evaluate(() => groups.activeGroup().tabsEl.scrollLeft)).toBe(0)
})

test('the active tab stays in view when the tabs get their own widths back', async () => {
  await page.evaluate(() => {
    for (const name of [...Array(20).keys(), 'x', 'a much longer name', 'last'])
      groups.openInActiveGroup(`file:///${name}.xpp`, `${name}`, '', 'xpp')
  })
  // The mouse stays over the strip, where the tab with the long name now follows. The widths are
  // restored once the mouse leaves it below.
  await page.click(`${tab('x')} .editor-tab-close`)
  for (const deltaY of [-500, 500]) {
    await page.mouse.wheel({ deltaY })
    await pause(page)
  }
  await page.mouse.move(300, 300)
  await pause(page)
  const hidden = await page.evaluate(() => {
    const { scrollWidth, scrollLeft, clientWidth } = groups.activeGroup().tabsEl
    return scrollWidth - scrollLeft - clientWidth
  })
  // The last tab is active, so nothing may be hidden to the right of the view. `scrollLeft` can be
  // fractional, hence the tolerance of one pixel.
  expect(hidden).toBeLessThan(1)
})

test('Close All asks about each dirty document and stops at the first one that is kept', async () => {
  await markDirty('ann', 'bob')
  await page.click(tab('cid'), { button: 'right' })
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  expect(await page.evaluate(() => asked)).toEqual(['file:///ann.xpp', 'file:///bob.xpp'])
  // The answer for ann is yes and for bob no. cid stays open although it isn't dirty, because
  // closing has stopped at bob.
  expect(await shown()).toEqual(['bob* CID | // cid'])
})

test('tabs are dragged within their group and to the other one', async () => {
  await drag(tab('ann'), tab('cid'), 0.8)
  await expect.poll(shown).toEqual(['bob CID ann | // cid'])
  await page.evaluate(() => groups.splitRight())
  await pause(page)
  await drag(tab('bob'), tab('cid', 2), 0.2)
  await expect.poll(shown).toEqual(['CID ann | // cid', 'BOB cid | // bob'])
  // The second group has a tab for cid already, so this drop changes nothing.
  await drag(tab('cid'), tab('bob', 2), 0.2)
  await expect.poll(shown).toEqual(['CID ann | // cid', 'BOB cid | // bob'])
})

test('clicking a tab focuses its editor and restores the cursor', async () => {
  // Puts the cursor behind "// cid"; the "!" lands there only if the cursor survives the visit to
  // ann.
  await page.keyboard.press('End')
  await page.click(tab('ann'))
  await page.click(tab('cid'))
  await page.keyboard.type('!')
  expect(await shown()).toEqual(['ann bob CID | // cid!'])
})

test('tabs can be switched and closed with the keyboard', async () => {
  await page.focus(tab('cid'))
  await page.keyboard.press('ArrowLeft')
  await page.keyboard.press('Delete')
  await expect.poll(shown).toEqual(['ann CID | // cid'])
  // The focus is on cid after bob was closed, so this reaches ann. Enter then moves the focus into
  // the editor.
  await page.keyboard.press('ArrowLeft')
  await page.keyboard.press('Enter')
  await page.keyboard.type('!')
  expect(await shown()).toEqual(['ANN cid | !// ann'])
})

test('closing the second group moves its tabs to the first; groups have a minimum width', async () => {
  await page.evaluate(() => groups.splitRight())
  // Asks for less than the minimum, as the activity bar's left edge is the target; the sash stops
  // at 200 pixels.
  await drag('.editor-sash-v', '#activity-bar', 0)
  const widths = await page.$$eval('.editor-group', (all) =>
    all.map((group) => (group as HTMLElement).offsetWidth),
  )
  expect(widths[0]).toBe(200)

  await page.evaluate(() => groups.openInActiveGroup('untitled:d', 'd', '// d', 'xpp'))
  await page.click('[title="Close Editor Group"]')
  // cid was open in both groups but gets no second tab; d moves over and stays active.
  expect(await shown()).toEqual(['ann bob cid D | // d'])
})

test('the document in use stays in front, with its cursor, when its tab moves or a group closes', async () => {
  await page.evaluate(() => {
    groups.splitRight()
    groups.moveTabToGroup('file:///bob.xpp', 2)
  })
  await page.keyboard.press('End')
  await page.evaluate(() => groups.moveTabToGroup('file:///bob.xpp', 1))
  await page.keyboard.type('!')
  expect(await shown()).toEqual(['ann cid BOB | // bob!', 'CID | // cid'])
  await page.click('[title="Close Editor Group"]')
  await page.keyboard.type('?')
  expect(await shown()).toEqual(['ann cid BOB | // bob!?'])

  await page.evaluate(() => groups.splitRight())
  // Moves the cursor in the second group alone. The first one has it at the end, so the "1" at the
  // start shows that the view was taken over.
  await page.keyboard.press('Home')
  await page.evaluate(() => groups.closeGroup(2))
  await page.keyboard.type('1')
  expect(await shown()).toEqual(['ann cid BOB | 1// bob!?'])
})

test('closing the last tab of the second group focuses the button that closes the group', async () => {
  await page.evaluate(() => {
    groups.splitRight()
    const { tabs } = groups.activeGroup()
    tabs.close(tabs.activeUri()!)
  })
  expect(await page.evaluate(() => document.activeElement?.className)).toContain('editor-group-close')
})

test("the second group's close button does not cover the close button of an overflowing tab", async () => {
  await page.evaluate(() => {
    groups.splitRight()
    for (let index = 0; index < 12; index++)
      groups.openInActiveGroup(`file:///t${index}.xpp`, `LongName${index}`, '', 'xpp')
  })
  await page.click(`${tab('t11', 2)} .editor-tab-close`)
  // If the click had hit the group's button, there would be no second group and this would be
  // undefined.
  expect(await page.evaluate(() => groups.groups()[1]?.tabs.activeUri())).toBe('file:///t10.xpp')
})

test('brackets are matched and lines drawn in full unless too much text in long lines can be visible', async () => {
  const options = await page.evaluate(() => {
    const { matchBrackets, stopRenderingLineAfter } = monaco.editor.EditorOption
    const { editor } = groups.activeGroup()
    const read = () => [editor.getOption(matchBrackets), editor.getOption(stopRenderingLineAfter)]
    const longLines = (count: number) => `${'a()'.repeat(1000)}\n`.repeat(count)
    // 100 lines of 3,000 characters, each followed by 50 empty ones: as much long text as
    // `longLines(100)`, but little of it is visible at once.
    const scattered = `${longLines(1)}${'\n'.repeat(50)}`.repeat(100)
    const opened = ['a()'.repeat(20_000), scattered, longLines(100), longLines(5)].map((text, index) => {
      groups.openInActiveGroup(`file:///${index}.xpp`, 'a', text, 'xpp')
      // Read before the next document opens, since one editor shows them all and its options
      // change with the text.
      return read()
    })
    editor.trigger('test', 'type', { text: longLines(100) })
    const pasted = read()
    // Column 2000 lies beyond the 1,000 characters drawn so far, so the limit returns to 10,000
    // while bracket matching stays off.
    editor.setPosition({ lineNumber: 1, column: 2000 })
    return [...opened, pasted, read()]
  })
  const full = ['always', 10_000]
  expect(options).toEqual([full, full, ['never', 1000], full, ['never', 1000], ['never', 10_000]])
})
