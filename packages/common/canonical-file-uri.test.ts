/*
 * Pins down the one spelling that different forms of a file URI are reduced to, and the way from
 * paths to keys and back.
 */
import { expect, test } from 'vitest'
import { canonicalFileUriKey, canonicalUriToFsPath, fsPathToCanonicalUri } from './canonical-file-uri'

// A drive needs "/" or the end behind its colon, so "c:foo" and "C:\dir" keep their colon and
// case. "50%.xml" can't be decoded, so its "%" is taken literally and becomes "%25".
test.each([
  ['file:///C:/AOT/My Model/x.xml', 'file:///c%3A/AOT/My%20Model/x.xml'],
  ['file:///c%3A/AOT/x.xml', 'file:///c%3A/AOT/x.xml'],
  ['FILE:///C:/x', 'file:///c%3A/x'],
  ['file:///C:', 'file:///c%3A'],
  ['file:///c:/a#b.xml', 'file:///c%3A/a%23b.xml'],
  ['file:///c:/café.xml', 'file:///c%3A/caf%C3%A9.xml'],
  ['file:///c:/50%.xml', 'file:///c%3A/50%25.xml'],
  ['file:///c:/a%2Fb.xml', 'file:///c%3A/a/b.xml'],
  ['file:///c:foo', 'file:///c:foo'],
  ['file:///C:\\dir\\x.xml', 'file:///C:%5Cdir%5Cx.xml'],
  ['file:///c:/\u{1F600}\uD800', 'file:///c%3A/%F0%9F%98%80%EF%BF%BD'],
  ['file://Server/Share/x.xml', 'file://server/Share/x.xml'],
  ['file://foo', 'file://foo'],
  ['file:///usr/lib/x', 'file:///usr/lib/x'],
  ['untitled:Untitled-1', 'untitled:Untitled-1'],
  [7, ''],
])('the key of %s is %s, and normalizing is idempotent', (uri, key) => {
  expect(canonicalFileUriKey(uri)).toBe(key)
  // Keys may be normalized again, so "%25" must not grow into "%2525".
  expect(canonicalFileUriKey(key)).toBe(key)
})

// The path that comes back can differ from the one given: it has "/" and a lower-case drive
// letter.
test.each([
  ['C:\\root\\x.xml', 'file:///c%3A/root/x.xml', 'c:/root/x.xml'],
  ['/usr/lib/x', 'file:///usr/lib/x', '/usr/lib/x'],
  ['c:/C#/50%25?.xml', 'file:///c%3A/C%23/50%2525%3F.xml', 'c:/C#/50%25?.xml'],
  ['\\\\server\\share\\x', 'file://server/share/x', '//server/share/x'],
])('the path %s round-trips through its key', (path, key, back) => {
  expect(fsPathToCanonicalUri(path)).toBe(key)
  expect(canonicalUriToFsPath(key)).toBe(back)
})

test('a non-file URI has no path', () => expect(canonicalUriToFsPath('untitled:Untitled-1')).toBeNull())
