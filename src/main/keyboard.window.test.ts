import { expect, test } from 'vitest'
import { startApplication } from '../../host/testing/application'

test('files, symbols, problems, bookmarks and the cheat sheet are reachable by keyboard', async () => {
  const { page } = await startApplication()
  // The events are sent without waiting in between, so that a busy page can't make a chord time out.
  const press = (...chords: string[]) =>
    Promise.all(
      chords.flatMap((chord) => {
        const keys = chord.replace('Ctrl', 'Control').split('+') as 'Control'[]
        return [
          ...keys.map((key) => page.keyboard.down(key)),
          ...keys.toReversed().map((key) => page.keyboard.up(key)),
        ]
      }),
    )
  const waitForText = (selector: string, text: string) =>
    page.waitForSelector(`${selector} ::-p-text(${text})`)
  await waitForText('#statusbar', 'LSP: connected (db)')

  await press('Ctrl+p')
  await page.keyboard.type('SelfTestCdataClass')
  await press('Enter')
  await waitForText('#editor-breadcrumbs', 'SelfTestCdataClass')
  await waitForText('#status-problems', '× 1')

  await press('Ctrl+Shift+o')
  await waitForText('.quick-input-list', 'find')
  await page.keyboard.type('find')
  await press('Enter')
  await waitForText('#editor-breadcrumbs', 'find')

  await press('F8')
  await waitForText('#status-position', 'Ln 13')
  await press('Alt+F8')
  await page.waitForSelector('.marker-widget')
  await press('F8')
  await page.waitForSelector('.marker-widget', { hidden: true })
  await press('Escape', 'Ctrl+k', 'Ctrl+k')
  expect(await page.$eval('.bookmark-line', ({ textContent }) => textContent)).toBe('Ln 13')

  await press('Ctrl+k', 'Ctrl+s')
  await page.keyboard.type('bookmark')
  await waitForText('#cheat-sheet', 'Ctrl+0…9')
  // Shortcuts don't act on the editor behind the dialog, except the one that closes the dialog again.
  await press('F1', 'Ctrl+w', 'Ctrl+k', 'Ctrl+s')
  await page.waitForSelector('#cheat-sheet', { hidden: true })
  await press('F1')
  await page.keyboard.type('next problem')
  await waitForText('.quick-open-list', 'F8')
  await press('Escape')

  // Hiding the focused view moves the focus to the editor.
  await press('Ctrl+Shift+f')
  await page.waitForFunction(() => document.activeElement!.id === 'search-view-input')
  // The next keys must not overtake a cut, which they would replace.
  await page.keyboard.type('old')
  await press('Ctrl+a', 'Ctrl+x', 'n', 'e', 'w', 'Ctrl+v')
  await page.waitForFunction(() => (document.activeElement as HTMLInputElement).value === 'newold')
  await press('Ctrl+b')
  await page.waitForFunction(() => document.activeElement!.closest('.monaco-editor'))
  await press('Ctrl+End', 'Shift+Home', 'Ctrl+x', 'n', 'e', 'w', 'Ctrl+v')
  await page.waitForFunction(() =>
    document.querySelector('.view-lines')!.textContent.includes('new</AxClass>'),
  )

  await press('Ctrl+m')
  await waitForText('.monaco-editor-overlaymessage', 'Press Ctrl+M in the editor')
  await press('Ctrl+m')
  await waitForText('.monaco-editor-overlaymessage', 'Tab indents again')
  // The box of Go to Line can't get the focus back, because it closes without it.
  await press('Ctrl+g')
  await page.waitForSelector('.quick-input-widget :focus')
  await press('Ctrl+p', 'Escape', 'o', 'k')
  await page.waitForFunction(() =>
    document.querySelector('.view-lines')!.textContent.includes('</AxClass>ok'),
  )
})
