import { randomUUID } from 'node:crypto'
import type { ProjectElementRef, StartupObjectType } from '@tarn-forge/common/project-rules'

/** The managed content of a `.rnrproj` file. */
export interface ProjectData {
  /** Upper case, in braces; "" when the file has none. */
  guid: string
  targetFrameworkVersion: string
  /** "" when the file names none. */
  model: string
  startupObjectType: StartupObjectType
  startupObject: string
  company: string
  partition: string
  syncDbOnBuild: boolean
  /** Publisher and layer are copies from the model's descriptor. */
  publisher: string | null
  layer: string | null
  /** In file order, duplicates included. */
  elements: ProjectElementRef[]
}

export type ProjectProperties = Omit<ProjectData, 'elements'>

export const DEFAULT_FRAMEWORK_VERSION = 'v4.6'

export function emptyProjectData(): ProjectData {
  return {
    guid: `{${randomUUID().toUpperCase()}}`,
    targetFrameworkVersion: DEFAULT_FRAMEWORK_VERSION,
    model: '',
    startupObjectType: '',
    startupObject: '',
    company: '',
    partition: '',
    syncDbOnBuild: false,
    publisher: null,
    layer: null,
    elements: [],
  }
}

export type PropertyTag = keyof ReturnType<typeof propertyValues>

/** Returns the managed properties by tag, in the order in which they are written. */
export function propertyValues(data: ProjectProperties) {
  return {
    ProjectGuid: data.guid,
    TargetFrameworkVersion: data.targetFrameworkVersion,
    XppModel: data.model,
    XppStartupObjectType: data.startupObjectType,
    XppStartupObject: data.startupObject,
    XppCompany: data.company,
    XppPartition: data.partition,
    XppSynchronizeDatabaseOnBuild: String(data.syncDbOnBuild),
    XppModelPublisher: data.publisher ?? '',
    XppModelLayer: data.layer ?? '',
  }
}
