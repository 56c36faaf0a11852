/*
 * Parses the text, builds a copy of the root with another `Name`, and hands that copy to the
 * writer along with the stored text and its tree.
 */
import { isNode, parseXml, type XmlNode } from './object-tree'
import { XmlError } from './scan-xml'
import { emitDocument } from './writers'

/** Returns the document with its `Name` changed. Mentions of the old name in code, labels and references stay. */
export function renameElementName(storedText: string, newName: string): string {
  const name = newName.trim()
  if (!name) throw new Error('the new name is empty')
  const tree = parse(storedText)
  const [root, ...others] = Object.keys(tree)
  if (root === undefined || others.length > 0 || Array.isArray(tree[root]))
    refuse('expected exactly one root element')
  const element = tree[root]
  // A repeated `Name` arrives as an array and one in CDATA as a node, so neither passes as a
  // string.
  if (!isNode(element) || typeof element.Name !== 'string') refuse(`<${root}> has no plain-text <Name> child`)
  // The spread leaves `tree` unmodified, which matters because it is passed on as the stored one.
  return emitDocument({ [root]: { ...element, Name: name } }, storedText, tree)
}

function parse(text: string): XmlNode {
  try {
    return parseXml(text)
  } catch (error) {
    if (!(error instanceof XmlError)) throw error
    refuse(`input is not parseable XML (${error.message} at ${error.place})`, error)
  }
}

function refuse(reason: string, cause?: unknown): never {
  throw new Error(reason, { cause })
}
