#!/usr/bin/env node
// Stands in for the best-practice checker. It reports STANDIN_BP in the sources of one model as a warning.
// Options: those of lib/build-tool.mjs, and `severity` (of its findings).
import { beginToolCall, count, finish, print, textLine, work } from './lib/build-tool.mjs'
import { findMarkers, readElements } from './lib/element-sources.mjs'

const call = beginToolCall('module', 'model')
print('Enabled rules: *')
await work(call.options)

const elements = readElements(call.packageFolder).filter(({ model }) => model === call.switches.model)
const items = elements
  .flatMap((element) => findMarkers(element, /STANDIN_BP/))
  .map(({ location }) => ({
    ...location,
    type: 'BestPractices',
    severity: call.options.severity ?? 'Warning',
    moniker: 'BPErrorUnknownLabel',
    message: "Unknown label 'STANDIN_BP'.",
  }))
for (const item of items) print(textLine(item))
print(`${elements.length} elements processed.`)
print(`Warnings: ${count(items, 'Warning')}`, `Errors: ${count(items, 'Error')}`)
finish(call, items)
