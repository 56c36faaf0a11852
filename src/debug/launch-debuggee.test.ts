/*
 * Checks what `launchDebuggee` sends, and in which order, to adapters that differ in when they
 * initialize and answer "launch". Files, commands and errors all go into one list, so a second "a"
 * means that the breakpoints were sent again.
 */
import { expect, test } from 'vitest'
import type { DebugRequestResult } from '../../host/debug/channels'
import { launchDebuggee } from './launch-debuggee'

test.each([
  ['at once', 'at once', ['a', 'launch', 'configurationDone']],
  ['never', 'at once', ['a', 'launch', 'configurationDone']],
  ['at once', 'late', ['a', 'launch', 'configurationDone']],
  ['after launch', 'late', ['a', 'launch', 'a', 'configurationDone']],
  ['after the response', 'at once', ['a', 'launch', 'a', 'configurationDone']],
  ['never', 'failed', ['a', 'launch', 'no program']],
  ['at once', 'failed late', ['a', 'launch', 'configurationDone', 'no program']],
])('initialized: %s, launch: %s', async (initialization, launch, expected) => {
  const seen: string[] = []
  let initialize = () => {}
  let respond = () => {}
  const initialized = new Promise<void>((resolve) => (initialize = resolve))
  const launched = new Promise<DebugRequestResult>((resolve) => {
    respond = () => resolve(launch.includes('failed') ? { ok: false, reason: 'no program' } : { ok: true })
  })
  if (initialization === 'at once') initialize()
  await launchDebuggee({
    initialized,
    files: () => ['a'],
    async sendBreakpoints(uri) {
      seen.push(uri)
      // Only the first attempt is refused. The second one clears the collected failures, so "not
      // yet" is missing from the expected lists.
      return initialization.startsWith('after') && seen.length === 1 ? 'not yet' : undefined
    },
    onBreakpointFailure: (error) => seen.push(error),
    request(command) {
      seen.push(command)
      if (initialization === 'after launch') initialize()
      if (initialization === 'after the response') setTimeout(initialize, 20)
      // A late adapter answers "launch" only after "configurationDone", so waiting for that answer
      // first would hang.
      if (command === 'configurationDone' || !launch.includes('late')) respond()
      return launched
    },
    isSessionOpen: () => true,
    onLaunchFailure: (reason) => seen.push(reason),
  })
  expect(seen).toEqual(expected)
})
