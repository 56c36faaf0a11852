/*
 * Converts values between the language server's protocol and Monaco: positions, ranges, links, and
 * the kinds of diagnostics, completions and folds. The functions that need Monaco's classes or
 * enums receive its namespace as an argument, so only types are imported here. Numeric kinds are
 * looked up by name, which keeps them independent of the numbers in Monaco's enums.
 */
import type * as Monaco from 'monaco-editor/editor.js'
import type { Location, Position, Range } from 'vscode-languageserver'

// The protocol counts lines and characters from 0, the code editor from 1.

export const toPosition = ({ lineNumber, column }: Monaco.IPosition): Position => ({
  line: lineNumber - 1,
  character: column - 1,
})

export const toProtocolRange = (range: Monaco.IRange): Range => ({
  start: { line: range.startLineNumber - 1, character: range.startColumn - 1 },
  end: { line: range.endLineNumber - 1, character: range.endColumn - 1 },
})

export const toEditorRange = ({ start, end }: Range): Monaco.IRange => ({
  startLineNumber: start.line + 1,
  startColumn: start.character + 1,
  endLineNumber: end.line + 1,
  endColumn: end.character + 1,
})

/** Converts a location to a link that selects the name and previews its whole line. */
export function toEditorLink(
  { Uri }: typeof Monaco,
  { uri, range }: Location,
): Monaco.languages.LocationLink {
  // The target's text isn't available here, so the preview range ends at a huge column instead of
  // the line's real length.
  const name = toEditorRange(range)
  return {
    uri: Uri.parse(uri),
    range: { ...name, startColumn: 1, endColumn: Number.MAX_SAFE_INTEGER },
    targetSelectionRange: name,
  }
}

/**
 * The order matters: severity 1 is the first entry, so 2 gives Warning.
 */
const SEVERITIES = ['Error', 'Warning', 'Info', 'Hint'] as const

/**
 * A missing or unknown severity counts as an error.
 */
export const mapDiagnosticSeverity = ({ MarkerSeverity }: typeof Monaco, severity = 1) =>
  MarkerSeverity[SEVERITIES[severity - 1] ?? 'Error']

/** The protocol's completion kinds in order, starting at 1. */
const COMPLETION_KINDS =
  'Text Method Function Constructor Field Variable Class Interface Module Property Unit Value Enum Keyword Snippet Color File Reference Folder EnumMember Constant Struct Event Operator TypeParameter'.split(
    ' ',
  )

/**
 * Kind 7 reads index 6, Class. A missing kind becomes 0, finds no name and falls back to Constant.
 */
export function mapCompletionKind({ languages: { CompletionItemKind } }: typeof Monaco, kind = 0) {
  const name = COMPLETION_KINDS[kind - 1] as keyof typeof CompletionItemKind | undefined
  return CompletionItemKind[name ?? 'Constant']
}

export function mapFoldingKind({ languages: { FoldingRangeKind } }: typeof Monaco, kind?: string) {
  const kinds: Record<string, Monaco.languages.FoldingRangeKind> = {
    comment: FoldingRangeKind.Comment,
    imports: FoldingRangeKind.Imports,
    region: FoldingRangeKind.Region,
  }
  // A kind without an entry also gives undefined, so the range still folds, but without a kind.
  return kind === undefined ? undefined : kinds[kind]
}
