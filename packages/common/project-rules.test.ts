/*
 * Runs the rules for project names, startup objects, folders and the project tree on plain values,
 * and matches messages by a fragment of their text.
 */
import { expect, test } from 'vitest'
import {
  buildProjectTree,
  normalizeFolder,
  validateProjectName,
  validateStartupObject,
} from './project-rules'

// The last row shows that the name is trimmed and compared without regard to case, and that the
// message quotes the trimmed form.
test.each([
  [' ', 'non-empty'],
  ['x'.repeat(101), 'too long'],
  ['a\tb', 'cannot contain'],
  ['a\\b', 'cannot contain'],
  ['Base.', 'cannot end with a dot'],
  ['con', '"con" is a reserved'],
  ['CON.x', '"CON.x" is a reserved'],
  [' SALES\t', 'a project named "SALES" already exists'],
])('the project name %j is refused', (name, reason) => {
  expect(validateProjectName(name, ['Sales'])).toContain(reason)
})

test.each(['x'.repeat(100), 'COM0', 'x.CON'])('the project name %s is valid', (name) => {
  expect(validateProjectName(name, ['Sales'])).toBeUndefined()
})

// Each row overrides parts of a valid class. With `{}` it is unknown whether the class has a main
// method, which only warns, while `false` refuses.
test.each([
  [{ type: '', name: ' ' }, true, undefined],
  [{ name: '' }, false, 'must be set together'],
  [{ type: 'class' }, false, 'invalid Startup Object type "class"'],
  [{ indexReady: false }, true, 'index is not ready'],
  [{ element: null }, true, 'was not found'],
  [{ type: 'Form' }, false, 'is a AxClass, but type "Form" requires a AxForm'],
  [{ classHasMain: false }, false, 'declares no main method'],
  [{}, true, 'could not verify'],
  [{ classHasMain: true }, true, undefined],
])('the startup object %j is accepted: %s', (check, ok, text) => {
  const valid = { type: 'Class', name: 'A', indexReady: true, element: { type: 'AxClass' } }
  // `toEqual` ignores undefined properties, so a row without a text expects a result without a
  // warning.
  expect(validateStartupObject({ ...valid, ...check })).toEqual({
    ok,
    [ok ? 'warning' : 'reason']: text && expect.stringContaining(text),
  })
})

test.each([
  [' /Forms// Main/ ', 'Forms\\Main'],
  ['/', ''],
  ['./x', '.\\x'],
  ['a/ .. /b', undefined],
])('the folder %j becomes %j', (text, folder) => expect(normalizeFolder(text)).toBe(folder))

test('the tree sorts folders by path, and elements by type and name', () => {
  const ref = (axType: string, name: string, folder = '') => ({ axType, name, folder })
  // By character code "Z" would come before "a"; the collator puts "a" first.
  const root = [ref('AxClass', 'a'), ref('AxClass', 'Z'), ref('AxTable', 'B')]
  const [parent, nested] = [ref('AxForm', 'Y', 'Forms'), ref('AxForm', 'X', 'Forms\\Main')]
  // The input is in reverse order, so the expected order can only come from sorting.
  expect(buildProjectTree([nested, parent, ...root.toReversed()])).toEqual({
    root,
    folders: [
      { path: 'Forms', elements: [parent] },
      { path: 'Forms\\Main', elements: [nested] },
    ],
  })
})
