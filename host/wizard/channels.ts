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
export type WizardPreviewResult =
  { ok: true; files: GeneratedFilePreview[]; existing: string[] } | { ok: false; reason: string }

/** The files are in the order they were written; an existing menu that was changed comes last. */
export type WizardCommitResult = { ok: true; files: WizardFile[] } | { ok: false; reason: string }

export interface WizardRequests {
  'wizard:preview': (request: WizardGenerateRequest) => WizardPreviewResult
  'wizard:commit': (request: WizardGenerateRequest) => WizardCommitResult
}
