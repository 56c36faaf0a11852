import { setTimeout as sleep } from 'node:timers/promises'
import type { SelfTestContext } from './context'
import { atMinimumSize } from './minimum-size'
import type { TerminalChatProbes } from './records/terminal-chat'
import { probeRunner } from './run-probe'
import { judgeChat, judgeTerminal } from './terminal-chat-judges'
import { printVerdicts, reportingErrors } from './verdict'

/** Leaves the TERMINAL tab active, without a live session. */
export function runTerminalSelfTest({ window }: SelfTestContext): Promise<void> {
  return reportingErrors('uxv4-terminal', async () => {
    printVerdicts(judgeTerminal(await probeRunner<TerminalChatProbes>(window)('terminalProbe')))
  })
}

/** Checks the chat panel at the minimum window size, and leaves its tab active. */
export function runChatSelfTest({ window, router }: SelfTestContext): Promise<void> {
  return reportingErrors('uxv4-chat', async () => {
    router.push(window, 'menu:toggle-chat')
    await sleep(400)
    const record = await atMinimumSize(window, () => probeRunner<TerminalChatProbes>(window)('chatProbe'))
    printVerdicts(judgeChat(record))
  })
}
