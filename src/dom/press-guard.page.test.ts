/*
 * Presses real keys and mouse buttons on small pages, and compares what they set off with an
 * expected log. `showButton` replaces the whole body with one focused button, which logs its label
 * whenever it is pressed. The tests share one page, so the log and the helper are set anew before
 * each of them. What is passed to `page.evaluate` runs in that page and can't use variables of
 * this module.
 */
import { beforeEach, expect, test } from 'vitest'
import { openPageWith } from '../testing/open-page-with'
import { pause } from '../testing/pause'
import type * as elements from './h'

declare const { h }: typeof elements
declare global {
  var log: string[]
  var showButton: (label: string, onclick?: () => void) => HTMLButtonElement
}

const page = await openPageWith('dom/h')
const pressed = () => page.evaluate(() => log)
/**
 * Both clicks hit the same point, inside the padded button in the corner, and follow each other
 * well within the 500 ms of a series.
 */
const doubleClick = () => page.mouse.click(20, 20, { count: 2, delay: 30 })
const holdEnter = async () => {
  // Without a key up in between, the second and third key down arrive as repeats, as from a key
  // that is held.
  for (let press = 0; press < 3; press++) await page.keyboard.down('Enter')
  await page.keyboard.up('Enter')
}

beforeEach(async () => {
  await page.evaluate(() => {
    window.log = []
    window.showButton = (label, onclick) => {
      const button = h('button', { textContent: label })
      button.style.cssText = 'position: fixed; inset: 0 auto auto 0; padding: 20px'
      button.onclick = () => {
        // Logs before `onclick` runs, which may change the label: the entry is `Run`, not
        // `Cancel`.
        log.push(button.textContent)
        onclick?.()
      }
      document.body.replaceChildren(button)
      button.focus()
      return button
    }
  })
})

test.each([
  ['the same button', () => void showButton('Next'), ['Next', 'Next']],
  ['a button for single presses', () => void (showButton('Build').dataset.singlePress = ''), ['Build']],
  [
    'a code lens',
    () => {
      const lens = showButton('Run test')
      document.body.replaceChildren(h('span', { className: 'codelens-decoration' }, lens))
      // Moving the button into the wrapper has taken the focus from it, and Enter needs that.
      lens.focus()
    },
    ['Run test'],
  ],
  ['a button in its place', () => void showButton('Reload', () => showButton("Don't Save")), ['Reload']],
  [
    'its new label',
    () => {
      const button = showButton('Run', () => (button.textContent = 'Cancel'))
    },
    ['Run'],
  ],
])('the second click and a held Enter on %s', async (_what, show, expected) => {
  await page.evaluate(show)
  await doubleClick()
  expect(await pressed()).toEqual(expected)

  await pause(page)
  await page.evaluate(() => (window.log = []))
  await page.evaluate(show)
  await holdEnter()
  // The held Enter presses an unguarded button three times, the double click only twice. Cutting
  // to two entries lets both share one expectation.
  expect((await pressed()).slice(0, 2)).toEqual(expected)
})

test('a calm press counts, and so does a click from code', async () => {
  await page.evaluate(() => void showButton('Delete', () => showButton('OK')))
  await doubleClick()
  await page.evaluate(() => document.querySelector('button')!.click())
  await pause(page)
  await page.mouse.click(20, 20)
  await page.keyboard.press('Enter')
  // In order: the first click of the double click, the click from code, the calm click and Enter.
  // The second quick click is missing, since it hit `OK` instead of `Delete`.
  expect(await pressed()).toEqual(['Delete', 'OK', 'OK', 'OK'])
})

test('the second click counts on a button that was still disabled at the first', async () => {
  await page.evaluate(() => void (showButton('Next').disabled = true))
  await page.mouse.click(20, 20)
  await page.evaluate(() => (document.querySelector('button')!.disabled = false))
  await page.mouse.click(20, 20)
  expect(await pressed()).toEqual(['Next'])
})

test('a row that the first click draws anew gets the second one, too', async () => {
  await page.evaluate(() => {
    const show = () => {
      const row = h('div', {
        className: 'row',
        textContent: 'Car.xml',
        onclick: show,
        ondblclick: () => log.push('open'),
      })
      // Each click puts a new element in the same place with the same text. That is how the guard
      // recognizes a row whose first element is gone.
      document.body.replaceChildren(row)
    }
    show()
  })
  await page.mouse.click(20, 5, { count: 2 })
  expect(await pressed()).toEqual(['open'])
})

test('a double click selects a word, although the first click has put the caret under the pointer', async () => {
  await page.evaluate(() => {
    const text = h('div', { role: 'presentation', textContent: 'word' })
    const caret = h('div', { role: 'presentation' })
    caret.style.cssText = 'position: fixed; inset: 0 auto auto 0; padding: 20px'
    // From the first press on, the caret covers the text, so the second click hits another
    // element. Neither is a control, so both count.
    text.onmousedown = () => document.body.append(caret)
    document.body.replaceChildren(text)
    document.body.ondblclick = () => log.push('selected')
  })
  await page.mouse.click(10, 10, { count: 2 })
  expect(await pressed()).toEqual(['selected'])
})

test('Enter is typed into a text that was there, not into one that it has opened', async () => {
  await page.evaluate(() => {
    showButton('Open', () => {
      const text = h('textarea')
      document.body.append(text)
      text.focus()
    })
  })
  const text = () => page.$eval('textarea', ({ value }) => value)
  await holdEnter()
  expect(await text()).toBe('')
  await page.keyboard.type('a')
  await holdEnter()
  await page.keyboard.type('\n b')
  // Three line breaks come from the held Enter and the fourth from the typed text.
  expect(await text()).toBe('a\n\n\n\n b')
})
