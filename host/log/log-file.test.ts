/*
 * Writes records to log files in temporary folders and reads the files back from disk. The tests
 * cover the line format, the change of day, rotation by size, recovery after a failed write, and
 * the operation ids.
 */
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { hostname } from 'node:os'
import { join } from 'node:path'
import { removePathSync } from '@tarn-forge/common/remove-path'
import { tempFolder } from '@tarn-forge/testing/temp-folder'
import { afterEach, expect, test, vi } from 'vitest'
import { createLogFile, logFileNameFor } from './log-file'

// Fake time and the silenced console must not leak into the next test, even when one fails.
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const todaysFile = (dataFolder: string) => join(dataFolder, 'Logs', logFileNameFor(new Date()))
const lines = (path: string) => readFileSync(path, 'utf8').trimEnd().split('\n')
const record = (msg: string) => ({ level: 'info', channel: 'aot', msg })

test('a record is one compact line with its keys in order', () => {
  vi.useFakeTimers({ now: Date.UTC(2026, 0, 31, 23, 59, 59, 7) })
  const folder = tempFolder()
  const log = createLogFile(folder)
  log.record({ ...record('Größe'), opId: 'op-1-abc' })
  log.record(record('plain'))

  const common = `"machine":${JSON.stringify(hostname())},"pid":${process.pid}}`
  expect(lines(join(folder, 'Logs', 'tarn-forge-2026-01-31.jsonl'))).toEqual([
    `{"ts":"2026-01-31T23:59:59.007Z","level":"info","channel":"aot","msg":"Größe","opId":"op-1-abc",${common}`,
    `{"ts":"2026-01-31T23:59:59.007Z","level":"info","channel":"aot","msg":"plain",${common}`,
  ])

  // The same log object has to move to a new file once the UTC date changes, so that file holds
  // only this record.
  vi.setSystemTime(Date.UTC(2026, 1, 1))
  log.record(record('next day'))
  expect(lines(todaysFile(folder))).toHaveLength(1)
})

test('a full file is rotated and two backups are kept', () => {
  const dataFolder = tempFolder()
  const folder = `${dataFolder}/Logs`
  const name = logFileNameFor(new Date())
  createLogFile(dataFolder).record(record('ä'))
  // Without an encoding, this is the length in bytes, which is what the limit counts: "ä" takes
  // two, and so does "ö" below.
  const lineLength = readFileSync(`${folder}/${name}`).length

  // Room for exactly two lines; a new log file object counts what is on disk already.
  const log = createLogFile(dataFolder, 2 * lineLength)
  log.record(record('ö'))
  expect(lines(`${folder}/${name}`)).toHaveLength(2)

  // A line over the limit is still written whole, after the two short lines have moved to ".1".
  log.record(record('a line that is longer than the whole limit '.repeat(20)))
  expect(lines(`${folder}/${name}`)).toHaveLength(1)
  log.record(record('3'))
  log.record(record('a line that is longer than the whole limit '.repeat(20)))

  // Three rotations have taken place. The last one moved the first long line from ".1" to ".2",
  // replacing the two short lines there, and "3" to ".1".
  expect(readdirSync(folder).sort()).toEqual([name, `${name}.1`, `${name}.2`])
  expect(lines(`${folder}/${name}.1`)).toEqual([expect.stringContaining('"msg":"3"')])
  expect(lines(`${folder}/${name}.2`)).toEqual([expect.stringContaining('longer than')])
})

test('a record that cannot be written goes to the console, and logging recovers', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  const folder = tempFolder({ Logs: 'a file where the folder should be' })
  const log = createLogFile(folder)
  log.record(record('lost'))
  expect(warn.mock.calls).toEqual([
    [expect.stringContaining('[logger] file logging failed, falling back to console: ')],
    ['[aot] lost'],
  ])

  // With the blocking file gone, the next record creates the folder. The lost one is not written
  // later.
  removePathSync(`${folder}/Logs`)
  log.record(record('kept'))
  expect(existsSync(todaysFile(folder))).toBe(true)
})

test('operation ids are numbered in order', () => {
  const log = createLogFile(tempFolder())
  // The method is passed on its own, so it must work without "this".
  const names = Array.from({ length: 3 }, log.newOpId)
  expect(names).toEqual([
    expect.stringMatching(/^op-1-[0-9a-z]{8}$/),
    expect.stringMatching(/^op-2-/),
    expect.stringMatching(/^op-3-/),
  ])
})
