#!/usr/bin/env node
// Stands in for any tool whose arguments don't affect its result.
// Options: `stdout` and `stderr` (text to print), `exitCode`, and `hang` (start a child and never exit).
import { beginCall, hangWithChild } from './lib/stand-in.mjs'

const { stdout = '', stderr = '', exitCode = 0, hang = false } = beginCall().options
process.stdout.write(stdout)
process.stderr.write(stderr)
if (hang) await hangWithChild()
process.exitCode = exitCode
