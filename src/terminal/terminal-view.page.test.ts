/*
 * Runs the terminal view in a browser page, with host replies set in `answers` and shell output
 * sent as pushes. `openTerminal` puts an input beside the view to act as the editor, so that the
 * tests can tell where the focus and the typed keys end up. Each test opens its own view and
 * checks the visible text, the controls that can be used, or the calls that reached the host.
 */
import type { Refusal } from '@tarn-forge/common/ipc-result'
import { expect, test } from 'vitest'
import { fakeHost } from '../testing/fake-host'
import { openPageWith } from '../testing/open-page-with'
import type * as terminalView from './terminal-view'

declare const { createTerminalView }: typeof terminalView

/** Opens a visible view. Its sessions are numbered from 1, unless `refusal` gives a reason to refuse them. */
async function openTerminal(refusal?: Omit<Refusal<'no-pty'>, 'ok'>, focused = true) {
  const page = await openPageWith('terminal/terminal-view')
  await page.evaluate(
    async (refused, focused) => {
      let sessions = 0
      answers['term.profiles'] = (['pwsh', 'cmd'] as const).map((id) => ({
        id,
        label: id,
        program: id,
        args: [],
      }))
      answers['term.create'] = () => {
        if (refused) return { ok: false, ...refused }
        const sessionId = `term-${++sessions}`
        // The prompt is pushed before the reply carries the session's id, so the view has to hold
        // it back and show it afterwards.
        push('term.onData', sessionId, `prompt ${sessions}>`)
        return { ok: true, sessionId }
      }
      answers['term.write'] = answers['term.resize'] = answers['term.dispose'] = { ok: true }
      const { element, focus } = await createTerminalView()
      // The view starts a session only once its terminal area has a visible size.
      element.style.height = '300px'
      const editor = Object.assign(document.createElement('input'), { id: 'editor' })
      document.body.replaceChildren(editor, element)
      editor.focus()
      // Without this call the session is started by the resize observer alone, which leaves the
      // focus where it is.
      if (focused) focus?.()
    },
    refusal,
    focused,
  )
  return {
    page,
    host: fakeHost(page),
    text: () =>
      page.evaluate(() =>
        // biome-ignore lint/performance/useDomNodeTextContent: only the visible text counts
        document.querySelector<HTMLElement>('.terminal-area')!.innerText.replace(/\s+/g, ' ').trim(),
      ),
    // Names the controls that are both visible and enabled, by title or else by text.
    usableControls: () =>
      page.$$eval('button, select', (controls) =>
        controls
          .filter((control) => !control.disabled && control.checkVisibility())
          .map((control) => control.title || control.textContent),
      ),
  }
}

test('a session shows only its own output, from the first prompt to its exit, restart and kill', async () => {
  const { page, host, text, usableControls } = await openTerminal()
  await expect.poll(text).toBe('prompt 1>')
  await page.keyboard.type('a')
  // This id belongs to no session of the view, so its output must not appear.
  await host.push('term.onData', 'term-9', 'another window')
  await host.push('term.onExit', 'term-1', 3)
  await expect.poll(text).toBe('prompt 1> [process exited with code 3]')
  await page.keyboard.type('b')
  // The b was typed after the exit, when there was no session left to write to.
  expect(await host.called('term.write')).toEqual([['term-1', 'a']])
  await page.keyboard.down('Shift')
  await page.keyboard.press('Tab')
  await page.keyboard.up('Shift')
  // Without a shell the emulator leaves Tab to the browser, so Shift+Tab reaches the last button
  // of the toolbar.
  expect(await page.$eval(':focus', (focused) => (focused as HTMLElement).title)).toBe('Kill Terminal')

  // An exited session counts as output, so choosing a profile starts a new session at once and
  // clears the old text.
  await page.select('select', 'cmd')
  await expect.poll(text).toBe('prompt 2>')
  expect(await host.called('term.create')).toEqual([[{ profileId: 'pwsh' }], [{ profileId: 'cmd' }]])

  await page.click('[title="Kill Terminal"]')
  // The first session had already exited, so only the second is disposed of.
  expect(await host.called('term.dispose')).toEqual([['term-2']])
  expect(await text()).toBe('No active terminal session + New Terminal')
  expect(await usableControls()).toEqual(['Terminal profile', 'Restart Terminal', '+ New Terminal'])
})

test('a terminal that the user did not ask for leaves the focus in the editor', async () => {
  const { page, host, text } = await openTerminal(undefined, false)
  await expect.poll(text).toBe('prompt 1>')
  await page.keyboard.type('a')
  expect(await page.$eval('#editor', (editor) => (editor as HTMLInputElement).value)).toBe('a')

  await page.click('[title="Kill Terminal"]')
  // A new width wakes the resize observer, which must not take the view for one that has just
  // appeared.
  await page.$eval('.terminal-view', (view) => (view as HTMLElement).style.setProperty('width', '400px'))
  // Observers run after the frame's callbacks, so the timeout set in one ends after the observer
  // has run.
  await page.evaluate(() => new Promise((done) => requestAnimationFrame(() => setTimeout(done))))
  expect(await host.called('term.create')).toHaveLength(1)
})

test('a flood of output is acknowledged, and its last lines are shown', async () => {
  const { host, text } = await openTerminal()
  await expect.poll(text).toBe('prompt 1>')
  const flood = Array.from({ length: 20_000 }, (_, line) => `${line}\r\n`).join('')
  await host.push('term.onData', 'term-1', flood)
  await expect.poll(text).toMatch(/19998 19999$/)
  // One call is for the prompt and one for the flood: a push is acknowledged once, however many
  // slices the emulator cuts it into.
  expect(await host.called('term.acknowledge')).toEqual([['term-1'], ['term-1']])
})

test('without the native module the view is disabled', async () => {
  // The code makes this refusal final. The next test gives only a reason, after which the view can
  // try again.
  const { text, usableControls } = await openTerminal({ reason: 'none', code: 'no-pty' })
  await expect.poll(text).toBe('Terminal unavailable — node-pty native binding not built on this machine.')
  expect(await usableControls()).toEqual([])
})

test('after a failed start another shell can be started', async () => {
  const { page, text } = await openTerminal({ reason: 'access denied' })
  await expect.poll(text).toBe('Terminal failed to start — access denied + New Terminal')
  await page.evaluate(() => {
    answers['term.create'] = { ok: true, sessionId: 'term-2' }
  })
  // With no output on the screen, this only changes the choice; nothing starts before Enter is
  // pressed.
  await page.select('select', 'cmd')
  await page.keyboard.press('Enter') // "+ New Terminal" has the focus
  await expect
    .poll(() => page.$eval('.terminal-view', (view) => view.getAttribute('data-state')))
    .toBe('running')
  expect(await page.$eval(':focus', (focused) => focused.closest('.terminal-host') !== null)).toBe(true)
})
