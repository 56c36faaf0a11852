export interface DefinitionRecord {
  hoverOnTtsBegin: unknown
  treeModelCount: number
  statusBarText: string
  invokedOn: string
  directLspResult: unknown
  landedModel: string | null
  /** Whether the cursor is on the element's own name. */
  isOnName: boolean
  landedPosition: string
}

export interface CdataRecord {
  languageFeatures: string | null
  marker: { line: number; message: string; source?: string } | null
  markerCount: number
  hasAction: boolean
  landed: string | null
  isOnName: boolean
  edtMarkers: number
}

export interface LanguageProbes {
  definitionProbe(): DefinitionRecord
  /** The fixture's path is relative to the metadata root. A marker on one of `brokenLines` is preferred. */
  cdataProbe(fixture: string, brokenLines: number[]): CdataRecord
}
