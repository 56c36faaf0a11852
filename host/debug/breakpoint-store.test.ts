import { mkdirSync, readdirSync, rmdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { expect, test } from 'vitest'
import { createBreakpointStore } from './breakpoint-store'

function openStore(folder = tempFolder()) {
  const logged: string[] = []
  return {
    folder,
    logged,
    ...createBreakpointStore(join(folder, 'breakpoints.json'), (line) => logged.push(line)),
  }
}

test('entries are sanitized, stored under canonical keys, and survive a restart', () => {
  const store = openStore()
  store.replaceAll({
    files: {
      'file:///c%3A/a.xpp': [{ line: 1 }],
      'file:///C:/a.xpp': [
        { id: 'a', line: 3.7, condition: '', logMessage: 'x'.repeat(2500), other: 1 },
        { line: 4, enabled: false },
      ],
      'file:///invalid.xpp': [{ line: 0 }, { line: '3' }, null],
    },
  })
  expect(openStore(store.folder).snapshot().files).toEqual({
    'file:///c%3A/a.xpp': [
      { id: 'a', line: 3, enabled: true, logMessage: 'x'.repeat(2000) },
      { id: 'bp-main-2', line: 4, enabled: false },
    ],
  })
})

test('the breakpoints of a renamed file or folder are stored under the new name', () => {
  const store = openStore()
  const at = (line: number) => [{ id: `${line}`, line, enabled: true }]
  store.replaceAll({ files: { 'file:///Old/a.xml': at(1), 'file:///Older/b.xml': at(2) } })
  store.followRename({ from: '/Old', to: '/New' })
  expect(openStore(store.folder).snapshot().files).toEqual({
    'file:///New/a.xml': at(1),
    'file:///Older/b.xml': at(2),
  })
})

test('a payload is truncated to the limits, and one of the wrong shape changes nothing', () => {
  const store = openStore()
  const files = Array.from({ length: 2001 }, (_, n) => [`file:///${n}`, Array(n ? 1 : 600).fill({ line: 1 })])
  store.replaceAll({ files: Object.fromEntries(files) })
  expect([store.replaceAll(null).ok, store.replaceAll({ files: [] }).ok]).toEqual([false, false])
  const lists = Object.values(store.snapshot().files)
  expect([lists.length, lists[0]?.length]).toEqual([2000, 500])
})

test('a damaged file is moved aside and reported', () => {
  const store = openStore(tempFolder({ 'breakpoints.json': '{"files":' }))
  const [backup] = readdirSync(store.folder)
  expect(store.snapshot().files).toEqual({})
  expect(store.logged).toEqual([expect.stringContaining(`preserved at ${backup} and the store was reset`)])
})

test.each(['locked', 'missing', 'missing for one window'])(
  'a file that is %s at the start is not replaced by an empty list',
  (state) => {
    const folder = tempFolder()
    const path = join(folder, 'breakpoints.json')
    // Like a locked file, a folder can't be read.
    if (state === 'locked') mkdirSync(path)
    const store = openStore(folder)
    if (state !== 'locked') expect(store.snapshot().files).toEqual({})
    else {
      expect(store.snapshot).toThrow("breakpoints.json can't be read")
      rmdirSync(path)
    }
    const files = { 'file:///a.xml': [{ id: 'a', line: 1, enabled: true }] }
    writeFileSync(path, JSON.stringify({ version: 1, files }))
    if (state === 'missing for one window') expect(store.snapshot().files).toEqual(files)
    expect(store.replaceAll({ files: {} }).ok).toBe(false)
    expect(store.snapshot().files).toEqual(files)
    expect(store.replaceAll({ files: {} }).ok).toBe(true)
  },
)
