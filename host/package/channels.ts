export interface PackageRequest {
  /** Name and version only serve callers to name the output file. */
  packageName: string
  version: string
  /** Folders directly under the metadata root. */
  models: string[]
  outputPath: string
  /** The template to try first: a zip file or an extracted folder. */
  templateZipPath?: string
  /** These two override the values of the template's manifest. */
  platformVersion?: string
  platformRelease?: string
  description?: string
  /** Defaults to the publisher of the first package's main model. */
  publisher?: string
  /** Given to every package; by default, each has the version of its main model. */
  modelVersion?: string
}

export interface PackageResult {
  zipPath: string
  sizeBytes: number
  entries: number
  models: string[]
  warnings: string[]
}

export interface PackageValidation {
  valid: boolean
  problems: string[]
  warnings: string[]
  entries: number
}

export interface PackageRequests {
  /** Returns null if the user cancelled. */
  'package:choose-output': (defaultFileName: string) => string | null
  /** A refusal fails the request. A package that is written but invalid doesn't. */
  'package:create': (request: PackageRequest) => PackageResult & { validation: PackageValidation }
}
export interface PackagePushes {
  /** Sent to the requesting page only. */
  'package:progress': (message: string) => void
}
