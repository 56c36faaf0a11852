/*
 * Checks the line number and the reason that describeJsonError gives for malformed texts.
 */
import { expect, test } from 'vitest'
import { describeJsonError } from './json-error'

// An unclosed string matches no token, so a value is still expected on its line; a missing comma
// is reported where the previous token ends.
test.each([
  ['{\n  "a": [1, {}],\n  "b": {"c": "\\"}"}\n  "d": 1\n}', 'line 3: a comma or a closing bracket'],
  ['{\n  "a": 1\n', 'line 2: a comma or a closing bracket'],
  ['{\n  "a": 1,\n}', 'line 3: a name in double quotes'],
  ['{\n  // note\n}', 'line 2: a name in double quotes'],
  ['{"a" 1}', 'line 1: a colon is missing'],
  ['{\n  "a": [1,\n    tru]}', 'line 3: a value is expected'],
  ['{"key":\n  "open\n}', 'line 2: a value is expected'],
  ['{"a": [1}', 'line 1: a comma or a closing bracket'],
  ['{}\n{}', 'line 2: there is more text'],
  ['', 'line 1: a value is expected'],
])('%j: %s', (text, description) => expect(describeJsonError(text)).toContain(description))
