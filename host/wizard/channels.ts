import type { Result } from '@tarn-forge/common/ipc-result'
import type { GeneratedFile } from '@tarn-forge/scaffolding'
import type { MissingReference } from '../scaffold/channels'

export interface WizardGenerateRequest {
  wizardId: string
  /** The package folder. */
  model: string
  /** The model's folder inside the package. */
  module: string
  /** The parameters of the wizard's builder. */
  params: Record<string, unknown>
}

export interface GeneratedFilePreview extends GeneratedFile {
  /** Relative to the metadata root, with the system's separator. */
  relPath: string
  /** The folder of the element's type, such as "AxTable". */
  axFolder: string
}

export interface WizardFile {
  relPath: string
  fullPath: string
}

/** Set if the new element would use one of a model that its own doesn't reference. */
interface WizardRefusal {
  missingReference?: MissingReference
}

/** `existing` has the `relPath` of each planned file that already exists. */
export type WizardPreviewResult = Result<{ files: GeneratedFilePreview[]; existing: string[] }, WizardRefusal>

/** The files are in the order they were written; an existing menu that was changed comes last. */
export type WizardCommitResult = Result<{ files: WizardFile[] }, WizardRefusal>

/** An existing element, or field of a table, that the user has named. */
export interface NameReference {
  name: string
  /** The element types that fit. Not used for a field. */
  types?: readonly string[]
  /** The table, view or entity that has the field. */
  table?: string
}

export interface FoundName {
  /** For an EDT or enum: the type of a table field that uses it. */
  fieldType?: string
}

/** What every wizard asks for first. An empty text is not checked. */
export interface WizardBasics {
  model: string
  module: string
  name: string
  /** The element type that the wizard creates, such as "AxTable". */
  type: string
}

/** The reasons why a wizard can't create the element, by field. */
export type BasicsProblems = Partial<Record<'model' | 'module' | 'name', string>> & {
  /** Names a model that has an element of the same name, which doesn't keep this one from being created. */
  nameWarning?: string
}

export interface WizardRequests {
  'wizard:checkBasics': (basics: WizardBasics) => BasicsProblems
  /** Returns null for each name that the index doesn't know. Rejects while the index isn't ready. */
  'wizard:lookUp': (references: NameReference[]) => (FoundName | null)[]
  'wizard:preview': (request: WizardGenerateRequest) => WizardPreviewResult
  'wizard:commit': (request: WizardGenerateRequest) => WizardCommitResult
}
