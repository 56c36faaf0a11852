/*
 * Checks both orders in which the first response and a push can arrive, with a `read` and a
 * listener that the test controls.
 */
import { expect, test } from 'vitest'
import { followState } from './follow-state'

test('the current state is shown first, unless a newer one was pushed before the response', async () => {
  for (const [pushedFirst, expected] of [
    [false, ['read', 'news']],
    [true, ['news']],
  ] as const) {
    const shown: string[] = []
    let push = (_state: string) => {}
    let respond = (_state: string) => {}
    // Stays pending until the test calls `respond`, so a push can come before the response.
    const read = () => new Promise<string>((resolve) => (respond = resolve))
    const following = followState(
      read,
      (listener) => (push = listener),
      (state) => shown.push(state),
    )
    // Works without waiting, because `followState` subscribes before it reads.
    if (pushedFirst) push('news')
    respond('read')
    await following
    if (!pushedFirst) push('news')
    expect(shown).toEqual(expected)
  }
})
