import { hasCodeAfterMethod, hasMethodInClass } from '@tarn-forge/common/ax-class-xml'
import { LineStarts } from '@tarn-forge/common/line-starts'
import type { XppNode, XppTree } from '@tarn-forge/xpp-parser'
import type { Range } from 'vscode-languageserver/node'
import {
  computeDiagnostics,
  computeFoldingRanges,
  extractSymbols,
  type FoldingSpan,
  MAX_DIAGNOSTICS,
  MAX_PARSED_LENGTH,
  type SyntaxDiagnostic,
  type XppParser,
  type XppSymbol,
} from './analyze'
import {
  type BestPracticeFinding,
  bestPracticeDiagnostics,
  type IsPrescribed,
  RULE_ONE_METHOD,
} from './best-practices'
import {
  extractXppRegions,
  mapRangeToXml,
  type VirtualSource,
  virtualRangeToRegion,
  virtualSource,
  type XppRegion,
} from './cdata'
import type { FindMacros } from './parsed-documents'

interface ParsedRegion {
  region: XppRegion
  virtual: VirtualSource
  tree: XppTree
}

/** The parsed X++ regions of an AxClass document, with the mapping of their positions to the XML. */
export interface VirtualXppDocument {
  /** In document order. */
  readonly regions: readonly ParsedRegion[]
  /** Maps a range of a region's virtual text to the XML. Returns null if it begins on a wrapper line. */
  mapRangeToXml(parsed: ParsedRegion, range: Range): Range | null
  /** Maps a range of the region's own text to the XML. */
  mapRegionRangeToXml(parsed: ParsedRegion, range: Range): Range
}

export function createVirtualXppDocument(
  xmlText: string,
  parser: XppParser,
  findMacros?: FindMacros,
  isWanted: (region: XppRegion) => boolean = () => true,
): VirtualXppDocument {
  const xmlLines = new LineStarts(xmlText)
  const regions = xmlText.length > MAX_PARSED_LENGTH ? [] : extractXppRegions(xmlText).filter(isWanted)
  const declaration = regions.find(({ kind }) => kind === 'declaration')
  const macros = xmlText.includes('#')
    ? findMacros?.(declaration ? parser.parse(declaration.text) : null, xmlText)
    : undefined
  const parsedRegions = regions.map((region): ParsedRegion => {
    const virtual = virtualSource(region)
    return { region, virtual, tree: parser.parse(virtual.text, macros) }
  })
  return {
    regions: parsedRegions,
    mapRangeToXml({ region, virtual }, range) {
      const inRegion = virtualRangeToRegion(region, virtual.rowOffset, range)
      return inRegion && mapRangeToXml(xmlLines, region, inRegion)
    },
    mapRegionRangeToXml: ({ region }, range) => mapRangeToXml(xmlLines, region, range),
  }
}

/** The syntax errors and best-practice findings of each region, placed in the XML. Their number is limited. */
export function diagnosticsFromVirtual(
  document: VirtualXppDocument,
  isPrescribed: IsPrescribed = () => false,
): { syntax: SyntaxDiagnostic[]; bestPractices: BestPracticeFinding[] }[] {
  const declaration = document.regions.find(({ region }) => region.kind === 'declaration')
  const [ownType] = declaration?.tree.root.descendants('class_declaration') ?? []
  let count = 0
  return document.regions.flatMap((parsed) => {
    if (count >= MAX_DIAGNOSTICS) return []
    const found = diagnosticsOfRegion(
      document,
      parsed,
      (method) => (ownType ? isPrescribed(method, ownType) : false),
      ownType,
    )
    count += found.syntax.length + found.bestPractices.length
    return found
  })
}

/** Finds the methods that have no `<Source>` of their own, in elements whose code isn't checked for anything else. */
export function extraMethodsIn(xmlText: string, parser: XppParser): BestPracticeFinding[] {
  const document = createVirtualXppDocument(xmlText, parser, undefined, ({ kind, text }) =>
    kind === 'declaration' ? hasMethodInClass(text) : hasCodeAfterMethod(text),
  )
  return diagnosticsFromVirtual(document).flatMap(({ bestPractices }) =>
    bestPractices.filter(({ code }) => code === RULE_ONE_METHOD.code),
  )
}

function diagnosticsOfRegion(
  document: VirtualXppDocument,
  parsed: ParsedRegion,
  isPrescribed: IsPrescribed,
  ownType: XppNode | undefined,
) {
  const section = { kind: parsed.region.kind, ownType }
  return {
    syntax: computeDiagnostics(parsed.tree).flatMap((diagnostic) => {
      const range = syntaxRangeInXml(document, parsed, diagnostic)
      return range ? { ...diagnostic, ...range } : []
    }),
    bestPractices: bestPracticeDiagnostics(parsed.tree, isPrescribed, section).flatMap((found) => {
      const range = document.mapRangeToXml(parsed, found)
      return range ? { ...found, ...range } : []
    }),
  }
}

/**
 * An error at the end of a method may be reported after its text or on the wrapper's closing line. Move it to the
 * method's last character, where it is visible.
 */
function syntaxRangeInXml(document: VirtualXppDocument, parsed: ParsedRegion, range: Range): Range | null {
  const { region, virtual } = parsed
  if (range.start.line < virtual.rowOffset) return null
  const end = region.text.trimEnd().length
  const start = region.lines.offsetAt(range.start.line - virtual.rowOffset, range.start.character)
  if (end === 0 || start < end) return document.mapRangeToXml(parsed, range)
  return document.mapRegionRangeToXml(parsed, {
    start: region.lines.positionAt(end - 1),
    end: region.lines.positionAt(end),
  })
}

/** The class with its fields, and the methods of the other regions as its children. */
export function symbolsFromVirtual(document: VirtualXppDocument): XppSymbol[] {
  const top: XppSymbol[] = []
  let classSymbol: XppSymbol | undefined
  for (const parsed of document.regions) {
    const symbols = extractSymbols(parsed.tree)
    if (parsed.region.kind === 'declaration') {
      const mapped = mapSymbols(document, parsed, symbols)
      top.push(...mapped)
      classSymbol ??= mapped.find((symbol) => symbol.kind === 'class')
    } else {
      const members = symbols.flatMap((shell) => shell.children)
      const siblings = classSymbol?.children ?? top
      siblings.push(...mapSymbols(document, parsed, members))
    }
  }
  return top
}

function mapSymbols(document: VirtualXppDocument, parsed: ParsedRegion, symbols: XppSymbol[]): XppSymbol[] {
  return symbols.flatMap((symbol) => {
    const range = document.mapRangeToXml(parsed, symbol)
    return range ? { ...symbol, ...range, children: mapSymbols(document, parsed, symbol.children) } : []
  })
}

export function foldingFromVirtual(document: VirtualXppDocument): FoldingSpan[] {
  return document.regions.flatMap((parsed) =>
    computeFoldingRanges(parsed.tree).flatMap(({ startLine, endLine, kind }) => {
      const range = document.mapRangeToXml(parsed, {
        start: { line: startLine, character: 0 },
        end: { line: endLine, character: 0 },
      })
      return range ? { startLine: range.start.line, endLine: range.end.line, kind } : []
    }),
  )
}
