/*
 * Drives `confirmQuit` with fake guards whose answers change other windows, because its loop ends
 * only when each current state equals the confirmed one.
 */
import { expect, test } from 'vitest'
import { confirmQuit } from './confirm-quit'

/** A window that calls `ask` when it has unsaved edits. */
function fakeWindow(edits: string, ask: () => 'save' | 'discard' | 'cancel') {
  const window = {
    edits,
    questions: 0,
    unsavedState: async () => window.edits,
    async mayLeave() {
      // A save turns 'x' into '', which is a new state, so `confirmQuit` calls this again. That
      // call must not count as a question.
      if (!window.edits) return true
      window.questions++
      const choice = ask()
      if (choice === 'save') window.edits = ''
      return choice !== 'cancel'
    },
  }
  return window
}

// In the last row the first window is confirmed with 'a', then becomes 'ab' during the second
// window's question. The states differ, so it is asked again: two questions.
test.each([
  { before: '', after: '', choice: 'cancel', questions: 0, quits: true },
  { before: '', after: 'a', choice: 'cancel', questions: 1, quits: false },
  { before: '', after: 'a', choice: 'save', questions: 1, quits: true },
  { before: 'a', after: 'a', choice: 'discard', questions: 1, quits: true },
  { before: 'a', after: 'ab', choice: 'discard', questions: 2, quits: true },
] as const)(
  'edits go from $before to $after while another window asks: $questions questions, answered with $choice',
  async ({ before, after, choice, questions, quits }) => {
    const first = fakeWindow(before, () => choice)
    const second = fakeWindow('x', () => {
      first.edits = after
      return 'save'
    })
    expect(await confirmQuit(() => [first, second])).toBe(quits)
    expect([first.questions, second.questions]).toEqual([questions, 1])
  },
)

test('a window that opens during a question is asked too', async () => {
  const windows = [
    fakeWindow('x', () => {
      windows.push(fakeWindow('y', () => 'cancel'))
      return 'discard'
    }),
  ]
  expect(await confirmQuit(() => windows)).toBe(false)
})
