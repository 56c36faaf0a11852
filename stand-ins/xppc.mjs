#!/usr/bin/env node
// Stands in for the X++ compiler. It reports STANDIN_ERROR, STANDIN_WARNING and TODO comments in the sources.
// The assembly that it writes into `bin` is the text of the elements it compiled.
// Options: those of lib/build-tool.mjs, `lines` (of progress output) and `warnings` (how many to add).
import { mkdirSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { beginToolCall, count, finish, print, work } from './lib/build-tool.mjs'
import { findMarkers, readElements } from './lib/element-sources.mjs'

/**
 * Maps an element's kind to the switch that lists names of that kind. Kinds not in it are compiled
 * only when no such switch is given, or by an incremental run.
 */
const ELEMENT_SWITCHES = { Table: 'tables', Class: 'classes', Query: 'queries', Form: 'forms', Enum: 'enums' }

const call = beginToolCall('modelmodule', 'output')
const { switches, module, packageFolder, options } = call
const assembly = join(switches.output, `Dynamics.AX.${module}.dll`)
/**
 * Must be read before writeOutput replaces the assembly. Without an assembly it is 0, so an
 * incremental run takes every element.
 */
const lastCompile = statSync(assembly, { throwIfNoEntry: false })?.mtimeMs ?? 0

print('Microsoft (R) X++ Compiler 7.0.7996.33')
const elements = readElements(packageFolder).filter(isSelected)
await work(options)

const items = [...elements.flatMap(diagnose), ...extraWarnings()]
// After an error the old assembly keeps its time, so the next incremental run selects the same
// changed elements again.
if (count(items, 'Error') === 0 && elements.length > 0) writeOutput()
const status = { type: 'Generation', severity: 'Informational', message: 'Is Runtime Services mode: False' }
finish(call, [status, ...items])

/**
 * Rounded up, so 1.2 seconds print as 00:00:02; a run that selected nothing prints 00:00:00.
 */
const seconds = elements.length > 0 ? Math.ceil(process.uptime()) : 0
print(
  `${module} compilation completed.`,
  `Elapsed time: ${new Date(seconds * 1000).toISOString().slice(11, 19)}`,
)

/**
 * An incremental run ignores the name switches. Otherwise a single name switch restricts the whole
 * run: with only "classes" given, tables are left out because their switch is undefined.
 */
function isSelected({ kind, name, relativePath }) {
  if ('incremental' in switches) return statSync(join(packageFolder, relativePath)).mtimeMs > lastCompile
  if (!Object.values(ELEMENT_SWITCHES).some((name) => name in switches)) return true
  const names = switches[ELEMENT_SWITCHES[kind]]
  // -enums has no value and selects all of them.
  return names === '' || names?.split(',').includes(name)
}

/**
 * Each marker is searched separately, and findMarkers yields one match per line. A line with
 * STANDIN_ERROR twice gives one error, but a line can give both an error and a task.
 */
function diagnose(element) {
  const report = (marker, type, severity, moniker, describe) =>
    findMarkers(element, marker).map(({ location, text }) => ({
      ...location,
      type,
      severity,
      moniker,
      message: describe(text),
    }))
  return [
    ...report(/STANDIN_ERROR/, 'Compile', 'Error', 'NotDeclared', (text) => `'${text}' is not declared.`),
    ...report(/STANDIN_WARNING/, 'Compile', 'Warning', 'Obsolete', (text) => `'${text}' is obsolete.`),
    ...report(/\/\/\s*todo\b.*/i, 'TaskListItem', 'Informational', 'TaskListItem', (text) =>
      text.slice(2).trim(),
    ),
  ]
}

/**
 * The warnings go round the compiled classes: five over two classes land on 0, 1, 0, 1, 0. With no
 * class, index % 0 is NaN, the lookup is undefined, and the module's name is used.
 */
function extraWarnings() {
  const classes = elements.filter(({ kind }) => kind === 'Class')
  return Array.from({ length: options.warnings ?? 0 }, (_, index) => ({
    type: 'Compile',
    severity: 'Warning',
    moniker: 'UnusedVariable',
    path: `dynamics://Class/${classes[index % classes.length]?.name ?? module}`,
    elementType: 'Class',
    line: 1,
    column: 1,
    message: `The variable 'unused${index}' is never used.`,
  }))
}

/**
 * The assembly holds just the elements of this run. relativePath begins with the model, so a copy
 * lands in XppMetadata/<model>/<folder>; readElements skips XppMetadata, so copies there aren't
 * taken for a model's sources.
 */
function writeOutput() {
  write(assembly, elements.map(({ text }) => text).join('\n'))
  const compilerMetadata = join(switches.compilermetadata ?? switches.metadata, module, 'XppMetadata')
  for (const { relativePath, text } of elements) write(join(compilerMetadata, relativePath), text)
}

function write(path, text) {
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, text)
}
