/*
 * Measures whether the chat keeps up with a fast reply, and whether its parsers stay fast on
 * markers that are never closed. A local HTTP server plays the model: the environment points the
 * workbench to it, and the page script sends one question and watches the frames while
 * `streamReply` sends Markdown in small tokens. The last token carries the time of its sending,
 * which the page compares with its own clock after painting. The parsers are timed afterwards,
 * without a window.
 */
import { once } from 'node:events'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { setTimeout as delay } from 'node:timers/promises'
import { parseMarkdownBlocks } from '../src/chat/markdown'
import { tokenizeXppForChat } from '../src/chat/xpp-highlight'
import { fastestTimes, type Measure } from './figure'
import { pageTimers } from './page-timers'
import { runInWindow } from './run-in-window'

const REPLY_LENGTH = 100_000
const TOKEN_LENGTH = 10
const TOKENS_PER_BURST = 10
const BURST_PAUSE_MS = 5
const CODE = '    select firstonly CustTable where total > 1.5; // "open" orders\n'.repeat(30)
/**
 * The blank line at the end closes the code block's section, so the text `sent at` that follows
 * the last repetition becomes a paragraph of its own, where the page script looks for it.
 */
const SECTION = `## Step\n\nSome **bold** text with \`code\`.\n\n- one\n- two\n\n\`\`\`xpp\n${CODE}\`\`\`\n\n`

/** Runs in the workbench. */
const script = `(async () => {
  ${pageTimers('#dock-bottom')}
  await pause(3000)
  dispatchEvent(new CustomEvent('xpp:welcome-open-chat'))
  while (!document.querySelector('#chat-input:enabled')) await pause(50)
  document.querySelector('#chat-input').value = 'Explain'
  document.querySelector('#chat-send').click()
  await painted()

  let longestFrame = 0
  let lastFrame
  requestAnimationFrame(function onFrame(now) {
    longestFrame = Math.max(longestFrame, now - (lastFrame ?? now))
    lastFrame = now
    requestAnimationFrame(onFrame)
  })
  await until(() => document.querySelector('#chat-send').textContent === 'Send')
  await painted()
  const sentAt = /sent at (\\d+)/.exec(document.querySelector('.chat-md-p:last-of-type')?.textContent)?.[1]
  if (!sentAt) throw new Error('the reply is incomplete')
  return { longestFrame, lastToken: Date.now() - sentAt }
})()`

export const measure: Measure = async () => {
  // The stand-in server can't tell when it sent a token, so this one writes the time into the last token.
  const server = createServer((request, response) =>
    request.method === 'POST' ? streamReply(response) : response.end('{"data":[]}'),
  )
  // Port 0 lets the system choose a free port, which `server.address()` can tell only once the
  // server is listening.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const env = {
    XPP_KIMI_BASE_URL: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`,
    RUD_URIV_UZA_ZER: 'sk-bench',
  }
  // The server is closed even if the page script fails; otherwise it would keep the process alive.
  const { result } = await runInWindow<{ longestFrame: number; lastToken: number }>('workbench', script, {
    env,
  }).finally(() => server.close())

  // Each opener is repeated without its closing part. A parser that searches the rest of the text
  // from every opener would take about 100 times as long for 10 times the text, a linear one about
  // 10 times. The aim of 20 lies between the two.
  const parseAll = (length: number) => () => {
    for (const opener of ['[', '[a](', '/* ', '\\"', ' _a']) {
      // `repeat` drops the fraction: 100,000 / 3 gives 33,333 repetitions, so 99,999 characters.
      const text = opener.repeat(length / opener.length)
      parseMarkdownBlocks(text)
      tokenizeXppForChat(text)
    }
  }
  const [whole, tenth] = await fastestTimes(parseAll(REPLY_LENGTH), parseAll(REPLY_LENGTH / 10))
  return [
    {
      name: 'the longest frame while 100 KB stream in 10,000 tokens',
      value: result.longestFrame,
      unit: 'ms',
      aim: 34,
    },
    {
      name: 'the last token from its sending until it is painted',
      value: result.lastToken,
      unit: 'ms',
      aim: 100,
    },
    {
      name: 'parsing 100 KB of unclosed markers',
      value: whole!,
      unit: 'ms',
      baseline: { name: '10 KB of them', value: tenth! },
      aim: 20,
    },
  ]
}

async function streamReply(response: ServerResponse) {
  const send = (content: string, finish_reason: string | null = null) =>
    response.write(
      `data: ${JSON.stringify({ choices: [{ index: 0, delta: { content }, finish_reason }] })}\n\n`,
    )
  const reply = SECTION.repeat(Math.ceil(REPLY_LENGTH / SECTION.length))
  response.writeHead(200, { 'Content-Type': 'text/event-stream' })
  // The section has 2,077 characters, so 49 repetitions give 101,773 characters and 10,178 tokens.
  // With a pause after every tenth, the stream lasts about 5 s or longer.
  for (let token = 0; token * TOKEN_LENGTH < reply.length; token++) {
    send(reply.slice(token * TOKEN_LENGTH, (token + 1) * TOKEN_LENGTH))
    if (token % TOKENS_PER_BURST === 0) await delay(BURST_PAUSE_MS)
  }
  // Uses the wall clock because `performance.now()` counts from a different start in each process.
  send(`sent at ${Date.now()}`, 'stop')
  response.end('data: [DONE]\n\n')
}
