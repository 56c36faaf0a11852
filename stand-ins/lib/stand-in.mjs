// Shared by all stand-in tools. The launcher that launcher.mjs writes sets STAND_IN_PATH to its own path.
import { spawn } from 'node:child_process'
import { appendFileSync, existsSync, readFileSync, renameSync, writeFileSync } from 'node:fs'

const installedPath = process.env.STAND_IN_PATH

/** Records this call and returns its arguments and the options that the stand-in was installed with. */
export function beginCall() {
  const args = process.argv.slice(2)
  record('call', { args, cwd: process.cwd(), pid: process.pid })
  const optionsPath = `${installedPath}.options.json`
  const options = existsSync(optionsPath) ? JSON.parse(readFileSync(optionsPath, 'utf8')) : {}
  return { args, options }
}

/** Replaces the options for the following calls. A call that reads them meanwhile gets the old ones. */
export function saveOptions(options) {
  if (!installedPath) return
  const temporaryPath = `${installedPath}.options.${process.pid}.tmp`
  writeFileSync(temporaryPath, JSON.stringify(options))
  renameSync(temporaryPath, `${installedPath}.options.json`)
}

/** Appends an entry to the stand-in's log, where tests read it by its kind. */
export function record(kind, data) {
  if (installedPath) appendFileSync(`${installedPath}.log.jsonl`, `${JSON.stringify({ kind, data })}\n`)
}

/** Starts a child that shares this process's pipes, and never resolves. Both run until they are killed. */
export function hangWithChild() {
  const child = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)'], { stdio: 'inherit' })
  record('hang', [process.pid, child.pid])
  return new Promise(() => setInterval(() => {}, 1000))
}
