/*
 * Checks the log view in a browser page: that its text stays complete however it is cut into
 * chunks and blocks, and that its scroll position follows the end until the user leaves it. The
 * tests read the blocks from the first child of the log's element.
 */
import { expect, test } from 'vitest'
import { openPageWith } from '../testing/open-page-with'
import type * as logView from './log-view'

declare const { createLogView }: typeof logView

const page = await openPageWith('widgets/log-view')

// Chunks of 7 cut through lines and tags, while 1,000,000 exceeds the whole text and appends it in
// one call. Either way 450 lines fill four blocks of 100 and one of 50.
test.each([7, 1_000_000])(
  'text appended in chunks of %i is complete at once, and no line is split',
  async (size) => {
    const text = Array.from({ length: 450 }, (_, index) => `<b>line</b> ${index}\r\n`).join('')
    const shown = await page.evaluate(
      (text, size) => {
        const log = createLogView('Output')
        log.append('old')
        // `clear` must also forget the open block, or the text that follows would go into a
        // detached element.
        log.clear()
        for (let at = 0; at < text.length; at += size)
          log.append(text.slice(at, at + size), at % 2 ? 'error' : undefined)
        const blocks = [...log.element.firstElementChild!.children]
        return {
          text: log.element.textContent,
          blockEnds: blocks.map(({ textContent }) => textContent!.at(-1)),
        }
      },
      text,
      size,
    )
    expect(shown).toEqual({ text, blockEnds: Array(5).fill('\n') })
  },
)

test('a very long line is divided between blocks', async () => {
  const text = 'word '.repeat(20_000)
  const shown = await page.evaluate((text) => {
    const log = createLogView('Output')
    // The blocks get 40,000, 40,000, 20,007 and 4 characters: a block takes at most 20,000 beyond
    // its own 20,000 before a line is divided.
    log.append(`short\n${text}\nlast`)
    return Array.from(log.element.firstElementChild!.children, ({ textContent }) => textContent!)
  }, text)
  expect(shown.join('')).toBe(`short\n${text}\nlast`)
  expect(Math.max(...shown.map(({ length }) => length))).toBeLessThanOrEqual(40_000)
})

test('the last line is visible after appending while hidden; the user can scroll away from it', async () => {
  const visible = await page.evaluate(async () => {
    const log = createLogView('Output')
    log.element.style.height = '200px'
    log.element.hidden = true
    document.body.replaceChildren(log.element)
    const isEndVisible = async () => {
      await new Promise(requestAnimationFrame)
      const lastLine = [...log.element.querySelectorAll('.text-ok')].at(-1)!
      const { top, bottom } = lastLine.getBoundingClientRect()
      return top >= 0 && bottom <= 200
    }
    log.append(`${'wrapped '.repeat(60)}\n`.repeat(1010))
    log.append('done\n', 'ok')
    await new Promise(requestAnimationFrame)
    log.element.hidden = false
    const afterShowing = await isEndVisible()
    log.element.scrollBy(0, -5000)
    const afterScrolling = await isEndVisible()
    // The style sheet reverses the scroll direction.
    const distanceFromStart = () => log.element.scrollHeight + log.element.scrollTop
    // `scrollTop` is 0 at the end and negative above it. If 600 px are added below, a kept place
    // goes from 10,000 − 5,000 to 10,600 − 5,600, the same distance.
    const before = distanceFromStart()
    for (let line = 0; line < 300; line++) {
      log.append(`more ${line}\n`)
      if (line % 20 === 0) await new Promise(requestAnimationFrame)
    }
    await new Promise(requestAnimationFrame)
    const isSamePlace = distanceFromStart() === before
    log.element.scrollTop = 0
    log.append('done again\n', 'ok')
    return [afterShowing, afterScrolling, isSamePlace, await isEndVisible()]
  })
  expect(visible).toEqual([true, false, true, true])
})
