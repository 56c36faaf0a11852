/*
 * Turns the records of the terminal and chat probes into verdicts. Each judge returns a fixed
 * number of verdicts in a fixed order, even for a record that holds just an error. The failure
 * texts include what the probe saw, so that a printed line can be understood by itself.
 */
import type { Observed } from './probe-types'
import type { ChatRecord, TerminalRecord } from './records/terminal-chat'
import { check, pass, skip, type Verdict } from './verdict'

/**
 * The two checks are independent: where the pseudo-terminal is unavailable, the echo is skipped,
 * but a missing tab still fails.
 */
export function judgeTerminal(record: Observed<TerminalRecord>): Verdict[] {
  return [
    check(
      record.tabPresent,
      'panel tab strip contains a TERMINAL tab (G4.6)',
      `TERMINAL panel tab missing (${JSON.stringify(record)})`,
    ),
    record.skipped === true
      ? skip('terminal PTY round-trip — pseudo-terminal module unavailable (G4.6)')
      : check(
          record.echoed,
          'typed echo round-trips through the real PTY into the terminal buffer (G4.6)',
          `terminal echo round-trip (${record.detail ?? 'no detail'})`,
        ),
  ]
}

/**
 * The empty default for buttons lets the labels be built when the probe failed before it measured
 * any. The check then fails through tabActive or headerOk.
 */
export function judgeChat(record: Observed<ChatRecord>): Verdict[] {
  const { tabActive, buttons = [], sessionsShape, bogusLoadRejected, detail } = record
  const labels = buttons.map(({ label }) => label).join(', ')
  return [
    check(
      tabActive === 'AI CHAT' && record.headerOk,
      `chat header buttons fully inside the chat view at 800x600 (${labels}) (G4.3)`,
      `chat header geometry at 800x600 (${JSON.stringify(buttons)}, tab=${tabActive}, detail=${detail})`,
    ),
    check(
      record.autoRoundTrip,
      'chat:setAutoApprove round-trips true then false via chat:state (left OFF) (G4.5)',
      `chat:setAutoApprove round-trip (${detail ?? 'no detail'})`,
    ),
    check(
      sessionsShape && bogusLoadRejected,
      'chat sessions IPC shape (newSession + listSessions metadata, bogus load rejected) (G4.4)',
      `chat sessions IPC (${JSON.stringify({ sessionsShape, bogusLoadRejected })})`,
    ),
    judgeLivePrompt(record),
  ]
}

/** Never fails, because the outcome depends on the network and the service. */
function judgeLivePrompt({ keySource, promptResult }: Observed<ChatRecord>): Verdict {
  // Covers both null and a missing field, so a probe that broke early ends here as a skip.
  if (!keySource) return skip('live chat prompt round-trip — no API key configured')
  return promptResult === 'done'
    ? pass('live chat prompt round-trip completed (key configured) (G4.4)')
    : skip('live chat prompt round-trip did not complete cleanly (key configured)')
}
