import type { ActiveProjectDetail, ProjectSummary } from '../../host/projects/channels'

/** An active project without elements. */
export const projectDetail = (summary: ProjectSummary): ActiveProjectDetail => ({
  ...summary,
  publisher: null,
  layer: null,
  startupObjectType: '',
  startupObject: '',
  company: '',
  partition: '',
  syncDbOnBuild: false,
  rootElements: [],
  folders: [],
  unresolved: 0,
  indexReady: true,
  modelFolder: null,
  otherModelCopy: null,
  hasContentReferences: false,
  isModelMissing: false,
})
