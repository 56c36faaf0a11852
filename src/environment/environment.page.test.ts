/*
 * Tests the status-bar segment and the dialogs that open from it, in a real page with a faked
 * host. All tests share one page: a test sets the host's answers, opens the picker through the
 * segment, and then compares visible texts and the calls that reached the host. Answers stay in
 * force until they are replaced, so a test that needs a certain listing or context sets it before
 * it opens the picker.
 */
import type { EnvironmentProfile } from '@tarn-forge/environment'
import { beforeEach, expect, test } from 'vitest'
import { fakeHost } from '../testing/fake-host'
import { openPageWith } from '../testing/open-page-with'
import { pause } from '../testing/pause'
import type * as segmentModule from './environment-segment'

declare const { createEnvironmentSegment }: typeof segmentModule

/**
 * Has no AOS URL, so its row shows "(no URL)".
 */
const local: EnvironmentProfile = { kind: 'local-onebox', name: 'vm', metadataRoot: '/vm' }
/**
 * The test of a new profile types these same values and expects the saved profile to equal this
 * object.
 */
const ude: EnvironmentProfile = {
  kind: 'ude',
  name: 'cloud',
  metadataRoot: '/cloud',
  dataverseUrl: 'https://org',
  fnoUrl: 'https://fno',
  authProfile: { method: 'service-principal', clientId: 'app', tenantId: 'tenant' },
}

const page = await openPageWith('environment/environment-segment')
const host = fakeHost(page)
const texts = (selector: string) => page.$$eval(selector, (all) => all.map(({ textContent }) => textContent))
/**
 * Polls, since the page updates asynchronously. The whole list of texts is compared, so a call
 * without expected texts waits until no element matches.
 */
const expectText = (selector: string, ...expected: unknown[]) =>
  expect.poll(() => texts(selector)).toEqual(expected)
const fill = (selector: string, value: string) => page.locator(selector).fill(value)
const click = (selector: string) => page.locator(selector).click()

/** With `openRoot`, another folder is open than the one that the active profile names. */
async function listWith(active: 'vm' | 'cloud', openRoot?: string) {
  await host.answer('env.list', { profiles: [local, ude], active, errors: [] })
  const environment = active === 'vm' ? local : ude
  const root = openRoot ?? environment.metadataRoot
  const otherFolder = openRoot ? 'another folder is open' : null
  const context = { number: 1, environment, root, otherFolder, workspace: null }
  await host.answer('context.get', context)
  // Tells a segment that is already on the page; the answers above serve one that is created
  // later.
  await host.push('context.onChanged', context, true)
}

async function openPicker() {
  // Replacing the body also removes what the previous test left in it. The `follow` stub never
  // reports a changed setting.
  await page.evaluate(() => document.body.replaceChildren(createEnvironmentSegment({ follow() {} })))
  await click('#status-environment')
  await page.waitForSelector('#env-picker-list > *')
}

// The recorded calls outlive a test because the page does, so each test starts with an empty list.
beforeEach(() => page.evaluate(() => void calls.splice(0)))

test('without valid profiles the picker explains why, and offers no download', async () => {
  await host.answer('env.list', {
    profiles: [],
    active: '',
    errors: [{ index: 2, name: null, message: 'bad' }],
  })
  // An empty metadata root marks the implicit profile, which the label calls the default one while
  // no profiles exist.
  const environment = { ...local, name: 'local', metadataRoot: '' }
  await host.answer('context.get', {
    number: 1,
    environment,
    root: '/samples',
    otherFolder: null,
    workspace: null,
  })
  await openPicker()
  await expectText('#status-environment', '⛁ Local OneBox (default)')
  await expectText(
    '#env-picker-list > *',
    '1 stored profile entry is invalid: #2 — bad',
    expect.stringMatching(/^No environment profiles configured/),
  )
  expect(await page.$('#env-picker-acquire:disabled')).not.toBeNull()
  // There is no row to focus, so the focus falls to the button that creates a profile.
  await expectText(':focus', 'New profile…')
})

