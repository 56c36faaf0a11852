import type { ExtensionTargetKind, ScaffoldFieldSpec, ScaffoldKind } from '@tarn-forge/scaffolding'

export interface ScaffoldRequest {
  kind: ScaffoldKind
  /** The package folder. While there is an active model, its folders replace this and `module`. */
  model: string
  /** The folder inside the package that holds `AxClass`, `AxTable` and so on. */
  module: string
  targetName: string
  /** The name of the new element. By default, the first free name derived from the target. */
  extensionName?: string
  fields?: ScaffoldFieldSpec[]
  /** Required for "cocWrapper". */
  signature?: string
  /** Required for "eventHandler". */
  delegate?: string
  /** Decides between elements of the same name, such as a table and a form. */
  targetKind?: ExtensionTargetKind
}

export interface ScaffoldResult {
  fileName: string
  /** Relative to the metadata root, with the system's separator. */
  relPath: string
  fullPath: string
  /** The index is ready, but has no element of the target's name. */
  isTargetUnknown?: true
  /** Names a model that has an element of the same name and is never used together with this one's. */
  warning?: string
}

/** The code of the failure when the model can't use an element. Its details are a `MissingReference`. */
export type MissingReferenceCode = 'missing-reference'

export interface MissingReference {
  /** The model that lacks the reference. */
  model: string
  elementModel: string
  elementName: string
}

/** Something of the target that an extension can refer to. */
export interface ExtensibleMember {
  name: string
  /** Only for a method that can be wrapped. */
  signature?: string
  /** The element that declares it; "" for an event that the platform raises. */
  declaredBy: string
}

export interface ScaffoldRequests {
  /** Rejects with the reason if nothing was written. */
  'scaffold:generate': (request: ScaffoldRequest) => ScaffoldResult
  /** Returns the name that a request without `extensionName` gets. */
  'scaffold:proposeName': (kind: ScaffoldKind, targetName: string) => string
  /** Lists the methods that can be wrapped, or for "eventHandler" the delegates and events. */
  'scaffold:listMembers': (
    kind: ScaffoldKind,
    targetName: string,
    targetKind?: ExtensionTargetKind,
  ) => ExtensibleMember[]
}
