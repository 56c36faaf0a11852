// A debug adapter whose "program" walks through the lines of a file, and which records every request.
//
//   XPP_DAP_ADAPTER=node XPP_DAP_ADAPTER_ARGS='["stand-ins/debug-adapter.mjs", "--loop"]' npm start
//
// --program <file>   the file to walk through; by default the first one that is sent breakpoints
// --loop             start over at the last line instead of ending
// --burst <count>    print this many lines at the start
// --late-initialized send "initialized" only after "launch"; a file's breakpoints are ignored for good if they were
//                    sent before
// --late-launch      respond to "launch" only after "configurationDone"
// --silent <command> never respond to this request
// --crash <command>  exit on this request, with --exit-code or 3
// --close <command>  close the output on this request and stay alive
// --linger           stay alive after "terminated", "disconnect" and the end of the input
import { closeSync, readFileSync } from 'node:fs'
import { parseArgs } from 'node:util'
import { beginCall, record } from './lib/stand-in.mjs'

const THREAD_ID = 7
const LINE_DURATION_MS = 5

const optionsOfType = (type, ...names) => Object.fromEntries(names.map((name) => [name, { type }]))
const { values: options } = parseArgs({
  args: beginCall().args,
  options: {
    ...optionsOfType('string', 'program', 'burst', 'silent', 'crash', 'exit-code', 'close'),
    ...optionsOfType('boolean', 'loop', 'late-initialized', 'late-launch', 'linger'),
  },
})

/** Windows ignores letter case, as do real adapters there. */
const comparable = (path) => (process.platform === 'win32' ? path?.toLowerCase() : path)

const breakpointsByPath = new Map()
const ignoredPaths = new Set()
let program = options.program
let lines = []
let line = 0
let seq = 0
let timer
let isInitialized = false
/** After a pause, the program is in code whose file doesn't exist. */
let isInKernel = false
let respondToLaunch

const handlers = {
  initialize(_args, respond) {
    respond({ supportsConfigurationDoneRequest: true })
    if (!options['late-initialized']) sendInitialized()
  },
  setBreakpoints({ source, breakpoints }, respond) {
    program ??= source.path
    const path = comparable(source.path)
    if (!isInitialized) ignoredPaths.add(path)
    if (!ignoredPaths.has(path)) breakpointsByPath.set(path, breakpoints)
    respond({ breakpoints: breakpoints.map(({ line }) => ({ line, verified: isInitialized })) })
  },
  launch(_args, respond) {
    if (!isInitialized) sendInitialized()
    if (options['late-launch']) respondToLaunch = respond
    else respond()
  },
  configurationDone(_args, respond) {
    respond()
    respondToLaunch?.()
    lines = program ? readFileSync(program, 'utf8').split('\n') : ['']
    print(`Running ${program ?? 'an empty program'}`)
    for (let count = 1; count <= Number(options.burst ?? 0); count++) print(`output line ${count}`)
    run()
  },
  threads: (_args, respond) => respond({ threads: [{ id: THREAD_ID, name: 'main' }] }),
  stackTrace(_args, respond) {
    const top = { id: 1, name: lines[line - 1]?.trim() || 'run', line, column: 1, source: { path: program } }
    const kernel = { id: 3, name: 'wait', line: 1, column: 1, source: { path: `${program}.missing` } }
    respond({
      stackFrames: [...(isInKernel ? [kernel] : []), top, { id: 2, name: 'main', line: 1, column: 1 }],
    })
  },
  continue(_args, respond) {
    respond()
    run()
  },
  pause(_args, respond) {
    respond()
    stop('pause')
  },
  next: step,
  stepIn: step,
  stepOut: step,
  disconnect(_args, respond) {
    clearInterval(timer)
    sendEvent('terminated')
    respond()
  },
}

let input = Buffer.alloc(0)
process.stdin.on('data', (chunk) => {
  input = Buffer.concat([input, chunk])
  for (;;) {
    const [header, length] = /^Content-Length: (\d+)\r\n\r\n/.exec(input.toString('latin1')) ?? []
    if (!header || input.length < header.length + Number(length)) return
    const end = header.length + Number(length)
    handle(JSON.parse(input.toString('utf8', header.length, end)))
    input = input.subarray(end)
  }
})
process.stdin.on('end', () => (options.linger ? setInterval(() => {}, 1000) : process.exit()))

function handle({ seq: request_seq, command, arguments: args }) {
  record('request', { command, arguments: args })
  if (command === options.crash) process.exit(Number(options['exit-code'] ?? 3))
  if (command === options.close) return closeSync(1)
  if (command === options.silent || (options.close && command === 'disconnect')) return
  const respond = (fields) => send({ type: 'response', request_seq, command, ...fields })
  if (!handlers[command]) respond({ success: false, message: `unknown request ${command}` })
  else if ((args.threadId ?? THREAD_ID) !== THREAD_ID) respond({ success: false, message: 'no such thread' })
  else handlers[command](args, (body) => respond({ success: true, body }))
}

function run() {
  timer = setInterval(() => {
    if (!advance()) return
    const breakpoint = breakpointsByPath
      .get(comparable(program))
      ?.find((candidate) => candidate.line === line)
    if (breakpoint?.logMessage) print(breakpoint.logMessage)
    else if (breakpoint) stop('breakpoint')
  }, LINE_DURATION_MS)
}

function step(_args, respond) {
  respond()
  if (advance()) stop('step')
}

/** Moves to the next line; returns false if the program has ended. */
function advance() {
  if (line < lines.length || options.loop) {
    line = (line % lines.length) + 1
    return true
  }
  clearInterval(timer)
  sendEvent('exited', { exitCode: 0 })
  sendEvent('terminated')
  return false
}

function stop(reason) {
  clearInterval(timer)
  isInKernel = reason === 'pause'
  sendEvent('stopped', { reason, threadId: THREAD_ID })
}

function sendInitialized() {
  isInitialized = true
  sendEvent('initialized')
}

function print(text) {
  sendEvent('output', { category: 'stdout', output: `${text}\n` })
}

function sendEvent(event, body) {
  send({ type: 'event', event, body })
}

function send(message) {
  const body = JSON.stringify({ seq: ++seq, ...message })
  process.stdout.write(`Content-Length: ${Buffer.byteLength(body)}\r\n\r\n${body}`)
}
