import { expect, test } from 'vitest'
import { startApplication } from '../../host/testing/application'

test('a file, a symbol, the next problem, a bookmark and the shortcuts, all without a mouse', async () => {
  const { page } = await startApplication()
  const press = async (...chords: string[]) => {
    for (const chord of chords) {
      const keys = chord.replace('Ctrl', 'Control').split('+') as 'Control'[]
      for (const key of keys) await page.keyboard.down(key)
      for (const key of keys.toReversed()) await page.keyboard.up(key)
    }
  }
  const shows = (selector: string, text: string) => page.waitForSelector(`${selector} ::-p-text(${text})`)
  await shows('#statusbar', 'LSP: connected (db)')

  await press('Ctrl+p')
  await page.keyboard.type('SelfTestCdataClass')
  await press('Enter')
  await shows('#editor-breadcrumbs', 'SelfTestCdataClass')
  await shows('#status-problems', '× 1')

  await press('Ctrl+Shift+o')
  await shows('.quick-input-list', 'find')
  await page.keyboard.type('find')
  await press('Enter')
  await shows('#editor-breadcrumbs', 'find')

  await press('F8')
  await shows('#status-position', 'Ln 13')
  await press('Escape', 'Ctrl+k', 'Ctrl+k')
  expect(await page.$eval('.bookmark-line', ({ textContent }) => textContent)).toBe('Ln 13')

  await press('Ctrl+k', 'Ctrl+s')
  await page.keyboard.type('bookmark')
  await shows('#cheat-sheet', 'Ctrl+0…9')
  await press('Escape', 'F1')
  await page.keyboard.type('next problem')
  await shows('.quick-input-list', 'F8')
  await press('Escape')

  // A view that is hidden while it has the focus leaves it to the editor.
  await press('Ctrl+Shift+f')
  await page.waitForFunction(() => document.activeElement!.id === 'search-view-input')
  await press('Ctrl+b')
  await page.waitForFunction(() => document.activeElement!.closest('.monaco-editor'))
})
