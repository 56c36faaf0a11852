/*
 * Reads each XML file under the samples folder, writes it back and compares the result with the
 * file's own text, then holds the parsed tree against the one from fast-xml-parser. The file list
 * is built once when the module loads, and the tests loop over it, so the assertions on a file
 * carry its name as their message.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { FAST_XML_PARSER_OPTIONS } from '@tarn-forge/testing/fast-xml-parser-options'
import { XMLParser } from 'fast-xml-parser'
import { expect, test } from 'vitest'
import { emitDocument, readMetadata, renameElementName, writeMetadata } from './index'
import { isChildTag, isNode, parseXml, type XmlValue } from './object-tree'

const samples = fileURLToPath(new URL('../../samples', import.meta.url))
const files = readdirSync(samples, { recursive: true, encoding: 'utf8' }).filter((file) =>
  file.endsWith('.xml'),
)

/**
 * `\r?\n` also matches a line end that is CR LF already, so such a sample doesn't get a second
 * `\r`.
 */
const forms: [string, (text: string) => string][] = [
  ['LF', (text) => text.replaceAll('\r\n', '\n')],
  ['CR LF and a byte-order mark', (text) => `\uFEFF${text.replace(/\r?\n/g, '\r\n')}`],
]

test.each(forms)('an unedited element file with %s is written as it was', (_, convert) => {
  // With an empty list the loop would assert nothing, and the test would pass.
  expect(files.length).toBeGreaterThan(0)
  for (const file of files) {
    const text = convert(readFileSync(join(samples, file), 'utf8'))
    expect(writeMetadata(readMetadata(text)), file).toBe(text)
    expect(renameElementName(text, 'Other').split('\n').length, file).toBe(text.split('\n').length)
  }
})

test('a property taken out of any element and set again returns to its place', () => {
  for (const file of files) {
    const text = readFileSync(join(samples, file), 'utf8')
    const tree = parseXml(text)
    visit(tree, (node) => {
      const keys = Object.keys(node).filter(isChildTag)
      const key = keys.find((tag) => tag !== 'Name' && typeof node[tag] === 'string')
      if (!key || keys.length < 2) return
      const value = node[key]
      // Deleting and setting a key moves it to the end of the object. The tree's order therefore
      // can't tell where the element belongs, and `without` no longer shows it.
      delete node[key]
      const without = emitDocument(tree, text)
      node[key] = value
      expect(emitDocument(tree, without), `${file}: ${key}`).toBe(text)
    })
  }
})

test('the tree is the one that fast-xml-parser gives', () => {
  const parser = new XMLParser(FAST_XML_PARSER_OPTIONS)
  for (const file of files) {
    const text = readFileSync(join(samples, file), 'utf8')
    const { '?xml': _, ...expected } = parser.parse(text)
    visit(expected, (node) => {
      // For this comparison, text of white space alone, such as the indentation between child
      // elements, doesn't count.
      if (typeof node['#text'] === 'string' && node['#text'].trim() === '') delete node['#text']
    })
    expect(parseXml(text), file).toEqual(expected)
  }
})

/**
 * `act` runs before the children are listed, so what it removes from a node isn't visited.
 */
function visit(value: XmlValue | undefined, act: (node: Record<string, XmlValue | undefined>) => void) {
  if (Array.isArray(value)) for (const item of value) visit(item, act)
  if (!isNode(value)) return
  act(value)
  for (const child of Object.values(value)) visit(child, act)
}
