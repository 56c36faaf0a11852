export interface ScaffoldRecord {
  /** How the dialog was reached. */
  path: string
  status: string
  landedModel: string | null
  openedContent: string
}

export interface PackageRecord {
  paletteAction: 'registered' | null
  resultLine: string | null
}

export interface ScaffoldProbes {
  scaffoldTableExtensionProbe(): ScaffoldRecord
  /** Expects that the menu has opened the dialog, as does `packageProbe`. */
  scaffoldClassExtensionProbe(): ScaffoldRecord
  packageProbe(): PackageRecord
}
