// Shared by the stand-ins of the compiler and the stage tools. All of them take these options:
//   `delayMs`    how long the run takes
//   `hang`       start a child and never exit
//   `crash`      print half a character and die by a signal
//   `exitCode`   replaces the exit code that the findings would give
//   `log`        "broken" cuts off the XML log, "text" writes only the text log, "none" writes no log
//   `packages`   options for single packages, by name
import { existsSync, writeFileSync, writeSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { beginCall, hangWithChild } from './stand-in.mjs'

/** Parses the `-name=value` switches, with names in lower case. Exits if one is missing or the package is unknown. */
export function beginToolCall(packageSwitch, ...otherRequired) {
  const { args, options } = beginCall()
  const switches = {}
  for (const arg of args) {
    const [, name = '', value = ''] = /^-(\w+)(?:=(.*))?$/s.exec(arg) ?? []
    switches[name.toLowerCase()] = value
  }
  const missing = ['metadata', packageSwitch, ...otherRequired].find((name) => !switches[name])
  if (missing) exitWith(`Usage: the switch -${missing} is required.`)
  const module = switches[packageSwitch]
  const packageFolder = join(switches.metadata, module)
  if (!existsSync(packageFolder)) exitWith(`The module '${module}' was not found.`)
  return { switches, module, packageFolder, options: { ...options, ...options.packages?.[module] } }
}

export function print(...lines) {
  process.stdout.write(lines.map((line) => `${line}\r\n`).join(''))
}

/** Spends the time that the options ask for, and prints `lines` lines of progress evenly over it. */
export async function work({ delayMs = 0, lines = 0, hang, crash }) {
  if (crash) {
    writeSync(1, Buffer.from('€').subarray(0, 2))
    process.kill(process.pid, 'SIGKILL')
  }
  if (hang) await hangWithChild()
  const steps = Math.max(1, Math.min(lines, 100))
  let printed = 0
  for (let step = 1; step <= steps; step++) {
    const due = Math.round((lines * step) / steps)
    print(
      ...Array.from({ length: due - printed }, (_, index) => `Processing ${printed + index + 1} of ${lines}`),
    )
    printed = due
    await setTimeout(delayMs / steps)
  }
}

/** Writes the logs and sets the exit code. An item has `type`, `severity`, `moniker`, `message` and a location. */
export function finish({ switches, options }, items) {
  if (switches.log && options.log !== 'none') writeFileSync(switches.log, textLog(items))
  if (switches.xmllog && options.log !== 'none' && options.log !== 'text') {
    const xml = xmlLog(items)
    writeFileSync(switches.xmllog, options.log === 'broken' ? xml.slice(0, -40) : xml)
  }
  process.exitCode = options.exitCode ?? (count(items, 'Error') > 0 ? -1 : 0)
}

export function count(items, severity) {
  return items.filter((item) => item.severity === severity).length
}

export function textLine({ type, severity, elementType, path, line, column, message }) {
  const location = path ? `${elementType} ${path}: [(${line},${column}),(${line},${column + 1})]: ` : ''
  return `${type} ${severity.replace('Informational', 'Information')}: ${location}${message}`
}

function textLog(items) {
  const rule = '='.repeat(34)
  const counts = [`Errors: ${count(items, 'Error')}`, `Warnings: ${count(items, 'Warning')}`]
  return [rule, ...items.map(textLine), rule, ...counts, ''].join('\r\n')
}

function xmlLog(items) {
  return [
    '<?xml version="1.0" encoding="utf-8"?>',
    '<Diagnostics',
    `  GenerationTime="${new Date().toISOString()}">`,
    ...(items.length > 0 ? ['  <Items>', ...items.map(xmlItem), '  </Items>'] : ['  <Items />']),
    '  <Aliases />',
    '</Diagnostics>',
  ].join('\r\n')
}

function xmlItem(item) {
  const children = Object.entries({
    DiagnosticType: item.type,
    Severity: item.severity,
    Path: item.path,
    ElementType: item.elementType,
    Moniker: item.moniker,
    Line: item.line,
    Column: item.column,
    Message: item.message.replaceAll('&', '&amp;').replaceAll('<', '&lt;'),
  })
  const lines = children.map(([tag, value]) => (value ? `      <${tag}>${value}</${tag}>\r\n` : ''))
  return `    <Diagnostic>\r\n${lines.join('')}    </Diagnostic>`
}

function exitWith(message) {
  writeSync(1, `${message}\r\n`)
  process.exit(-1)
}
