#!/usr/bin/env node
// Stands in for the Power Platform CLI. Options:
//   profiles    the environment URLs of the sign-ins; `auth create` adds one
//   active      the number of the active sign-in, 1 unless given; `auth select` and `auth create` change it
//   dotnetTool  true for the build without the ERP options
//   fail, hang  "auth", "select" or "deploy": the command that fails, or never ends
//   delayMs     how long a deploy takes
import { randomUUID } from 'node:crypto'
import { existsSync } from 'node:fs'
import { setTimeout } from 'node:timers/promises'
import { beginCall, hangWithChild, record, saveOptions } from './lib/stand-in.mjs'

const { args, options } = beginCall()
const { profiles = [], active = 1, dotnetTool = false, fail, hang, delayMs = 0 } = options
const argument = (flag) => (args.includes(flag) ? args[args.indexOf(flag) + 1] : undefined)
const commands = {
  'auth list': listProfiles,
  'auth select': selectProfile,
  'auth create': signIn,
  'package deploy': deploy,
}

console.log(
  `Microsoft PowerPlatform CLI\nVersion: 2.12.2 (${dotnetTool ? '.NET 8.0' : '.NET Framework 4.8'})\n`,
)
await (commands[args.slice(0, 2).join(' ')] ?? (() => refuse('Not a valid command.')))()

function refuse(message) {
  const erpOptions = dotnetTool ? '' : ' [--package-type] [--db-sync] [--modules]'
  console.log(
    `Error: ${message}\n\nUsage: pac package deploy [--environment] [--logConsole] [--package]${erpOptions}`,
  )
  process.exitCode = 1
}

function listProfiles() {
  console.log('Index Active Kind      Name User             Cloud  Type Environment Environment Url')
  for (const [index, url] of profiles.entries()) {
    const mark = index + 1 === active ? '*' : ' '
    console.log(
      `[${index + 1}]   ${mark}      UNIVERSAL      dev@demo.example Public User Demo Dev    ${url}/`,
    )
  }
}

async function selectProfile() {
  const index = Number(argument('--index'))
  if (hang === 'select') await hangWithChild()
  if (fail === 'select' || !profiles[index - 1]) return refuse('The profile could not be selected.')
  saveOptions({ ...options, active: index })
}

async function signIn() {
  if (args.includes('--deviceCode'))
    console.log(
      'To sign in, use a web browser to open the page https://login.example/device and enter the code ABCD12345 to authenticate.',
    )
  if (hang === 'auth') await hangWithChild()
  // Echoes the arguments, secret included, which is the worst that the real tool could do.
  if (fail === 'auth') return refuse(`Could not sign in with ${args.slice(2).join(' ')}`)
  saveOptions({
    ...options,
    profiles: [...profiles, argument('--environment').replace(/\/$/, '')],
    active: profiles.length + 1,
  })
  console.log('Authentication profile created')
}

async function deploy() {
  if (args.includes('--help')) return refuse('An unknown argument --help was passed.')
  if (profiles.length === 0)
    return refuse("No profiles were found on this computer. Please run 'pac auth create' to create one.")
  const packagePath = argument('--package')
  if (packagePath && !existsSync(packagePath)) return refuse(`The package ${packagePath} was not found.`)
  if (argument('--db-sync') === 'Module' && !argument('--modules')) return refuse('--modules is required.')
  record('deploy', { environment: argument('--environment'), signIn: profiles[active - 1] })
  console.log(`Submitting to ${argument('--environment')}...\nOperation ID: ${randomUUID()}`)
  await (hang === 'deploy' ? hangWithChild() : setTimeout(delayMs))
  if (fail === 'deploy') return refuse('The operation failed on the server.')
  console.log('Package deployed successfully.')
}
