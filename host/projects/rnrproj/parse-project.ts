import {
  normalizeFolder,
  normalizeStartupType,
  type ProjectElementRef,
} from '@tarn-forge/common/project-rules'
import { findElements, readAttr, readProperty } from './markup'
import { DEFAULT_FRAMEWORK_VERSION, type ProjectData, type PropertyTag } from './project-data'

/** Never throws: whatever is missing or unreadable gets its default. */
export function parseProject(text: string): ProjectData {
  const read = (tag: PropertyTag, fallback = '') => readProperty(text, tag) ?? fallback
  const unlessBlank = (value: string) => (value.trim() ? value : null)
  return {
    guid: read('ProjectGuid'),
    targetFrameworkVersion: read('TargetFrameworkVersion', DEFAULT_FRAMEWORK_VERSION),
    model: read('XppModel'),
    startupObjectType: normalizeStartupType(read('XppStartupObjectType')),
    startupObject: read('XppStartupObject'),
    company: read('XppCompany'),
    partition: read('XppPartition'),
    syncDbOnBuild: read('XppSynchronizeDatabaseOnBuild').trim().toLowerCase() === 'true',
    publisher: unlessBlank(read('XppModelPublisher')),
    layer: unlessBlank(read('XppModelLayer')),
    elements: parseXppElements(text),
  }
}

function parseXppElements(text: string): ProjectElementRef[] {
  return findElements(text, 'XppElement')
    .map(({ startTag, content }) => {
      const read = (field: string) => readAttr(startTag, field) ?? readProperty(content, field) ?? ''
      return {
        name: (readAttr(startTag, 'Include') ?? '').trim(),
        axType: read('AxType').trim(),
        folder: normalizeFolder(read('Folder')) ?? '',
      }
    })
    .filter(({ name, axType }) => name && axType)
}
