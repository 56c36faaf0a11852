import { expect, test } from 'vitest'
import { messageOf } from './ipc-result'

test.each([
  ["ENOSPC: no space left on device, open 'C:\\Car.xml'", 'the disk is full'],
  ["EBUSY: resource busy or locked, open 'C:\\Car.xml'", 'another program has it open'],
  [
    "EPERM: operation not permitted, rename 'C:\\Fleet' -> 'C:\\Cars'",
    'another program has it open, or you may not change it',
  ],
  [
    "EPERM: operation not permitted, open 'C:\\Car.xml'",
    "EPERM: operation not permitted, open 'C:\\Car.xml'",
  ],
])('%s is reported as: %s', (message, text) => expect(messageOf(new Error(message))).toBe(text))
