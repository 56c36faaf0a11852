/*
 * Drives the history view in a browser page, where the entries of `answers` stand in for the
 * host's replies. The one test goes through a single view from the first page to a failed request,
 * so each step starts from the state that the previous one left.
 */
import { expect, test } from 'vitest'
import type { DeployHistoryRun } from '../../host/deploy-ledger/channels'
import { openWorkbenchWith } from '../testing/open-workbench-with'
import type * as view from './deploy-history-view'

/**
 * Gives only the type. The callbacks of `evaluate` run in the page, where the function is a
 * global.
 */
declare const { createDeployHistoryView }: typeof view

const page = await openWorkbenchWith('deploy-history/deploy-history-view')
const texts = (selector: string) => page.$$eval(selector, (all) => all.map((element) => element.textContent))
const click = (selector: string) => page.$eval(selector, (element) => (element as HTMLElement).click())

test('pages through the history, expands a run and reports a failed request', async () => {
  await page.evaluate(() => {
    // One run more than a page holds, so the second page has exactly one row. The models differ
    // only in case, and the filter must merge them into the first, "Fleet".
    const runs = Array.from(
      { length: 21 },
      (_, index): DeployHistoryRun => ({
        model: index % 2 ? 'fleet' : 'Fleet',
        environment: 'local',
        envUrl: 'local',
        configId: null,
        pipelineType: 'ude',
        started: 'unknown',
        durationMs: null,
        outcome: 'odd',
        opId: `${index}`,
        correlationIds: ['c'],
        stages: [{ name: 'sync', outcome: 'skipped' }],
        error: 'no luck',
        modules: [],
      }),
    )
    answers['deployLedger.list'] = (query) => {
      const offset = query?.offset ?? 0
      return { runs: runs.slice(offset, offset + 20), total: runs.length, offset, limit: 20 }
    }
    const { element, onShow } = createDeployHistoryView()
    document.body.append(element)
    onShow?.()
  })
  await expect.poll(() => texts('.deploy-history-range')).toEqual(['1–20 of 21'])
  expect(await texts('.deploy-history-filter option')).toEqual(['All models', 'Fleet'])

  await click('.deploy-history-range + button')
  // The unknown outcome gets the detached glyph, the unreadable start is shown as it is, and the
  // null duration becomes a dash.
  await expect
    .poll(() => texts('.deploy-history-row td'))
    .toEqual(['⤳', 'Fleet', 'local', 'UDE', 'unknown', '—', 'op 20 · corr c'])
  await click('.deploy-history-row')
  await expect.poll(() => texts('.deploy-history-detail-row')).toEqual(['↷sync—no luck'])

  await page.evaluate(() => {
    answers['deployLedger.list'] = () => Promise.reject(new Error('gone'))
  })
  await click('.deploy-history-refresh')
  await expect
    .poll(() => texts('.deploy-history-empty'))
    .toEqual(['Deployment history is unavailable (gone)'])
  expect(await texts('.deploy-history-footer :disabled')).toEqual(['‹ Prev', 'Next ›'])
})
