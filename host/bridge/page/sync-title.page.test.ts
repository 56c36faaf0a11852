/*
 * Loads the title sync into an opened page with a stub connection, and checks that it neither
 * loses nor overwrites a title that the page has just set.
 */
import { expect, test } from 'vitest'
import { openPageWith } from '../../../src/testing/open-page-with'
import type * as syncTitleModule from './sync-title'

declare const { syncTitle }: typeof syncTitleModule

const page = await openPageWith()

test('a workspace event right after the page has changed its title keeps the new one', async () => {
  const module = `/@fs${new URL('sync-title.ts', import.meta.url).pathname}`
  await page.evaluate(`import('${module}').then((all) => void Object.assign(window, all))`)
  const titles = await page.evaluate(() => {
    let onWorkspaceChanged: (info: unknown) => void
    document.title = 'old'
    syncTitle({
      request: () => new Promise(() => {}),
      send() {},
      listen(_channel, listener) {
        onWorkspaceChanged = listener
        return () => {}
      },
      deliver() {},
    })
    return (['● new', '● newer', 'newest'] as const).map((title, index) => {
      document.title = title
      // This runs before any mutation observer can, so `updateTitle` must notice the new title
      // itself. The null name in the last round brings the page's own title back.
      onWorkspaceChanged({ name: index === 1 ? 'Folder' : null })
      return document.title
    })
  })
  expect(titles).toEqual(['● new', '● Folder — Tarnforge', 'newest'])
})
