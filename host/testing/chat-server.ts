import { startStandInServer } from './stand-in-server'

interface RecordedCompletion {
  body: { model: string; messages: { role: string; content: string | null }[] }
  closed: boolean
}

/** Starts the Kimi API stand-in. The steps of a script are described in `stand-ins/chat-server.mjs`. */
export async function startChatServer() {
  const { baseUrl, stop } = await startStandInServer('chat-server')
  return {
    baseUrl,
    stop,
    async play(...steps: object[]) {
      await fetch(new URL('/script', baseUrl), { method: 'PUT', body: JSON.stringify(steps) })
    },
    async requests() {
      const response = await fetch(new URL('/requests', baseUrl))
      return (await response.json()) as RecordedCompletion[]
    },
  }
}
