/*
 * Checks that paths and URIs convert into each other in one canonical form, and that languages and
 * base names are derived from paths.
 */
import { expect, test } from 'vitest'
import {
  fileBaseName,
  fileUriToPath,
  isSameUri,
  languageIdForFile,
  normalizeUri,
  pathToFileUri,
} from './file-uri'

test.each([
  ['C:\\dir\\file.xpp', 'file:///c%3A/dir/file.xpp', 'c:/dir/file.xpp'],
  ['C:\\src\\C#\\Foo.xml', 'file:///c%3A/src/C%23/Foo.xml', 'c:/src/C#/Foo.xml'],
  ['C:\\a%20b.xml', 'file:///c%3A/a%2520b.xml', 'c:/a%20b.xml'],
  ['C:\\My Models\\Größe?.xml', 'file:///c%3A/My%20Models/Gr%C3%B6%C3%9Fe%3F.xml', 'c:/My Models/Größe?.xml'],
  ['\\\\server\\share\\x.xml', 'file://server/share/x.xml', '//server/share/x.xml'],
  ['/home/dev/Sales.xpp', 'file:///home/dev/Sales.xpp', '/home/dev/Sales.xpp'],
])('the path %s converts to %s and back to %s', (path, uri, back) => {
  expect(pathToFileUri(path)).toBe(uri)
  expect(fileUriToPath(uri)).toBe(back)
  // The path that comes back can differ from the first, with a small drive letter and slashes, but
  // must give the same URI.
  expect(pathToFileUri(back)).toBe(uri)
})

// A stray "%" that starts no valid escape is kept. Other schemes have no path.
test.each([
  ['FILE:///C:/50%.xml', 'c:/50%.xml'],
  ['untitled:Untitled-1', null],
  ['dynamics://Table/CustTable', null],
])('%s has the path %s', (uri, path) => expect(fileUriToPath(uri)).toBe(path))

test('different spellings of a URI compare equal', () => {
  expect(isSameUri('file:///C:/My Models/x.xml', 'file:///c%3A/My%20Models/x.xml')).toBe(true)
  // Case is ignored in the drive letter but counts in the rest of the path.
  expect(isSameUri('file:///c:/x.xml', 'file:///c:/X.xml')).toBe(false)
  // A scheme can't contain spaces, so parsing throws and the text is returned as it was.
  expect(normalizeUri('not a scheme://x')).toBe('not a scheme://x')
})

// The extension's case is ignored, and the dot in "conf.d" belongs to a folder, so that file has
// no extension.
test.each([
  ['a/Sales.XPO', 'xpp', 'Sales.XPO'],
  ['C:\\Foo.xml', 'xml', 'Foo.xml'],
  ['README.md', 'markdown', 'README.md'],
  ['conf.d/xml', 'plaintext', 'xml'],
])('%s has the language %s and the base name %s', (path, language, name) => {
  expect(languageIdForFile(path)).toBe(language)
  expect(fileBaseName(path)).toBe(name)
})