test('a failed switch stays in the picker; a successful one closes it and updates the segment', async () => {
  await listWith('vm')
  await openPicker()
  // The texts of badge, name and URL run together, because textContent puts nothing between the
  // spans.
  await expectText('.env-picker-row', 'OneBoxvm  ✓(no URL)', 'UDEcloudhttps://org')
  await expectText(':focus', 'OneBoxvm  ✓(no URL)')
  await host.answer('env.setActive', { ok: false, error: 'read-only' })
  await click('.env-picker-row:last-child')
  await expectText('#env-picker .status-line', 'read-only')

  await host.answer('env.setActive', { ok: true, root: '/default', unavailableReason: 'not downloaded' })
  await click('.env-picker-row:last-child')
  // One selector covers both expectations: the toast is there and the picker is gone.
  await expectText('.xpp-toast.error, #env-picker', 'not downloaded')
  await listWith('cloud')
  await expectText('#status-environment', '☁ cloud')

  await openPicker()
  await click('.env-picker-row.selected')
  await expectText('#env-picker')
  // The click on the active profile added no third call, as its own folder was already open.
  expect(await host.called('env.setActive')).toEqual([['cloud'], ['cloud']])
})

test('another folder than that of the profile is reported, and selecting the profile opens its own', async () => {
  await listWith('vm')
  await openPicker()
  // The picker is open but is not switching, so the segment itself has to report the other folder.
  await listWith('vm', '/opened')
  await expectText('.xpp-toast.error', 'another folder is open')
  const tooltip = () => page.$eval('#status-environment', (segment) => (segment as HTMLElement).title)
  await expect.poll(tooltip).toContain('\nmetadata root: /opened\n')
  await host.answer('env.setActive', { ok: true, root: '/vm', unavailableReason: null })
  await click('.env-picker-row.selected')
  await expectText('#env-picker')
  // The profile was already active, yet it is set again, because that is what opens its folder.
  expect(await host.called('env.setActive')).toEqual([['vm']])
})

test('a new profile is validated in the page and holds only the fields of its kind', async () => {
  await listWith('vm')
  await host.answer('env.upsert', { ok: true })
  await openPicker()
  await click('#env-picker-new')
  await click('#env-new-save')
  await expectText('#env-new .status-line', 'profile name is required')

  // Typed while the kind is still OneBox. The field is then hidden, and its text must not reach
  // the saved profile.
  await fill('#env-new-aoss', 'http://hidden')
  await page.select('#env-new-kind', 'ude')
  await page.select('#env-new-auth', 'service-principal')
  // The tenant id is left out to provoke the validation error, and the blanks around the name have
  // to be trimmed.
  const typed = {
    name: ' cloud ',
    root: '/cloud',
    dataverse: 'https://org',
    fno: 'https://fno',
    'client-id': 'app',
  }
  for (const [id, value] of Object.entries(typed)) await fill(`#env-new-${id}`, value)
  await click('#env-new-save')
  await expectText('#env-new .status-line', expect.stringContaining('field "tenantId"'))
  // The attribute in the selector makes this fail unless the dialog has marked the faulty field.
  await fill('#env-new-tenant-id[aria-invalid]', 'tenant')
  await page.keyboard.press('Enter')
  await expectText('#env-replace h2', 'Replace profile cloud?')
  // Nothing may be stored before the user has confirmed the replacement.
  expect(await host.called('env.upsert')).toEqual([])
  await pause(page)
  await page.keyboard.press('Enter')
  await expectText('#env-new, .xpp-toast', 'environment profile "cloud" saved')
  expect(await host.called('env.upsert')).toEqual([[ude]])
  // The picker has reloaded its list and focused the row of the saved profile.
  await expectText(':focus', 'UDEcloudhttps://org')
})

test('a download needs an https URL, and closing the dialog cancels it', async () => {
  await listWith('cloud')
  await openPicker()
  await click('#env-picker-acquire')
  await click('#env-acquire-run')
  await expectText('#env-acquire-progress', 'metadata source must be an https URL, got "(empty)"')

  // The download stays pending until the page gets an "offline" event, so the test decides when it
  // ends. The promise is made in the page, as it could not be passed there as an argument.
  await page.evaluate(() => {
    answers['env.cancelAcquire'] = undefined
    answers['env.acquireMetadata'] = new Promise((resolve) =>
      window.addEventListener('offline', () => resolve({ ok: false, error: 'canceled', canceled: true })),
    )
  })
  await fill('#env-acquire-source', ' https://host/a.zip ')
  await click('#env-acquire-run')
  await expectText('#env-acquire-progress[data-phase=running]', 'downloading + extracting metadata zip…')
  // This is the Cancel button, found only while the Acquire button before it is disabled.
  await click('#env-acquire-run:disabled + button')
  await page.evaluate(() => window.dispatchEvent(new Event('offline')))
  // The dialog was closed before the host answered, so the outcome appears as a toast without the
  // error style.
  await expectText('.xpp-toast:not(.error)', 'canceled')
  expect(await host.called('env.acquireMetadata')).toEqual([['https://host/a.zip']])
  expect(await host.called('env.cancelAcquire')).toEqual([[]])
})
