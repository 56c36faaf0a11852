#!/usr/bin/env node
// Stands in for the Kimi API: `node stand-ins/chat-server.mjs [script.json] [port]` prints the value for
// XPP_KIMI_BASE_URL. Any key that begins with "sk-" is accepted.
//
// A script is a list of steps, one for each completion. When none is left, the server echoes the last message.
//   text       the reply, sent word by word; a list is sent entry by entry
//   toolCalls  [{ "name": …, "arguments": an object or raw text }]
//   delayMs    the pause after each event
//   end        "cut" drops the connection inside a character, "early" omits the finish reason, "hang" goes silent,
//              "error" sends an error with `message`, and "length" reports that the reply was cut off
//   status     sends this HTTP error instead, with `type` and `message` or a raw `body`, and `headers`
//   repeat     true plays this step for every further completion
// PUT /script replaces the script. GET /requests lists the completions so far as { body, closed }.
import { readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { json } from 'node:stream/consumers'
import { setTimeout as delay } from 'node:timers/promises'

const MODELS = ['kimi-k3', 'kimi-k2.7-code', 'kimi-k2.7-code-highspeed', 'kimi-k2.6']
const FIXED_PARAMETERS = ['temperature', 'top_p', 'n', 'presence_penalty', 'frequency_penalty']

const [scriptPath, port = '0'] = process.argv.slice(2)
let script = scriptPath ? JSON.parse(readFileSync(scriptPath, 'utf8')) : []
const requests = []

const server = createServer((request, response) =>
  route(request, response).catch((error) => {
    if (response.headersSent) return response.destroy()
    sendError(response, {
      status: 400,
      type: 'invalid_request_error',
      message: `Invalid request: ${error.message}`,
    })
  }),
)
server.listen(Number(port), '127.0.0.1', () => console.log(`http://127.0.0.1:${server.address().port}/v1`))

async function route(request, response) {
  const endpoint = `${request.method} ${request.url}`
  if (endpoint === 'GET /requests') return sendJson(response, requests)
  if (endpoint === 'PUT /script') {
    script = await json(request)
    return response.end()
  }
  if (!request.headers.authorization?.startsWith('Bearer sk-'))
    return sendError(response, {
      status: 401,
      type: 'invalid_authentication_error',
      message: 'Invalid Authentication',
    })
  if (endpoint === 'GET /v1/models')
    return sendJson(response, { object: 'list', data: MODELS.map((id) => ({ id, object: 'model' })) })
  if (endpoint !== 'POST /v1/chat/completions')
    return sendError(response, { status: 404, message: 'Not found' })

  const body = await json(request)
  const record = { body, closed: false }
  requests.push(record)
  response.on('close', () => {
    record.closed = true
  })
  if (!MODELS.includes(body.model)) {
    const message = `Not found the model ${body.model} or Permission denied`
    return sendError(response, { status: 404, type: 'resource_not_found_error', message })
  }
  checkRequest(body)
  const step = (script[0]?.repeat ? script[0] : script.shift()) ?? {
    text: `You said: ${body.messages.at(-1).content}`,
  }
  return step.status ? sendError(response, step) : stream(response, step, body.model)
}

function checkRequest(body) {
  const fixed = FIXED_PARAMETERS.find((name) => name in body)
  if (fixed) throw new Error(`invalid ${fixed}: it is fixed for this model`)
  for (const tool of body.tools ?? []) checkSchema(tool.function.parameters, tool.function.name)
  for (const [
    index,
    { role, content, tool_calls: calls = [], reasoning_content },
  ] of body.messages.entries()) {
    if (role !== 'assistant') continue
    if (!content && calls.length === 0)
      throw new Error(`the message at position ${index} with role 'assistant' must not be empty`)
    if (calls.length > 0 && !reasoning_content)
      throw new Error(
        `thinking is enabled but reasoning_content is missing in assistant tool call message at index ${index}`,
      )
    if (calls.some(({ id }, offset) => body.messages[index + 1 + offset]?.tool_call_id !== id))
      throw new Error(`a tool call of the message at index ${index} has no tool message`)
  }
}

function checkSchema(schema, path) {
  if (!schema?.type || ['$ref', '$schema', 'anyOf'].some((key) => key in schema))
    throw new Error(`${path} is not a valid moonshot flavored json schema`)
  if (schema.type === 'array') checkSchema(schema.items, `${path}.items`)
  for (const [name, property] of Object.entries(schema.properties ?? {}))
    checkSchema(property, `${path}.${name}`)
}

async function stream(response, step, model) {
  const write = (bytes) => new Promise((resolve) => response.write(bytes, resolve))
  const event = (delta, finish_reason = null) => {
    const chunk = {
      id: 'chatcmpl-1',
      object: 'chat.completion.chunk',
      model,
      choices: [{ index: 0, delta, finish_reason }],
    }
    return Buffer.from(`data: ${JSON.stringify(chunk)}\n\n`)
  }
  response.writeHead(200, { 'Content-Type': 'text/event-stream' })
  for (const delta of deltasOf(step)) {
    if (response.destroyed) return
    const bytes = event(delta)
    await write(bytes.subarray(0, splitPoint(bytes)))
    await write(bytes.subarray(splitPoint(bytes)))
    if (step.delayMs) await delay(step.delayMs)
  }
  if (step.end === 'cut') {
    const bytes = event({ content: '€' })
    await write(bytes.subarray(0, splitPoint(bytes)))
    response.socket?.end()
  } else if (step.end === 'early') response.end()
  else if (step.end === 'error')
    response.end(`data: ${JSON.stringify({ error: { message: step.message } })}\n\n`)
  else if (step.end !== 'hang') {
    const finishReason = step.end ?? (step.toolCalls ? 'tool_calls' : 'stop')
    response.end(`${event({}, finishReason)}data: [DONE]\n\n`)
  }
}

/** Returns a position inside the first multi-byte character, or else the middle. */
function splitPoint(bytes) {
  return bytes.findIndex((byte) => byte > 0x7f) + 1 || bytes.length >> 1
}

function* deltasOf({ text = [], toolCalls = [] }) {
  yield { role: 'assistant', content: '' }
  yield { reasoning_content: 'Private reasoning.' }
  for (const content of Array.isArray(text) ? text : text.split(/(?<= )/)) yield { content }
  for (const [index, { name, arguments: value = {} }] of toolCalls.entries()) {
    yield {
      tool_calls: [{ index, id: `${name}:${index}`, type: 'function', function: { name, arguments: '' } }],
    }
    const serialized = typeof value === 'string' ? value : JSON.stringify(value)
    for (const fragment of serialized.match(/.{1,24}/gsu) ?? [])
      yield { tool_calls: [{ index, function: { arguments: fragment } }] }
  }
}

function sendError(response, { status, type = 'server_error', message = 'Internal error', body, headers }) {
  response.writeHead(status, headers).end(body ?? JSON.stringify({ error: { type, message } }))
}

function sendJson(response, value) {
  response.writeHead(200, { 'Content-Type': 'application/json' }).end(JSON.stringify(value))
}
