import { sameName } from '@tarn-forge/common/model-rules'
import { parseXpp } from '@tarn-forge/xpp-parser'
import { decodeXmlText } from './object-tree'
import { renameElementName } from './rename-element'
import { contentEnd, type ElementSpan, scanXml } from './scan-xml'
import { escapeText } from './write-xml'

const CDATA_START = '<![CDATA['
const CDATA_OR_REFERENCE = /<!\[CDATA\[(.*?)(?:\]\]>|$)|&#?\w+;/gs

/** The name comes long before this; parsing megabytes of damaged code would block the caller's thread. */
const MAX_HEADER_LENGTH = 50_000

/** Changes an element's `Name` and the name that its X++ declares. Throws if the XML is not an element. */
export function renameNameAndDeclaration(xml: string, oldName: string, newName: string): string {
  return renameDeclaration(renameElementName(xml, newName), oldName, newName)
}

/**
 * Replaces the name after `class` or `interface` in an element's XML, if it is the old name or none is given.
 * Nothing else changes. Throws if the declaration would not compile with the new name.
 */
export function renameDeclaration(xml: string, oldName: string | undefined, newName: string): string {
  const span = findDeclaration(xml)
  if (!span || span.selfClosed) return xml
  const content = xml.slice(span.openEnd, contentEnd(xml, span))
  const { root } = parseXpp(decodeInPlace(content.slice(0, MAX_HEADER_LENGTH)))
  const [declaration] = root.descendants('class_declaration', 'interface_declaration')
  const name = declaration?.field('name')
  if (!name || !sameName(name.text, oldName ?? name.text)) return xml

  const isExtension = [...declaration!.descendants('attribute')].some(({ text }) =>
    /^ExtensionOf\b/i.test(text),
  )
  if (isExtension && !/_Extension$/i.test(newName))
    throw new Error('the name of an extension class must end in "_Extension"')

  const before = content.slice(0, name.startOffset)
  const isInCdata = before.lastIndexOf(CDATA_START) > before.lastIndexOf(']]>')
  return (
    xml.slice(0, span.openEnd + name.startOffset) +
    (isInCdata ? newName : escapeText(newName)) +
    xml.slice(span.openEnd + name.endOffset)
  )
}

/** Forms and queries store their declaration as a method. */
function findDeclaration(xml: string): ElementSpan | undefined {
  const child = (parent: ElementSpan | undefined, name: string) =>
    parent?.children.find(({ tag }) => tag === name)
  const sourceCode = child(scanXml(xml), 'SourceCode')
  const method = child(sourceCode, 'Methods')?.children.find((candidate) => {
    const name = child(candidate, 'Name')
    return name && sameName(xml.slice(name.openEnd, contentEnd(xml, name)).trim(), 'classDeclaration')
  })
  return child(sourceCode, 'Declaration') ?? child(method, 'Source')
}

/** Decodes XML content and pads it with spaces, so that offsets in the X++ are also offsets in the content. */
function decodeInPlace(content: string): string {
  return content.replace(CDATA_OR_REFERENCE, (markup, cdata?: string) => {
    const text =
      cdata === undefined ? decodeXmlText(markup, 0, markup.length) : ' '.repeat(CDATA_START.length) + cdata
    return text.padEnd(markup.length)
  })
}
