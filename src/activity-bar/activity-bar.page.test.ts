/*
 * Creates the activity bar in a browser page, clicks its buttons in document order, and passes
 * plain values back for the expectations. The settings item is given first and disabled, so one
 * run checks both that it moves to the end and that a click on it reports nothing.
 */
import { expect, test } from 'vitest'
import { openPageWith } from '../testing/open-page-with'
import type * as activityBar from './activity-bar'

declare const { createActivityBar }: typeof activityBar

const page = await openPageWith('activity-bar/activity-bar')

test('a click marks and reports its item; Settings is placed last; badges below 1 are hidden', async () => {
  const selected = await page.evaluate(() => {
    const selected: string[] = []
    const bar = createActivityBar(
      document.getElementById('activity-bar')!,
      [
        { id: 'settings', title: 'Settings', icon: '<svg></svg>', enabled: false },
        { id: 'search', title: 'Search', icon: '<svg></svg>' },
        { id: 'chat', title: 'AI Chat', icon: '<svg></svg>' },
      ],
      (id) => selected.push(id),
    )
    bar.setBadge('search', 3)
    bar.setBadge('chat', 0)
    // No button has this id, so `setBadge` returns without changing anything.
    bar.setBadge('nothing', 5)
    for (const button of document.querySelectorAll<HTMLElement>('.activity-item')) button.click()
    return selected
  })
  expect(selected).toEqual(['search', 'chat'])
  const items = await page.$$eval('.activity-item', (buttons) =>
    buttons.map((button) => [
      button.getAttribute('title'),
      button.classList.contains('active'),
      button.querySelector('.activity-badge:not([hidden])')?.textContent,
    ]),
  )
  // Each click moves the active mark, so the last enabled button, AI Chat, keeps it. A hidden
  // badge doesn't match the selector and arrives as null.
  expect(items).toEqual([
    ['Search', false, '3'],
    ['AI Chat', true, null],
    ['Settings (not available)', false, null],
  ])
})
