import { beforeEach, expect, test } from 'vitest'
import { openPageWith } from '../testing/open-page-with'
import type * as keyChords from './key-chords'
import type * as zenMode from './zen-mode'

declare const { createKeyChords }: typeof keyChords
declare const { installZenModeKeys, isZenMode }: typeof zenMode
declare global {
  var received: string[]
  /** The time stamp of every key event, so that chord timeouts don't depend on the machine's speed. */
  var keyTime: number
}

const page = await openPageWith('commands/key-chords', 'commands/zen-mode')
await page.evaluate(() => {
  window.keyTime = 0
  const stamp = (event: Event) => Object.defineProperty(event, 'timeStamp', { value: keyTime })
  window.addEventListener('keydown', stamp, true)
  const chords = createKeyChords(({ key }) => key === 'c')
  installZenModeKeys(chords)
  chords.on('Ctrl+K Ctrl+S', () => received.push('chord'))
  window.addEventListener('keydown', (event) => event.key === 'p' && event.stopPropagation(), true)
  window.addEventListener('keydown', ({ key }) => received.push(key))
})
beforeEach(() => page.evaluate(() => void (window.received = [])))

/** Just too long for the page's chords, and for those of the code editor. */
const PAUSES: Record<string, number> = { pause: 850, 'long-pause': 5050 }

async function press(keys: string) {
  for (const key of keys.split(' ')) {
    if (key in PAUSES) await page.evaluate((pause) => void (keyTime += pause), PAUSES[key]!)
    else if (key === 'other-field')
      await page.evaluate(() => document.body.appendChild(document.createElement('input')).focus())
    else if (key.startsWith('hold:')) {
      await page.keyboard.down('Control')
      for (let time = 0; time < 4; time++) await page.keyboard.down(key.slice(5) as 's')
      await page.keyboard.up(key.slice(5) as 's')
      await page.keyboard.up('Control')
    } else if (key.startsWith('Ctrl+')) {
      await page.keyboard.down('Control')
      await page.keyboard.press(key.slice(5) as 'k')
      await page.keyboard.up('Control')
    } else await page.keyboard.press(key as 'z')
  }
}

test.each([
  ['Ctrl+k z', true, ['Control']],
  ['Escape', false, ['Escape']],
  ['Ctrl+k pause z', false, ['Control', 'z']],
  ['Ctrl+k Shift z', false, ['Control', 'Shift', 'z']],
  ['Ctrl+k Ctrl+s', false, ['Control', 'Control', 'chord']],
  // Auto-repeat of a held chord key is swallowed.
  ['Ctrl+k hold:s', false, ['Control', 'Control', 'chord']],
  // The code editor gets both keys of its own chords, and waits longer for the second.
  ['Ctrl+k Ctrl+c', false, ['Control', 'Control', 'k', 'c']],
  ['Ctrl+k pause Ctrl+c', false, ['Control', 'Control', 'k', 'c']],
  ['Ctrl+k long-pause Ctrl+c', false, ['Control', 'Control', 'c']],
  ['Ctrl+k pause Ctrl+s', false, ['Control', 'Control', 's']],
  // Another shortcut of the page consumes the second key.
  ['Ctrl+k Ctrl+p Ctrl+c', false, ['Control', 'Control', 'Control', 'c']],
  ['Ctrl+k other-field Ctrl+c', false, ['Control', 'Control', 'c']],
])('after %s zen mode is %s', async (keys, isOn, expectedKeys) => {
  await press(keys)
  expect(await page.evaluate(() => [isZenMode(), received])).toEqual([isOn, expectedKeys])
})

test('an Escape that closes something else leaves zen mode on', async () => {
  await press('Ctrl+k z')
  await page.evaluate(() => {
    window.addEventListener('keydown', (event) => event.preventDefault(), { capture: true, once: true })
  })
  await press('Escape')
  expect(await page.evaluate(() => isZenMode())).toBe(true)
})
