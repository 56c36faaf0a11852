/*
 * Tests the notes renderer, the tour and the update segment in a real page, with a fake host
 * answering the calls of the page. The tests share one page and one host, so answers and elements
 * left by one are still there for the next.
 */
import { expect, test } from 'vitest'
import type { UpdateSnapshot } from '../../host/update/channels'
import { fakeHost } from '../testing/fake-host'
import { openWorkbenchWith } from '../testing/open-workbench-with'
import type * as updateModule from '../update/start'
import type * as markdownModule from './mini-markdown'
import type * as onboardingModule from './start'

/**
 * Declared only for the type checker: these names are used inside functions that run in the page,
 * where the loaded modules provide them.
 */
declare const { startOnboarding }: typeof onboardingModule
declare const { renderMiniMarkdown }: typeof markdownModule
declare const { startUpdateIndicator }: typeof updateModule

const page = await openWorkbenchWith('onboarding/start', 'onboarding/mini-markdown', 'update/start')
const host = fakeHost(page)

// The rows pin down the edges of the syntax: five marks are no heading, code keeps its asterisks,
// a blank line splits a list, a link loses its target, and a fenced block keeps its leading and
// trailing spaces.
test.each([
  ['## Fixes\r\n##### deep', '<h3>Fixes</h3><p>##### deep</p>'],
  [
    '- **a** `*b*`\n* *c*\n\n- d',
    '<ul><li><strong>a</strong> <code>*b*</code></li><li><em>c</em></li></ul><ul><li>d</li></ul>',
  ],
  ['[a](javascript:x) <img>', '<p><span class="markdown-link">a</span> &lt;img&gt;</p>'],
  ['```xpp\n - **a** \n```\nb', '<pre> - **a** \n</pre><p>b</p>'],
])('the notes %j are rendered', async (markdown, html) => {
  // The function is serialized and sent to the page, so it can't close over `markdown` and gets it
  // as an argument.
  const rendered = await page.evaluate((markdown) => {
    const container = document.createElement('div')
    renderMiniMarkdown(container, markdown)
    return container.innerHTML
  }, markdown)
  expect(rendered).toBe(html)
})

test('the tour passes over missing elements, and Escape ends it', async () => {
  // With nothing pending, What's New is skipped and startup goes straight on to the tour.
  await host.answer('whatsNew.pending', {
    pending: false,
    version: '1.0',
    lastSeenVersion: '1.0',
    markdown: null,
    source: null,
  })
  await host.answer('firstRun.tourStatus', 'pending')
  await host.answer('firstRun.markTourDone', { ok: true })
  await page.evaluate(() => startOnboarding(workbench))
  await page.locator('.tour-next').click()
  // The number is the step's place in the full list. Without passing over a step, one click would
  // lead to 2.
  expect(await page.$eval('.tour-progress', ({ textContent }) => textContent)).toBe('4 of 5')
  await page.keyboard.press('Escape')
  expect(await page.$('.tour-overlay')).toBeNull()
  expect(await host.called('firstRun.markTourDone')).toHaveLength(1)
})

test('the update segment follows the state and installs on a click', async () => {
  const idle: UpdateSnapshot = {
    state: 'idle',
    currentVersion: '1.0',
    latestVersion: '2.0',
    checkedAt: null,
    error: null,
    manualUrl: null,
    downloadPercent: null,
  }
  await host.answer('update.state', idle)
  await host.answer('update.install', { ok: true })
  await page.evaluate(() => startUpdateIndicator(workbench))
  // Gives false while the segment is hidden and its text otherwise, so one comparison checks both.
  const shownFor = async (change: Partial<UpdateSnapshot>) => {
    await host.push('update.onState', { ...idle, ...change })
    return page.$eval('#status-update', (segment) => segment.checkVisibility() && segment.textContent)
  }
  expect(await shownFor({ state: 'downloading', downloadPercent: 40 })).toBe('⬆ Downloading update 40%…')
  expect(await shownFor({ state: 'error' })).toBe(false)
  expect(await shownFor({ state: 'ready' })).toBe('⬆ Restart to update')
  // Relies on the last pushed state being `ready`.
  await page.click('#status-update')
  expect(await host.called('update.install')).toHaveLength(1)
})
