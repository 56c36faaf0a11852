#!/usr/bin/env node
// Stands in for the report compiler. Options: those of lib/build-tool.mjs, and `error` (a message to fail with).
import { mkdirSync } from 'node:fs'
import { beginToolCall, finish, print, work } from './lib/build-tool.mjs'

const call = beginToolCall('modelmodule', 'output', 'labelspath')
print(`Compiling the reports of ${call.module}`)
await work(call.options)
mkdirSync(call.switches.output, { recursive: true })
const { error } = call.options
finish(call, error ? [{ type: 'Compile', severity: 'Error', message: error }] : [])
