import { expect, test } from 'vitest'
import { openPageWith } from '../testing/open-page-with'
import type * as toast from './toast'

declare const { setToastHook, showToast }: typeof toast

const page = await openPageWith('toast/toast')

test('the newest toast takes the place of the older one, and the hook hears of each, even if it fails', async () => {
  const heard = await page.evaluate(() => {
    const heard: string[][] = []
    setToastHook((kind, text) => {
      heard.push([kind, text])
      throw new Error('history is full')
    })
    showToast('saved')
    showToast('<b>not</b> saved', 'error')
    return heard
  })
  expect(heard).toEqual([
    ['info', 'saved'],
    ['error', '<b>not</b> saved'],
  ])
  expect(await page.$$eval('.xpp-toast', (toasts) => toasts.map(({ textContent }) => textContent))).toEqual([
    '<b>not</b> saved',
  ])
})
