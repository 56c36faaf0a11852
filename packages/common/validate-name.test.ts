/*
 * Checks the refusal that each kind of bad name gets, and names that come close to one but pass.
 */
import { expect, test } from 'vitest'
import { validateName } from './validate-name'

// The first failing check gives the message, so the order matters: `..` also ends with a dot and
// `a/b` also holds an illegal character. `xml.con` passes because only the part before the first
// dot can be a device.
test.each([
  ['', 'name is empty'],
  ['x'.repeat(256), 'name is too long (max 255 characters)'],
  ['..', '".." is not a valid name'],
  ['a/b', 'name must be a single path segment (no / or \\)'],
  ['a\\b', 'name must be a single path segment (no / or \\)'],
  ['a\tb', 'name contains illegal characters (<>:"|?*)'],
  ['CON', '"CON" is a reserved Windows device name'],
  ['aux.tar.gz', '"aux.tar.gz" is a reserved Windows device name'],
  ['a.', 'names must not end with a dot or space (Windows strips them)'],
  ['a ', 'names must not end with a dot or space (Windows strips them)'],
  ['x'.repeat(255), undefined],
  ['console.xml', undefined],
  ['xml.con', undefined],
  ['.git', undefined],
])('%j: %s', (name, refusal) => expect(validateName(name)).toBe(refusal))
