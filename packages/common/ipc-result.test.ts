/*
 * Checks the texts that users get for system, network and git errors.
 */
import { expect, test } from 'vitest'
import { messageOf } from './ipc-result'

// These errors have a message but no `code`, so the code is read from the text. "EDT: Price, an
// extension" merely looks like a system error and must stay whole. The apostrophe in "It's.xml"
// must not end the path early.
test.each([
  ["ENOSPC: no space left on device, open 'C:\\Car.xml'", 'the disk is full'],
  ["EBUSY: resource busy or locked, open 'C:\\Car.xml'", 'another program has it open'],
  [
    "EPERM: operation not permitted, rename 'C:\\Fleet' -> 'C:\\Cars'",
    'another program has it open, or you may not change it',
  ],
  ["EPERM: operation not permitted, open 'C:\\Car.xml'", 'access to C:\\Car.xml is denied'],
  [
    "ENOENT: no such file or directory, rename 'C:\\It's.xml' -> 'C:\\Car.xml'",
    "no such file or folder: C:\\It's.xml",
  ],
  ['EISDIR: illegal operation on a directory, read', 'the path is a folder, not a file'],
  [
    "libgit2 error: config value 'merge.conflictstyle' was not found",
    'git gives no reason; the disk may be full',
  ],
  ['EDT: Price, an extension', 'EDT: Price, an extension'],
  ['connect ECONNREFUSED 127.0.0.1:80', 'no server responds at 127.0.0.1:80'],
  ['getaddrinfo ENOTFOUND api.example.com', 'the server api.example.com was not found'],
])('%s is reported as: %s', (message, text) => expect(messageOf(new Error(message))).toBe(text))

test('a failed fetch is reported with its reason', async () => {
  // `fetch` rejects with a general error whose cause holds the reason. The port is expected to
  // have no listener.
  const error = await fetch('http://localhost:2').catch((reason: unknown) => reason)
  expect(messageOf(error)).toMatch(/^no server responds/)
})
