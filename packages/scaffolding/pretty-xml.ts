import { XML_DECLARATION, type XmlNode } from '@tarn-forge/xml-metadata/object-tree'
import { INDENTED, type Layout, rootOf, writeElement } from '@tarn-forge/xml-metadata/write-xml'

const PLATFORM_LAYOUT: Layout = { ...INDENTED, hasAttributeLines: () => true }

/** Serializes a document as the platform does: its child order, tabs, and `i:type` on a line of its own. */
export function toPrettyXml(tree: XmlNode): string {
  const root = rootOf(tree)
  if (!root) throw new Error('an XML document needs exactly one root element')
  return `${XML_DECLARATION}\n${writeElement(root.tag, root.value, PLATFORM_LAYOUT)}`
}
