/*
 * Runs the page storage against fake pages, whose scripts work on a plain object instead of a
 * browser's storage, and lets it write to a real temporary folder. A second storage created on the
 * same folder stands for the next start of the application. The first one is flushed before that,
 * because its scheduled write would come too late.
 */
import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { runInNewContext } from 'node:vm'
import { setUnexpectedReporter } from '@tarn-forge/common/report-unexpected'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test, vi } from 'vitest'
import type { DevtoolsSession } from './devtools'
import { createPageStorage } from './page-storage'

/** A page that runs the scripts it is sent on its own `localStorage`. */
function pageOf(origin: string, items: Record<string, string>) {
  // `clear` isn't enumerable, so `{ ...localStorage }` and `Object.keys` see only the stored
  // items. It is configurable because a test may wrap the same object twice, and the second
  // definition would throw otherwise.
  const localStorage = Object.defineProperty(items, 'clear', {
    configurable: true,
    value: () => {
      for (const key of Object.keys(items)) delete items[key]
    },
  })
  const location = { origin, protocol: origin.replace(/\/.*/, '') }
  // Where the script yields `undefined`, as it does for another origin, `JSON.parse` throws, and
  // the storage treats that like a page that is still loading.
  const send = async (_command: string, { expression }: { expression: string }) => ({
    result: { value: JSON.parse(JSON.stringify(runInNewContext(expression, { location, localStorage }))) },
  })
  return { send } as unknown as DevtoolsSession
}

test('the layout follows the user to another origin and back', async () => {
  const folder = tempFolder()
  const [plain, isolated] = [{ layout: 'wide' }, {} as Record<string, string>]
  const first = createPageStorage(folder)
  await first.importFrom(pageOf('http://tarnforge.localhost', plain))
  await first.restore(pageOf('isolated-app://a', isolated), 'isolated-app://a')
  expect(isolated).toEqual({ layout: 'wide' })

  isolated.layout = 'narrow'
  // The copy already has this origin, so the page's newer "narrow" is read and not overwritten
  // with "wide".
  await first.restore(pageOf('isolated-app://a', isolated), 'isolated-app://a')
  first.flush()
  await createPageStorage(folder).restore(
    pageOf('http://tarnforge.localhost', plain),
    'http://tarnforge.localhost',
  )
  expect(plain).toEqual({ layout: 'narrow' })
})

test('the layout is restored after the browser has deleted it', async () => {
  const folder = tempFolder()
  const origin = 'isolated-app://a'
  const first = createPageStorage(folder)
  await first.restore(pageOf(origin, { layout: 'wide' }), origin)
  first.flush()
  // The origin is unchanged but the page has no items while the copy has one, so a second exchange
  // writes them back.
  const cleared: Record<string, string> = {}
  await createPageStorage(folder).restore(pageOf(origin, cleared), origin)
  expect(cleared).toEqual({ layout: 'wide' })
})

test('a page that has failed to load is not waited for', async () => {
  const errorPage = pageOf('chrome-error://chromewebdata', {})
  await expect(createPageStorage(tempFolder()).importFrom(errorPage)).rejects.toThrow('did not load')
})

test('quitting goes on if the copy cannot be written', async () => {
  const folder = tempFolder()
  const storage = createPageStorage(folder)
  await storage.restore(pageOf('isolated-app://a', {}), 'isolated-app://a')
  // A folder in the place of the file makes the write fail. It comes after `restore`, since
  // without a copy `flush` would write nothing.
  mkdirSync(join(folder, 'page-storage.json'))
  const report = vi.fn()
  setUnexpectedReporter(report)
  expect(storage.flush).not.toThrow()
  expect(report).toHaveBeenCalledOnce()
})
