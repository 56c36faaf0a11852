import type { Result } from '@tarn-forge/common/ipc-result'
import type { ModelDescriptorPatch } from '@tarn-forge/xml-metadata/model-descriptor'
import type { BuildOrderResult } from '../build/channels'

/** A model as its descriptor declares it. A field that is missing or empty there is null. */
export interface ModelRecord {
  /** The descriptor's file name without its extension. */
  name: string
  displayName: string | null
  description: string | null
  customization: string | null
  publisher: string | null
  layer: string | null
  id: string | null
  module: string | null
  version: string | null
  moduleReferences: string[]
  /** "<package>/Descriptor/<file>", relative to the metadata root. */
  descriptorPath: string
  packageFolder: string
  /** Microsoft's models are read-only. */
  microsoft: boolean
  /** The package came compiled, without sources. Only "models:list" sets it. */
  isPrebuilt?: boolean
  /** The package is in the repository of the workspace folder, perhaps behind a link. Only "models:list" sets it. */
  isInWorkspace?: boolean
  /** The package folder is named after the model. */
  ownsFolder: boolean
  /** The package folder contains other models too. */
  sharedFolder: boolean
}

export interface ModelReferenceEdge {
  model: string
  /** As stored in the descriptor. */
  referencedModule: string
  /** Null, and `dangling` is true, if no installed model has that module or name. */
  referencedModel: string | null
  dangling: boolean
}

export interface ModelReferenceGraph {
  models: ModelRecord[]
  edges: ModelReferenceEdge[]
  /** By model name; a model that nothing references has no entry. */
  referencedBy: Record<string, string[]>
  /** By model name: the modules it references directly or indirectly. */
  closures: Record<string, string[]>
}

/** Name and publisher are required; every other field has a default. */
export interface CreateModelRequest {
  name?: string
  module?: string
  publisher?: string
  layer?: string
  customization?: string
  version?: string
  id?: string
  displayName?: string
  description?: string
  /** Model or module names. */
  references?: string[]
}

/** Module names. */
export interface ReferenceDiff {
  added: string[]
  removed: string[]
}

export interface WrittenDescriptor {
  descriptorPath: string
  moduleReferences: string[]
  /** Names the references that match no installed model. */
  warning?: string
}

export type AddedReference = WrittenDescriptor | { already: true; moduleReferences: string[] }

export type DeleteModelResult = Result<{ trashed: boolean }, { canceled?: true; canPermanentDelete?: true }>

export interface ExtensionReferenceSuggestion {
  /** The model that owns the extended element. */
  elementModel: string
  /** Contains `elementModel` if the project's model doesn't reference it. */
  missing: string[]
  /** Equal to `missing`, or empty if the reference would create a cycle. */
  addable: string[]
}

export interface ModelDepsView {
  found: true
  model: string
  references: { module: string; targetModel: string | null; dangling: boolean }[]
  referencedBy: string[]
  closure: string[]
  /** For each entry of `closure`, the model that owns the module, or the module itself if none does. */
  closureModels: string[]
}

export interface ModelsRequests {
  /** Sorted by name; fails if there is no model. */
  'models:list': () => Result<{ models: ModelRecord[] }, { models: ModelRecord[] }>
  'models:graph': () => Result<ModelReferenceGraph, ModelReferenceGraph>
  'models:create': (request: CreateModelRequest) => Result<WrittenDescriptor>
  /** Checks all changes, and writes them at once or none. `references` is applied to the stored ones. */
  'models:update': (
    name: string,
    patch: ModelDescriptorPatch,
    references?: ReferenceDiff,
  ) => Result<{ descriptorPath: string }>
  /** `reference` is a model or module name; the module name is stored. */
  'models:addReference': (name: string, reference: string) => Result<AddedReference>
  'models:removeReference': (name: string, reference: string) => Result<WrittenDescriptor>
  /**
   * Asks the user, then moves the model's folder and descriptor to the recycle bin, unless `permanent` is true. With the
   * last model of a package, the package folder goes.
   */
  'models:delete': (name: string, permanent?: boolean) => DeleteModelResult
  /** `elementFilePath` is relative to the metadata root. */
  'modelrefs:suggest': (request: {
    projectModel: string
    elementFilePath: string
  }) => Result<ExtensionReferenceSuggestion, Omit<ExtensionReferenceSuggestion, 'elementModel'>>
  'modeldeps:view': (request: {
    model: string
  }) => Result<ModelDepsView, Omit<ModelDepsView, 'found' | 'model'> & { found: false }>
  'modeldeps:buildOrder': (request: { model: string }) => Result<BuildOrderResult>
}

export interface ModelsChangedEvent {
  kind: 'create' | 'update' | 'reference' | 'delete'
}

export interface ModelsPushes {
  'models:changed': (event: ModelsChangedEvent) => void
}
