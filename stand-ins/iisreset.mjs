#!/usr/bin/env node
// Stands in for `iisreset`. Options: `delayMs`, `hang`, and `exitCode` (anything but 0 denies access).
import { setTimeout } from 'node:timers/promises'
import { beginCall, hangWithChild } from './lib/stand-in.mjs'

const { delayMs = 0, hang = false, exitCode = 0 } = beginCall().options
if (exitCode === 0) {
  console.log('\nAttempting stop...')
  await (hang ? hangWithChild() : setTimeout(delayMs))
  console.log(
    'Internet services successfully stopped\nAttempting start...\nInternet services successfully restarted',
  )
} else {
  console.log('\nAccess denied, you must be an administrator of the remote computer to use this command.')
  process.exitCode = exitCode
}
