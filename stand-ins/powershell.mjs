#!/usr/bin/env node
// Stands in for `powershell -NoProfile -Command <statements>` with the module d365fo.tools.
// Options: `installed` (false hides the module), `hangInProbe`; for a sync `delayMs`, `hang`, `exitCode`, and
// `warning` (a text to fail with the way the cmdlets do: wrapped, and with exit code 0).
import { print, work } from './lib/build-tool.mjs'
import { beginCall } from './lib/stand-in.mjs'

const { args, options } = beginCall()
const { installed = true, warning, exitCode = 0 } = options
// Without the statement that sets the output's encoding.
const command = (args[args.indexOf('-Command') + 1] ?? '').replace(/^try \{.*?\} catch \{\}; /, '')

if (command.includes('Get-Module -ListAvailable d365fo.tools')) {
  await work({ hang: options.hangInProbe })
  if (installed) print('yes')
} else if (installed && command.startsWith('Get-D365ProductInformation')) {
  await work({ hang: options.hangInProbe })
  print(
    '',
    'ApplicationBuild : 10.0.2095.33',
    'PlatformBuild    : 7.0.7690.33',
    'PlatformName     : Update68',
    '',
  )
} else if (!installed || !/^Invoke-D365DbSync(Partial)?\b/.test(command)) {
  fail(`The term '${command.split(' ')[0]}' is not recognized as the name of a cmdlet.`)
} else if (/-Sync\w*List\s*(-|$)/.test(command)) {
  fail('Missing an argument for a parameter.')
} else {
  await work(options)
  if (warning) print(...`WARNING: [09:15:04][Invoke-Process] ${warning}`.match(/\S.{0,48}(?=\s|$)|\S+/g))
  else
    print(
      'Log level - Warning | Failed to drop a view: SqlException',
      'Sync finished and took 1410 milliseconds.',
    )
  process.exitCode = exitCode
}

function fail(message) {
  console.error(message)
  process.exitCode = 1
}
