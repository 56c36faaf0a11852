#!/usr/bin/env node
// Stands in for the label compiler, which exits 0 even when it fails.
// Options: those of lib/build-tool.mjs, `error` (a line for the error log), `reportedExitCode`,
// and `quiet` (the closing line goes to the output log only).
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beginToolCall, finish, print, work } from './lib/build-tool.mjs'

const call = beginToolCall('modelmodule', 'output')
const { switches, module, options } = call
print(`Compiling Primary Resource file for ${module}`)
await work(options)
// Like the real tool, this fails if the output folder doesn't exist.
writeFileSync(join(switches.output, `${module}.dll`), '')
if (switches.errlog) writeFileSync(switches.errlog, options.error ? `${options.error}\r\n` : '')
const closingLine = `Completed label compilation in 00:00:01 with exit code ${options.reportedExitCode ?? 0}`
if (options.quiet) writeFileSync(switches.outlog, `${closingLine}\r\n`)
else print('Done!', closingLine)
finish(call, [])
