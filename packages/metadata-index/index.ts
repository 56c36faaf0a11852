export { findElementUses } from './element-uses'
export {
  BATCH_MS,
  IndexCancelledError,
  indexFiles,
  indexFolderTiered,
  isElementFolder,
  isUpToDate,
  reindexChangedAsync,
  type TieredIndexOptions,
} from './indexing'
export { findMemberUses } from './member-uses'
export {
  createModelFinder,
  isMicrosoftModel,
  listModelReferences,
  listModels,
  modelReferenceClosure,
} from './models'
export {
  COPIES_LAST,
  type DerivedClass,
  derivedClasses,
  discoverTests,
  findElements,
  findEventHandlers,
  findMethods,
  listElementDelegates,
  listElements,
  listModelTypes,
  lookupElements,
  suggestNames,
} from './queries'
export type * from './rows'
export { INDEX_SCHEMA_VERSION } from './schema'
export { searchMetadata } from './search'
export {
  candidateFilesForConstructor,
  candidateFilesForExtensionOf,
  candidateFilesForMethod,
  candidateFilesForSourceWord,
  filesCallingOnResults,
  filesImplementing,
  type MethodCandidates,
  searchSources,
} from './search-files'
export { UnfinishedSearchError } from './search-timeout'
export type { StartSourceThread } from './source-thread'
export {
  checkpointWal,
  type IndexFingerprint,
  type IndexHandle,
  indexSize,
  openEmptyIndex,
  openIndex,
  openIndexForReading,
  readFingerprint,
  removeUnusedIndexes,
  type WritableIndex,
  writeFingerprint,
} from './store'
export { isTestMethodName, parseExtendsTarget } from './xpp-header'
