import {
  normalizeFolder,
  normalizeStartupType,
  type ProjectElementRef,
} from '@tarn-forge/common/project-rules'
import { type FoundXmlElement, findXmlElements, maskNonElements, readAttr, readProperty } from './markup'
import {
  DEFAULT_FRAMEWORK_VERSION,
  type ProjectData,
  type ProjectProperties,
  type PropertyTag,
} from './project-data'
import { type ProjectDocument, splitProjectDocument } from './split-project-document'

/** Never throws: whatever is missing or unreadable gets its default. */
export function parseProject(text: string): ProjectData {
  const masked = maskNonElements(text)
  return {
    ...parseProperties(text, masked, splitProjectDocument(text, masked)),
    elements: findXmlElements(text, 'XppElement', masked).flatMap((item) => readReference(item) ?? []),
  }
}

export function parseProperties(
  text: string,
  masked: string,
  document: ProjectDocument | null,
): ProjectProperties {
  // Edits go to the top-level groups, so a copy elsewhere, such as in a <Target>, must not hide their values.
  const groups = (document?.segments ?? [])
    .flatMap((segment) => (segment.tag === 'propertygroup' ? segment.text : []))
    .join('')
  const maskedGroups = maskNonElements(groups)
  function read(tag: PropertyTag, fallback = '') {
    const value = readProperty(groups, tag, maskedGroups) ?? readProperty(text, tag, masked) ?? fallback
    // MSBuild writes an empty property with a line break between its tags.
    return value.trim() && value
  }
  return {
    guid: read('ProjectGuid'),
    targetFrameworkVersion: read('TargetFrameworkVersion', DEFAULT_FRAMEWORK_VERSION),
    model: read('XppModel'),
    startupObjectType: normalizeStartupType(read('XppStartupObjectType')),
    startupObject: read('XppStartupObject'),
    company: read('XppCompany'),
    partition: read('XppPartition'),
    syncDbOnBuild: read('XppSynchronizeDatabaseOnBuild').trim().toLowerCase() === 'true',
    publisher: read('XppModelPublisher') || null,
    layer: read('XppModelLayer') || null,
  }
}

/** Returns null for an item without a name or a type. */
export function readReference({
  startTag,
  content,
}: Pick<FoundXmlElement, 'startTag' | 'content'>): ProjectElementRef | null {
  const read = (field: string) => readAttr(startTag, field) ?? readProperty(content, field) ?? ''
  const name = (readAttr(startTag, 'Include') ?? '').trim()
  if (!name) return null
  const axType = read('AxType').trim()
  return axType ? { name, axType, folder: normalizeFolder(read('Folder')) ?? '' } : null
}
