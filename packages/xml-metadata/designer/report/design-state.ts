import { XmlError } from '../../scan-xml'
import { escapeText } from '../../write-xml'
import { decodeWithMap } from './decode-entities'
import { refusal } from './refusal'
import { type RdlNode, type RdlNodeRange, type ScannedRdl, scanRdl } from './scan-rdl'

/** A design's definition, both as stored in its `Text` element and decoded. */
interface Definition {
  escaped: string
  decoded: string
  /** Translates offsets in `decoded` to offsets in `escaped`. */
  map: Uint32Array
  parsed: ScannedRdl | null
  parseError: string | null
}

export interface ReportDesignState extends Definition {
  name: string
  /** An auto design is generated from a layout template and has no definition. */
  auto: boolean
  edited: boolean
  /** Where `escaped` was in the AxReport text when it was opened. */
  sourceTextStart: number
  sourceTextEnd: number
}

export interface ParsedDesign {
  state: ReportDesignState
  parsed: ScannedRdl
}

/** Replaces the text between two decoded offsets. `escaped` is in the stored form. */
export interface Splice {
  start: number
  end: number
  escaped: string
}

/** The child indexes that lead from a design's root to a node. */
export type NodePath = readonly number[]

export function readDefinition(escaped: string): Definition {
  const { text: decoded, map } = decodeWithMap(escaped)
  const unparsed = (parseError: string) => ({ escaped, decoded, map, parsed: null, parseError })
  // Edits are escaped for character data, which would corrupt a definition that is stored in a CDATA section.
  if (escaped.includes('<')) return unparsed('the Text element holds markup instead of escaped text')
  try {
    return { escaped, decoded, map, parsed: scanRdl(decoded), parseError: null }
  } catch (error) {
    if (error instanceof XmlError) return unparsed(error.message)
    throw error
  }
}

/** Returns the AxReport text with the content of each design's `Text` element replaced. */
export function replaceDefinitions(
  sourceText: string,
  designs: ReportDesignState[],
  contentOf: (design: ReportDesignState) => string,
): string {
  return designs
    .filter(({ auto }) => !auto)
    .reduceRight(
      (text, design) =>
        text.slice(0, design.sourceTextStart) + contentOf(design) + text.slice(design.sourceTextEnd),
      sourceText,
    )
}

export function requireParsed(state: ReportDesignState): ParsedDesign {
  const { name, auto, parsed, parseError } = state
  if (auto) throw refusal(`design "${name}" is an auto design — it carries no editable RDL`)
  if (!parsed) throw refusal(`design "${name}" RDL is not parseable (${parseError}) — it is read-only`)
  return { state, parsed }
}

/** Returns a copy of the design with the splices applied, or throws if the result can't be scanned. They must not overlap. */
export function withSplice(state: ReportDesignState, ...splices: Splice[]): ParsedDesign {
  let text = state.escaped
  for (const { start, end, escaped } of splices.toSorted((a, b) => b.start - a.start || b.end - a.end)) {
    const [from, to] = [state.map[start], state.map[end]]
    if (from === undefined || to === undefined || start > end) {
      throw refusal(`edit range ${start}..${end} out of range (0..${state.decoded.length})`)
    }
    text = text.slice(0, from) + escaped + text.slice(to)
  }
  const definition = readDefinition(text)
  if (!definition.parsed)
    throw refusal(`edit left design "${state.name}" unparseable: ${definition.parseError}`)
  return { state: { ...state, ...definition, edited: true }, parsed: definition.parsed }
}

export function nodeAt({ root }: ScannedRdl, path: NodePath): RdlNode {
  return path.reduce((node, index) => {
    const child = node.children[index]
    if (!child) throw refusal(`node path [${path}] out of range at child index ${index} of <${node.tag}>`)
    return child
  }, root)
}

export function rangeOf({ ranges }: ScannedRdl, node: RdlNode): RdlNodeRange {
  const range = ranges.get(node)
  if (!range) throw refusal(`internal: no byte range for <${node.tag}>`)
  return range
}

export function newlineOf({ decoded }: ReportDesignState): string {
  return decoded.includes('\r\n') ? '\r\n' : '\n'
}

/** Returns the start of the line that contains `position`, and that line's indentation up to `position`. */
export function lineIndent(text: string, position: number): { lineStart: number; indent: string } {
  const before = text.slice(0, position)
  const lineStart = before.lastIndexOf('\n') + 1
  return { lineStart, indent: /^[ \t]*/.exec(before.slice(lineStart))![0] }
}

/** Returns the stored form of the text between two decoded offsets. */
export function storedText({ escaped, map }: ReportDesignState, start: number, end: number): string {
  return escaped.slice(map[start], map[end])
}

/**
 * Escapes RDL for the `Text` element. The design's line break is spelled as it is stored near `position`:
 * files write a carriage return either literally or as "&#xD;".
 */
export function toStoredText(state: ReportDesignState, rdl: string, position: number): string {
  const { decoded } = state
  const newline = newlineOf(state)
  const following = decoded.indexOf(newline, position)
  let start = following < 0 ? decoded.lastIndexOf(newline) : following
  if (start < 0) return escapeText(rdl)
  const end = start + newline.length
  // A checkout that converts line endings turns "&#xD;" LF into "&#xD;" CR LF.
  while (decoded[start - 1] === '\r') start--
  return rdl
    .split(newline)
    .map(escapeText)
    .join(storedText(state, start, end))
}

export function replacement(state: ReportDesignState, start: number, end: number, rdl: string): Splice {
  return { start, end, escaped: toStoredText(state, rdl, start) }
}
