#!/usr/bin/env node
// Stands in for bin/SysTestConsole.17.0.exe. It "runs" the test methods that it finds in the files of the requested
// classes and of their base classes.
// Options: `fail` and `skip` (method names), `delayMs` per test, `stdout` and `stderr` (extra text), `exitCode`,
// `resultXml` (the file's text, or null for no file), and `hang` (start a child after the first test and never exit).
import { existsSync, readdirSync, readFileSync, realpathSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { beginCall, hangWithChild } from './lib/stand-in.mjs'

const TEST_METHOD = /\[SysTestMethod[^\]]*\][^(]*?void\s+(\w+)|void\s+(test\w*)\s*\(/g

const { args, options } = beginCall()
const { fail = [], skip = [], delayMs = 300, stdout = '', stderr = '', hang = false } = options
const [, classList] = /^\/test:(\S+)$/.exec(args[0]) ?? []
const [, resultPath] = /^\/xml:(.+)$/.exec(args[1]) ?? []
if (args.length !== 3 || !classList || !resultPath || args[2] !== '/unattended')
  die('usage: SysTestConsole /test:A,B /xml:<file> /unattended')
if (realpathSync('.') !== realpathSync(dirname(process.env.STAND_IN_PATH)))
  die('the working folder must be the folder of the executable')

process.stdout.write(`Executing test(s) ....\n${stdout}`)
const tests = findTests(classList.split(','))
for (const { name, outcome } of tests) {
  if (delayMs > 0) await delay(delayMs)
  console.log(`${outcome} ${name}`)
  if (hang) break
}
if (hang) await hangWithChild()

const failed = tests.filter(({ outcome }) => outcome === 'Failed').length
console.log(`Rainier Test Suite : ${tests.length} Run, ${failed} Failed`)
process.stderr.write(stderr)
const { resultXml = toResultXml(tests), exitCode = failed > 0 ? 2 : 0 } = options
if (resultXml !== null) writeFileSync(resultPath, resultXml)
process.exitCode = exitCode

function die(message) {
  console.error(message)
  process.exit(1)
}

function findTests(classNames) {
  const classFolders = subfolders('..')
    .flatMap(subfolders)
    .map((model) => join(model, 'AxClass'))
  const testsOf = (className, derived = []) => {
    const file = classFolders.map((folder) => join(folder, `${className}.xml`)).find(existsSync)
    if (!file || derived.includes(file)) return []
    const source = readFileSync(file, 'utf8')
    const [, baseClass] = /\bclass\s+\w+\s+extends\s+(\w+)/i.exec(source) ?? []
    const inherited = baseClass ? testsOf(baseClass, [...derived, file]) : []
    return [
      ...new Set([...source.matchAll(TEST_METHOD)].map((match) => match[1] ?? match[2]).concat(inherited)),
    ]
  }
  return classNames.flatMap((className) =>
    testsOf(className).map((method) => {
      const outcome = fail.includes(method) ? 'Failed' : skip.includes(method) ? 'Skipped' : 'Passed'
      return { name: `${className}.${method}`, outcome }
    }),
  )
}

/** Includes linked folders: packages can be linked into the store. */
function subfolders(folder) {
  const paths = readdirSync(folder).map((name) => join(folder, name))
  return paths.filter((path) => statSync(path, { throwIfNoEntry: false })?.isDirectory())
}

function toResultXml(tests) {
  const cases = tests.map(({ name, outcome }) => {
    const tag = `<test-case name="${name}" success="${outcome !== 'Failed'}" time="${delayMs}" skipped="${outcome === 'Skipped'}"`
    if (outcome !== 'Failed') return `${tag} />`
    return `${tag}><failure><message>Wrong rate (Expected: &lt;5&gt;; Actual: 4)</message></failure></test-case>`
  })
  return `<?xml version="1.0" encoding="utf-8" standalone="yes"?><!-- Created by SysTestListenerXML --><test-results><test-suite name="Rainier Test Suite"><results>${cases.join('')}</results></test-suite></test-results>`
}
