import type { Result } from '@tarn-forge/common/ipc-result'
import type { GeneratedFile } from '@tarn-forge/scaffolding'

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

/** `existing` has the `relPath` of each planned file that already exists. */
export type WizardPreviewResult = Result<{ files: GeneratedFilePreview[]; existing: string[] }>

/** The files are in the order they were written; an existing menu that was changed comes last. */
export type WizardCommitResult = Result<{ files: WizardFile[] }>

export interface WizardRequests {
  'wizard:preview': (request: WizardGenerateRequest) => WizardPreviewResult
  'wizard:commit': (request: WizardGenerateRequest) => WizardCommitResult
}
