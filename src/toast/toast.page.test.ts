/*
 * Checks in a browser page that toasts replace each other, reach the hook and disappear on a
 * click.
 */
import { expect, test } from 'vitest'
import { openPageWith } from '../testing/open-page-with'
import type * as toast from './toast'

declare const { setToastHook, showToast }: typeof toast

const page = await openPageWith('toast/toast')

test('a new toast replaces the old one, and the hook receives each, even if it throws', async () => {
  const received = await page.evaluate(() => {
    const received: string[][] = []
    setToastHook((kind, text) => {
      received.push([kind, text])
      // Throws after recording, so the second entry and the visible toast prove that a failing
      // hook stops neither.
      throw new Error('history is full')
    })
    showToast('saved')
    showToast('<b>not</b> saved', 'error')
    return received
  })
  expect(received).toEqual([
    ['info', 'saved'],
    ['error', '<b>not</b> saved'],
  ])
  // One entry means the first toast is gone; the literal tags mean the text is not parsed as HTML.
  expect(await page.$$eval('.xpp-toast', (toasts) => toasts.map(({ textContent }) => textContent))).toEqual([
    '<b>not</b> saved',
  ])
  await page.click('.xpp-toast')
  expect(await page.$('.xpp-toast')).toBeNull()
})
