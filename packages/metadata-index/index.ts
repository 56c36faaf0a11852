export {
  BATCH_MS,
  IndexCancelledError,
  indexFile,
  indexFolder,
  indexFolderTiered,
  isUpToDate,
  reindexChangedAsync,
  type TieredIndexOptions,
} from './indexing'
export {
  elementModelOfFile,
  isMicrosoftModel,
  listModelReferences,
  listModels,
  modelReferenceClosure,
} from './models'
export {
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
export { candidateFilesForSourceWord, searchSources } from './search-files'
export { UnfinishedSearchError } from './search-timeout'
export {
  checkpointWal,
  fingerprintMatches,
  type IndexFingerprint,
  type IndexHandle,
  openEmptyIndex,
  openIndex,
  openIndexForReading,
  readFingerprint,
  writeFingerprint,
} from './store'
export { isTestMethodName, parseExtendsTarget } from './xpp-header'
