/*
 * Checks that text kept before an interrupted rename comes back under the new name, with its
 * content and its disk hash adjusted.
 */
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { testHost } from '../testing/test-host'
import { startSaveRecovery } from './save-recovery'
import { createUnsavedTexts } from './unsaved-texts'

test('unsaved text follows a rename that was interrupted before', async () => {
  const host = testHost()
  const lost = createUnsavedTexts<string>(join(host.shell.dataFolder, 'Recovery'))
  lost.keep('lost page', { uri: 'file:///Foo.xml', text: 'class Foo', diskHash: '1-2' })
  // The service below shares nothing with this store but the folder, so the text has to be there
  // before the service looks for it.
  await lost.settled()

  const element = { oldName: 'Foo', newName: 'Bar', oldHash: '1-2', newHash: '3-4' }
  const repairs = { notices: ['renamed'], renamed: [{ from: '/Foo.xml', to: '/Bar.xml', element }] }
  const texts = startSaveRecovery(host, repairs, (renamed) =>
    texts.followRename(renamed, async (text, from, to) => text.replace(from, to)),
  )
  expect(await host.request('files:recover')).toEqual({
    texts: [{ uri: 'file:///Bar.xml', text: 'class Bar', diskHash: '3-4' }],
    notices: ['renamed'],
  })
})
