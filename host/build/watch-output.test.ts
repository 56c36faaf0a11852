/*
 * Runs the watcher on real files in a temporary folder: on output that counts as this program's
 * own build, to see that a later write is noticed, and on another program's, to see that fresh
 * files are watched for a while first.
 */
import { utimesSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import { watchOutput } from './watch-output'

function setUp(isOwnBuild: boolean) {
  const root = tempFolder({ 'Fleet/bin/Fleet.dll': 'old', 'Fleet/Resources/de/Fleet.dll': 'old' })
  // `Missing` has no folder, so both readings give the same text and it never counts as changed.
  const watch = () =>
    watchOutput({ hasBuilt: async () => isOwnBuild }, { sources: root, compiled: root }, ['Fleet', 'Missing'])
  return { root, watch, write: (path: string) => writeFileSync(join(root, path), 'changed') }
}

test.each(['Fleet/bin/Fleet.dll', 'Fleet/bin/Added.md', 'Fleet/Resources/de/Fleet.dll'])(
  'output whose %s is written while it is read is refused',
  async (path) => {
    const { watch, write } = setUp(true)
    const requireUnchanged = await watch()
    await requireUnchanged()
    write(path)
    await expect(requireUnchanged()).rejects.toThrow('writing the compiled output of Fleet')
  },
)

test("another program's build that pauses is refused, and one that has just ended is waited for", async () => {
  const { root, watch, write } = setUp(false)
  const age = (seconds: number) => {
    const time = Date.now() / 1000 - seconds
    for (const path of ['bin/Fleet.dll', 'Resources/de/Fleet.dll'])
      utimesSync(join(root, 'Fleet', path), time, time)
  }
  // Two of the three quiet seconds have passed, so the watcher waits about one more, and the write
  // after 500 ms falls into it.
  age(2)
  const watching = watch()
  // The first look at the files takes milliseconds.
  const writing = delay(500).then(() => write('Fleet/bin/Fleet.dll'))
  await expect(watching).rejects.toThrow('writing')
  await writing
  age(2)
  await (await watch())()
})
