import { axTypeForStartupType, elementRefKey, normalizeStartupType } from '@tarn-forge/common/project-rules'
import { findXmlElements, readProperty, replaceContent, unescapeXml } from './markup'
import { parseProject } from './parse-project'
import { splitProjectDocument } from './split-project-document'

/** Renames the startup object in every configuration that has this element, given by its key. */
export function renameStartupObject(text: string, key: string, newName: string): string {
  const document = splitProjectDocument(text)
  if (!document) return text
  const { startupObjectType } = parseProject(text)
  for (const segment of document.segments.filter(({ tag }) => tag === 'propertygroup')) {
    const type = readProperty(segment.text, 'XppStartupObjectType') ?? startupObjectType
    const axType = axTypeForStartupType(normalizeStartupType(type)) ?? ''
    // Back to front, so that the offsets stay valid.
    for (const found of findXmlElements(segment.text, 'XppStartupObject').reverse()) {
      if (elementRefKey({ axType, name: unescapeXml(found.content).trim() }) === key)
        segment.text = replaceContent(segment.text, found, 'XppStartupObject', newName)
    }
  }
  return document.header + document.segments.map((segment) => segment.text).join('') + document.footer
}
