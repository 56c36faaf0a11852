// Result types of the index. The page, the host and the language server share them, so this file has no imports.

/** An element's identity. */
export interface IndexElementRow {
  name: string
  /** Such as `AxTable`. */
  type: string
  model: string
  /** Relative to the metadata root, with "/". */
  file_path: string
}

/** Asks for an element by its exact name. All fields match in any letter case. */
export interface ElementQuery {
  name: string
  type?: string
  model?: string
}

export type MemberKind = 'field' | 'dataSource' | 'control' | 'enumValue'

/** An element that uses a member of another one. */
export interface MemberUse {
  type: string
  name: string
  /** The methods whose code uses it. */
  methods: string[]
}

export interface MemberUses {
  uses: MemberUse[]
  /** The index wasn't complete, so there may be others. */
  partial: boolean
}

export interface FoundElement extends IndexElementRow {
  id: number
  /** The class header with its fields; null for elements without one. */
  declaration: string | null
  /** The 1-based position of the name in the file; null until the file has been read. */
  name_line: number | null
  name_column: number | null
}

export interface FoundMethod {
  name: string
  /** The method's header on one line, such as `public static void main(Args _args)`. */
  signature: string | null
  modifiers: string
  /** The line of the `<Method>` tag, counted from 1. */
  line: number | null
  /** The 1-based position of the name in the file. */
  name_line: number | null
  name_column: number | null
  element_id: number
  element_name: string
  element_type: string
  model: string
  file_path: string
}

export interface ModelTypeCount {
  model: string
  type: string
  count: number
}

/** A model, read from its descriptor. */
export interface IndexModelRow {
  name: string
  /** The package that contains the model. Model references refer to packages. */
  module: string | null
  /** Relative to the metadata root, package folder first. */
  descriptor_path: string
  publisher: string | null
  layer: string | null
  display_name: string | null
  version: string | null
}

export interface IndexModelReference {
  model: string
  referenced_module: string
  /** The names of all models of that module; empty when none is installed. */
  referenced_models: string[]
}

export interface ElementFilter {
  model?: string
  /** Of the elements that have exactly the searched name, those of this model come first. */
  preferredModel?: string
  type?: string
  /** Part of the name. */
  search?: string
  limit?: number
  offset?: number
}

/** Asks for names that a form field may refer to: elements, or members of the element `of`. */
export interface NameQuery {
  /** Element types, such as `AxTable`. */
  types?: readonly string[]
  of?: string
  member?: 'field' | 'method' | 'delegate'
  /** Part of the name. */
  search?: string
  /** Suggests a name once for each of `types` that has it, in their order. */
  byType?: boolean
}

export interface SuggestedName {
  name: string
  /** Null unless asked for by type. */
  type: string | null
  /** The element's model, or the element that declares the member. */
  detail: string
}

export interface SourceSearchHit {
  methodName: string
  /** Relative to the metadata root. */
  filePath: string
  /** Counted from 1. */
  line: number
  /** The line of code. */
  snippet: string
}

/** One hit of a query in the filter language. */
export interface MetadataSearchHit {
  /** How the query matched. */
  via: 'element' | 'property' | 'code'
  element: { name: string; type: string; model: string }
  subelement?: { name: string; type: string }
  /** The property with its value, or the line of code. */
  snippet?: string
  aotPath: string
  /** Relative to the metadata root. */
  filePath: string
  /** Counted from 1. */
  line?: number
}

export interface ElementDelegate {
  name: string
  isStatic: boolean
  signature: string
  params: { type: string; name: string }[]
}

export interface EventHandlerQuery {
  /** `DataEventHandler`, `SubscribesTo`, `FormControlEventHandler`, `PostHandlerFor` … */
  attribute: string
  /** The name of the element whose event is handled. */
  target: string
  /** The event type, such as `ValidatedWrite`; the name of the delegate or method. */
  event?: string
  /** A data source or control of a form. */
  subTarget?: string
  limit?: number
}

export interface EventHandlerHit {
  methodName: string
  /** Relative to the metadata root. */
  filePath: string
  /** Counted from 1. */
  line: number | null
}

/** A class that derives from SysTestCase and has at least one test method. */
export interface DiscoveredTestClass {
  model: string
  name: string
  /** Relative to the metadata root. */
  filePath: string
  baseClass: string
  methods: DiscoveredTestMethod[]
}

export interface DiscoveredTestMethod {
  name: string
  /** Counted from 1. */
  line: number | null
  /** Recognised by the attribute `SysTestMethod` rather than by its name. */
  viaAttribute: boolean
  /** Of an inherited method: the file of the class that declares it. */
  filePath?: string
}

export interface TierProgress {
  /** 1 to 4. */
  tier: number
  label: string
  done: number
  /** 0 while unknown. */
  total: number
  filesPerSec: number
  etaSeconds: number | null
}

export interface TieredIndexResult {
  tiers: { tier: number; label: string; files: number; durationMs: number }[]
  totalFiles: number
  totalDurationMs: number
  removed: number
  /** Files and folders that couldn't be read, with the system's message. */
  unreadable: string[]
}

export interface ReindexStats {
  /** New and changed files. */
  reindexed: number
  /** The paths of the removed files, relative to the root. */
  removed: string[]
  /** Unchanged files. */
  skipped: number
  /** Examples of the changes found. */
  mismatchSamples: string[]
  /** Files and folders that couldn't be read, with the system's message. */
  unreadable: string[]
}
