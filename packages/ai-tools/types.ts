import type { ErrorResult } from '@tarn-forge/common/ipc-result'
import type { ToolDiagnostic } from '@tarn-forge/compile-bridge/types'
import type {
  ElementFilter,
  FoundElement,
  FoundMethod,
  IndexElementRow,
  SourceSearchHit,
} from '@tarn-forge/metadata-index/rows'
import type { GeneratedFile } from '@tarn-forge/scaffolding'
import type { ViewOptions } from './record-view'
import type { ObjectSchema } from './schema'

/** The tools' only access to the workspace. An operation fails with a message that is meant for the model. */
export interface ToolContext {
  index: {
    findElements(name: string): Promise<FoundElement[]>
    findMethods(name: string, limit: number): Promise<FoundMethod[]>
    listElements(filter: ElementFilter): Promise<IndexElementRow[]>
    /** `partial` is true until all source code has been indexed. */
    searchSources(
      query: string,
      options: { limit: number; model?: string },
    ): Promise<{ hits: SourceSearchHit[]; partial: boolean }>
  }
  metadata: {
    /** Returns what `viewElement` makes of the file's text. */
    viewFile(path: string, options: ViewOptions): Promise<string>
    /** Writes the text that `proposeText` makes of the fields. Returns false if the file already has that text. */
    writeFile(path: string, fields: unknown): Promise<boolean>
  }
  scaffold: {
    /** Writes nothing. */
    generate(request: object): Promise<GeneratedFile>
  }
  compile: {
    /** Rejects if the compiler didn't run to its end. */
    run(model: string): Promise<{ succeeded: boolean; diagnostics: ToolDiagnostic[] }>
  }
}

export interface ChatToolSpec {
  name: string
  description: string
  /** Whether the tool changes the workspace and therefore needs approval. */
  mutating: boolean
  parameters: ObjectSchema
  /** Parses and checks the arguments of a call. Throws a message for the model. */
  readArguments(json: string): Record<string, unknown>
  /** Takes what `readArguments` has returned. */
  run(context: ToolContext, args: Record<string, unknown>): Promise<ToolOutput>
}

export interface ToolOutput {
  /** The text for the model. */
  result: string
  /** What the user is told if the tool has run to its end, but what it did has failed: "2 errors". */
  failure?: string
}

export type ToolDispatchResult = ErrorResult<ToolOutput>
