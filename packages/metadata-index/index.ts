export {
  IndexCancelledError,
  indexFile,
  indexFolder,
  indexFolderTiered,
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
export { UnfinishedSearchError } from './patience'
export {
  discoverTests,
  findElements,
  findEventHandlers,
  findMethods,
  listElementDelegates,
  listElements,
  listModelTypes,
} from './queries'
export type * from './rows'
export { INDEX_SCHEMA_VERSION } from './schema'
export { searchMetadata } from './search'
export { candidateFilesForSourceWord, searchSources } from './search-files'
export {
  fingerprintMatches,
  foldLog,
  type IndexFingerprint,
  type IndexHandle,
  openEmptyIndex,
  openIndex,
  openIndexForReading,
  readFingerprint,
  writeFingerprint,
} from './store'
export { isTestMethodName, parseExtendsTarget } from './xpp-header'
