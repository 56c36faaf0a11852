export {
  AOT_PROPERTY_VALUE_MAX,
  type AotDocument,
  type ExtractedAotNode,
  extractAotNodes,
  parseAotXml,
} from './aot-nodes'
export { type ChildOrder, childOrder } from './child-order'
export { openReportDesignerSession } from './designer/report/report-designer'
export { extractFormStructure, type FormStructureNode } from './form-structure'
export { type EnumElement, type MetadataRecord, type MethodEntry, readMetadata } from './metadata-record'
export {
  type ModelDescriptor,
  type ModelDescriptorPatch,
  parseModelDescriptor,
  serializeModelDescriptor,
  updateModelDescriptor,
} from './model-descriptor'
export type { XmlNode, XmlValue } from './object-tree'
export { renameElementName } from './rename-element'
export { spliceDocument } from './splice-document'
export {
  emitDocument,
  writeAxClass,
  writeAxClassExtension,
  writeAxEdt,
  writeAxEdtExtension,
  writeAxEnum,
  writeAxEnumExtension,
  writeAxForm,
  writeAxFormExtension,
  writeAxMenu,
  writeAxMenuItemAction,
  writeAxMenuItemDisplay,
  writeAxMenuItemOutput,
  writeAxQuery,
  writeAxReport,
  writeAxSecurityDuty,
  writeAxSecurityPrivilege,
  writeAxSecurityRole,
  writeAxService,
  writeAxTable,
  writeAxTableExtension,
  writeAxView,
  writeMetadata,
} from './writers'
