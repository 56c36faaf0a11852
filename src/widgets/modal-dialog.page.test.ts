/*
 * Checks modal dialogs in a browser page: where the focus goes, which key or click closes them,
 * and what happens to typed text. Before a test, the focus is put on a button outside, to which it
 * should return after closing. `openTestDialog` opens a dialog with one field and a Save button,
 * whose callbacks write to `dialogEvents`. `state` then reads the events, the open dialogs and the
 * focus together, so one comparison covers them all.
 */
import { beforeEach, expect, test } from 'vitest'
import type * as focusClaim from '../dom/focus-claim'
import { openPageWith } from '../testing/open-page-with'
import { pause } from '../testing/pause'
import type * as buttons from './buttons'
import type { Dialog } from './dialog-frame'
import type * as prompts from './dialog-prompts'
import type * as fields from './fields'
import type * as modalDialog from './modal-dialog'
import type { DialogOptions } from './modal-dialog'

declare const { openModalDialog }: typeof modalDialog
declare const { claimForDialog }: typeof focusClaim
declare const { confirmDialog, promptDialog }: typeof prompts
declare const { formButton }: typeof buttons
declare const { textInput }: typeof fields
declare global {
  var dialogEvents: string[]
  var testDialog: Dialog
  var openTestDialog: (options?: Partial<DialogOptions>) => void
  var failWork: () => void
}

const page = await openPageWith(
  'dom/focus-claim',
  'widgets/modal-dialog',
  'widgets/dialog-prompts',
  'widgets/buttons',
  'widgets/fields',
)

/**
 * Nested dialogs are listed in document order, so the expected arrays name the form before the
 * confirmation on top of it.
 */
const state = () =>
  page.evaluate(() => ({
    events: dialogEvents,
    open: [...document.querySelectorAll('.dialog-backdrop')].map(({ id }) => id),
    focus: document.activeElement?.id,
  }))

beforeEach(() =>
  page.evaluate(() => {
    // Closing can still report `closed`, so the list of events is replaced after this and not
    // before.
    window.testDialog?.close()
    window.dialogEvents = []
    const outside = formButton('Outside', { id: 'outside' })
    document.querySelector('#editor')!.replaceChildren(outside)
    outside.focus()
    // Keeps the dialog opened last in `testDialog`. The given options are spread last and so
    // override the defaults.
    window.openTestDialog = (options) => {
      window.testDialog = openModalDialog({
        id: 'form',
        title: 'Test',
        content: [textInput({ id: 'name' })],
        buttons: [
          formButton('Save', { id: 'save', primary: true, onclick: () => dialogEvents.push('save') }),
        ],
        ids: { box: 'box' },
        onClose: () => dialogEvents.push('closed'),
        ...options,
      })
    }
  }),
)

test('a dialog replaces the one with its id, Tab cycles within it, and closing restores the focus', async () => {
  await page.evaluate(() => {
    // Replacement does not depend on `canClose`: the first dialog refuses to close, but still
    // reports `closed` when the second takes its place.
    openTestDialog({ canClose: () => false })
    openTestDialog()
  })
  await page.keyboard.press('Tab')
  expect(await state()).toEqual({ events: ['closed'], open: ['form'], focus: 'save' })
  await page.keyboard.press('Tab')
  expect((await state()).focus).toBe('name')
  // A click inside the dialog must leave it open; the one near the corner of the page hits the
  // backdrop and closes it.
  await page.click('.dialog-title')
  await page.mouse.click(5, 5)
  expect(await state()).toEqual({ events: ['closed', 'closed'], open: [], focus: 'outside' })
})

test('a dialog that arrives late waits until the one with its id, which the user is filling in, is closed', async () => {
  await page.evaluate(() => openTestDialog({ title: 'First' }))
  await page.keyboard.type('ty')
  await page.evaluate(() => {
    // Both calls below overwrite `testDialog`, but the later `close()` is meant for the dialog
    // that is still on screen.
    const first = testDialog
    openTestDialog({ title: 'Replaced' })
    openTestDialog({ title: 'Late' })
    window.testDialog = first
  })
  await page.keyboard.type('ped')
  const titleAndText = () =>
    page.$$eval('.dialog', (all) => all.map((box) => [box.ariaLabel, box.querySelector('input')!.value]))
  // The one `closed` comes from `Replaced`, which gave way to `Late` while both were waiting.
  // `First` kept the focus and received the rest of the word.
  expect([await titleAndText(), (await state()).events]).toEqual([[['First', 'typed']], ['closed']])
  await page.evaluate(() => testDialog.close())
  expect([await titleAndText(), (await state()).focus]).toEqual([[['Late', '']], 'name'])
  await page.keyboard.press('Escape')
  expect(await state()).toMatchObject({ open: [], focus: 'outside' })
})

test('a dialog that appears while the user types is not answered by the text', async () => {
  // The dialog opens when the first key is released, so the rest of the text and its line feed
  // arrive while Save has the focus. That Enter must not press Save; one after a pause does.
  await page.evaluate(() => addEventListener('keyup', () => openTestDialog({ content: [] }), { once: true }))
  await page.keyboard.type('some more text\n')
  expect(await state()).toEqual({ events: [], open: ['form'], focus: 'save' })
  await pause(page)
  await page.keyboard.press('Enter')
  expect((await state()).events).toEqual(['save'])
})

