#!/usr/bin/env node
// Stands in for an interactive PowerShell in the terminal: it runs the system's own shell and exits as that does.
import { spawn } from 'node:child_process'
import { beginCall } from './lib/stand-in.mjs'

beginCall()
const [program, ...args] = process.platform === 'win32' ? ['cmd.exe'] : ['bash', '--norc']
// Ctrl+C is meant for the shell's current command.
process.on('SIGINT', () => {})
const env = { ...process.env, PS1: 'PS \\w> ', HISTFILE: '' }
spawn(program, args, { stdio: 'inherit', env }).on('exit', (exitCode, signal) => {
  if (signal) process.kill(process.pid, signal)
  else process.exitCode = exitCode
})
