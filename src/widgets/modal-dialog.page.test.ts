import { beforeEach, expect, test } from 'vitest'
import { openPageWith } from '../testing/open-page-with'
import type * as modalDialog from './modal-dialog'

declare const { openModalDialog }: typeof modalDialog
declare global {
  var closings: string[]
}

const page = await openPageWith('widgets/modal-dialog')

const state = () =>
  page.evaluate(() => [
    closings,
    document.querySelectorAll('.dialog').length,
    document.activeElement?.className,
  ])

beforeEach(() =>
  page.evaluate(() => {
    window.closings = []
    const outside = document.createElement('button')
    outside.className = 'outside'
    document.querySelector('#editor')!.replaceChildren(outside)
    outside.focus()
    for (const round of ['first', 'second']) {
      const field = document.createElement('input')
      field.className = 'inside'
      openModalDialog('test-dialog', 'Test', field, () => closings.push(round))
    }
  }),
)

test('a dialog replaces the one of its id, and Tab walks round inside it', async () => {
  expect(await state()).toEqual([['first'], 1, 'dialog raised'])
  const stops = []
  for (const key of ['Tab', 'Tab', 'Tab'] as const) {
    await page.keyboard.press(key)
    stops.push(await page.evaluate(() => document.activeElement?.className))
  }
  expect(stops).toEqual(['dialog-close icon-button', 'inside', 'dialog-close icon-button'])
  await page.keyboard.press('Escape')
  expect(await state()).toEqual([['first', 'second'], 0, 'outside'])
})

test('a press on the backdrop closes it, one inside the box does not', async () => {
  await page.click('.dialog-title')
  expect(await state()).toEqual([['first'], 1, 'dialog raised'])
  await page.mouse.click(5, 5)
  expect(await state()).toEqual([['first', 'second'], 0, 'outside'])
})