test('a dialog takes the focus from what the user has clicked while it was loading, and is not filled', async () => {
  await page.evaluate(() => {
    const field = textInput({ id: 'behind' })
    document.querySelector('#editor')!.append(field)
    const loaded = Promise.withResolvers<void>()
    const opened = claimForDialog(() => loaded.promise.then(() => openTestDialog()))
    // Takes the focus while the dialog is still loading, as a click would.
    field.focus()
    loaded.resolve()
    return opened
  })
  // The focus is on the dialog's box and not in its field, so the text reaches neither input. As
  // nothing was entered, Escape then closes the dialog without asking.
  await page.keyboard.type('text')
  expect(await state()).toMatchObject({ open: ['form'], focus: 'box' })
  expect(await page.$$eval('input', (all) => all.map(({ value }) => value))).toEqual(['', ''])
  await page.keyboard.press('Escape')
  expect(await state()).toMatchObject({ open: [], focus: 'behind' })
})

test('a failure focuses the control that it is about, and editing that removes it', async () => {
  const statusText = () => page.$eval('.status-line', ({ textContent }) => textContent)
  await page.evaluate(() => {
    openTestDialog()
    // Moves the focus away from the field first, so that its return shows the effect of
    // `showFailure`.
    document.querySelector<HTMLElement>('#save')!.focus()
    testDialog!.showFailure('enter a name', document.querySelector<HTMLElement>('#name')!)
  })
  expect([await statusText(), (await state()).focus]).toEqual(['enter a name', 'name'])
  await page.keyboard.type('x')
  expect(await statusText()).toBe('')
})

test('Escape closes a dialog in which only a search was typed', async () => {
  await page.evaluate(() => openTestDialog({ content: [textInput({ type: 'search' })] }))
  await page.keyboard.type('x')
  await page.keyboard.press('Escape')
  expect((await state()).open).toEqual([])
})

test('Escape and a click on the backdrop ask before they discard what was typed', async () => {
  await page.evaluate(() => openTestDialog())
  await page.keyboard.type('x')
  for (const close of [() => page.mouse.click(5, 5), () => page.keyboard.press('Escape')]) {
    await close()
    expect((await state()).open).toEqual(['form', 'discard-overlay'])
    // Escape answers the question with no, which must keep both the form and the focus in its
    // field. The typed `x` stays, so the second round asks again.
    await page.keyboard.press('Escape')
    expect(await state()).toEqual({ events: [], open: ['form'], focus: 'name' })
  }
  await page.keyboard.press('Escape')
  // Enter confirms that the text may be discarded, and this alone leads to the `closed` event.
  await page.keyboard.press('Enter')
  expect(await state()).toEqual({ events: ['closed'], open: [], focus: 'outside' })
})

test('a nested confirmation can veto closing, and Escape closes only the topmost dialog', async () => {
  await page.evaluate(() =>
    openTestDialog({ canClose: () => confirmDialog({ id: 'discard', title: 'Discard?' }) }),
  )
  await page.keyboard.press('Escape')
  expect((await state()).open).toEqual(['form', 'discard'])
  await page.keyboard.press('Escape')
  expect(await state()).toEqual({ events: [], open: ['form'], focus: 'name' })
  await page.keyboard.press('Escape')
  await page.keyboard.press('Enter')
  expect(await state()).toEqual({ events: ['closed'], open: [], focus: 'outside' })
})

test('a press on a disabled button leaves the focus in its field', async () => {
  await page.evaluate(() => {
    openTestDialog()
    document.querySelector<HTMLButtonElement>('#save')!.disabled = true
  })
  await page.click('#save')
  expect((await state()).focus).toBe('name')
})

test('a busy dialog cannot be submitted again or dismissed, and is usable after the work fails', async () => {
  await page.evaluate(() => {
    openTestDialog({ submitOnEnter: true })
    testDialog.parts.footer.append(formButton('Cancel'))
    // The promise stays pending until `failWork` rejects it, so the dialog remains busy during the
    // key presses and the click below.
    const work = () =>
      new Promise((_, reject) => {
        window.failWork = () => reject(new Error('refused'))
      })
    testDialog
      .whileBusy(document.querySelector('#save')!, 'saving…', work)
      .catch(({ message }) => testDialog.status.showError(message, document.getElementById('name')!))
  })
  const status = () =>
    page.evaluate(() => [testDialog.status.element.textContent, document.getElementById('name')!.ariaInvalid])
  await page.keyboard.press('Enter')
  await page.keyboard.press('Escape')
  await page.mouse.click(5, 5)
  expect(await status()).toEqual(['saving…', null])
  const lastButton = () => page.$eval('.dialog-buttons > :last-child', ({ textContent }) => textContent)
  // It hides the work, but can't stop it.
  expect(await lastButton()).toBe('Close')
  await page.evaluate(() => failWork())
  expect(await status()).toEqual(['refused', 'true'])
  expect(await lastButton()).toBe('Cancel')
  await page.keyboard.press('Enter')
  // A single `save` shows that the Enter pressed during the work had no effect, while the one
  // after the failure did.
  expect((await state()).events).toEqual(['save'])
  await page.evaluate(() => testDialog.status.clear())
  expect(await status()).toEqual(['', null])
})

// The initial `Old` is selected, so `x` replaces it and one Backspace empties it; the space at the
// end is trimmed. An empty name is a valid answer, unlike null for a cancelled prompt. In the last
// case, Escape asks about the changed text, and Enter agrees to discard it.
test.each([
  [['x', 'Space', 'Enter'], 'x'],
  [['Backspace', 'Enter'], ''],
  [['Escape'], null],
  [['x', 'Escape', 'Enter'], null],
] as const)('the keys %j in a prompt resolve to %j', async (keys, expected) => {
  // Not awaited yet, because the promise settles when the prompt is answered by the keys below.
  const result = page.evaluate(() => promptDialog({ id: 'prompt', title: 'Name', input: { value: 'Old' } }))
  await page.waitForSelector('#prompt')
  for (const key of keys) await page.keyboard.press(key)
  expect(await result).toBe(expected)
})
