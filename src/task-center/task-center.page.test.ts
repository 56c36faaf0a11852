/*
 * Runs the task center in a browser page that takes host replies from `answers` and host events
 * from `push`. Both tests share one page, so the second starts with the history that the first
 * left behind. Expectations on the rows are polled, because the view draws at most once per frame.
 */
import { expect, test } from 'vitest'
import type { LroChange, LroSnapshot } from '../../host/operations/channels'
import { openWorkbenchWith } from '../testing/open-workbench-with'
import type * as toast from '../toast/toast'
import type * as start from './start'

/**
 * Only the types are imported. The functions exist in the page, so they can be called only inside
 * `evaluate` callbacks.
 */
declare const { startTaskCenter }: typeof start
declare const { showToast }: typeof toast

const operation = (opId: string, fields: Partial<LroSnapshot> = {}): LroSnapshot => ({
  opId,
  kind: 'build',
  channel: 'compile',
  label: opId,
  state: 'running',
  progress: null,
  cancelRequested: false,
  cancellable: true,
  startedAt: '2026-01-01T10:00:00Z',
  finishedAt: null,
  outcome: null,
  summary: null,
  ...fields,
})
/**
 * Without a summary, and with an outcome other than cancelled, the text is the label alone.
 */
const newer = operation('newer', { state: 'failed', outcome: 'unavailable' })
const older = operation('older', { state: 'finished', outcome: 'succeeded', summary: ' built ' })

const page = await openWorkbenchWith('task-center/start', 'toast/toast')
await page.evaluate(
  (operations) => {
    answers['lro.list'] = operations
    answers['lro.cancel'] = { ok: true }
    startTaskCenter(workbench)
  },
  [operation('Fleet'), newer, older],
)
// The lists are drawn only while the panel is open.
await page.click('#task-center-bell')

const change = (type: LroChange['type'], op: LroSnapshot) =>
  page.evaluate((pushed) => push('lro.onChanged', pushed), { type, op })
/**
 * Joins the visible parts of each row. The time is left out because it depends on the local time
 * zone.
 */
const rows = () =>
  page.$$eval('.task-live, .task-history', (all) =>
    all.map((row) =>
      Array.from(row.querySelectorAll(':scope > :not(time, [hidden])'), (part) => part.textContent).join(''),
    ),
  )

test('an operation is cancelled while its progress changes, and moves to the history once', async () => {
  await expect.poll(rows).toEqual(['◌Fleet', '✗newer', '✓older — built'])
  await page.hover('.task-live button')
  // The press and the release lie on either side of an update: they make a click only if the
  // button wasn't replaced in between.
  await page.mouse.down()
  await change('updated', operation('Fleet', { progress: 0.5 }))
  await expect.poll(rows).toContain('◌Fleet50%')
  await page.mouse.up()
  // The host hasn't reported the cancel yet, and would stop the running step on another one.
  await page.click('.task-live button')
  expect(await page.evaluate(() => calls.filter(([name]) => name === 'lro.cancel'))).toEqual([
    ['lro.cancel', 'Fleet'],
  ])

  // The editor takes a focus that is lost, and the panel would close.
  const focusLost = page.evaluate(
    () =>
      new Promise((resolve) =>
        document.addEventListener('focusout', ({ relatedTarget }) => resolve(relatedTarget === null), {
          once: true,
        }),
      ),
  )
  await change('updated', operation('Fleet', { cancelRequested: true }))
  // A null `relatedTarget` would mean that the focus went nowhere. The panel has to take it before
  // the Cancel button is hidden.
  expect(await focusLost).toBe(false)
  await expect.poll(rows).toContain('◌Fleet (cancelling…)')
  // This operation is already in the history from the list, so the push must not add a second row.
  await change('finished', newer)
  await change('finished', operation('Fleet', { state: 'cancelled', outcome: 'cancelled' }))
  await expect.poll(rows).toEqual(['⚠Fleet — cancelled', '✗newer', '✓older — built'])
})

test('the history keeps the last 50 toasts; clearing it keeps what runs', async () => {
  await page.evaluate(() => {
    for (let n = 1; n <= 51; n++) showToast(`toast ${n}`)
  })
  // The history held three operations before. With 51 toasts on top, those three and toast 1 drop
  // out, which leaves toast 51 down to toast 2.
  await expect.poll(rows).toEqual(Array.from({ length: 50 }, (_, index) => `ℹtoast ${51 - index}`))
  await change('began', operation('sync', { cancellable: false }))
  await page.click('#task-center-panel .task-center-head button')
  await expect.poll(rows).toEqual(['◌sync'])
  await page.keyboard.press('Escape')
  expect(await page.$eval('#task-center-panel', (panel) => panel.checkVisibility())).toBe(false)
})
