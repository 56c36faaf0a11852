import { isAxClassXml } from '@tarn-forge/common/ax-class-xml'
import type { MacroDefinitions, XppTree } from '@tarn-forge/xpp-parser'
import type { XppParser } from './analyze'
import { createVirtualXppDocument, type VirtualXppDocument } from './virtual-document'

/** The part of an open document that the parses depend on. */
export interface OpenDocument {
  readonly uri: string
  readonly version: number
  getText(): string
}

/** Returns the macros that are defined outside a method, given the class declaration and all code of the document. */
export type FindMacros = (declaration: XppTree | null, code: string) => MacroDefinitions | undefined

export interface ParsedDocuments {
  /** The tree of an X++ document; null for others. */
  treeFor(document: OpenDocument): XppTree | null
  /** The parsed regions of an AxClass document; null for others. */
  virtualDocumentFor(document: OpenDocument): VirtualXppDocument | null
  close(uri: string): void
}

export function isXppDocument(uri: string): boolean {
  return /\.xp[po]$/i.test(uri)
}

/** Parses each document once per version, for all features together. */
export function createParsedDocuments(
  parser: XppParser | null,
  findMacros: FindMacros = () => undefined,
): ParsedDocuments {
  const trees = createCache((text) => {
    const tree = parser?.parse(text) ?? null
    const macros = tree && text.includes('#') ? findMacros(tree, text) : undefined
    return macros?.size ? parser!.parse(text, macros) : tree
  })
  const virtualDocs = createCache((text) =>
    parser && isAxClassXml(text) ? createVirtualXppDocument(text, parser, findMacros) : null,
  )
  return {
    treeFor: (document) => (isXppDocument(document.uri) ? trees.get(document) : null),
    virtualDocumentFor: (document) => (isXppDocument(document.uri) ? null : virtualDocs.get(document)),
    close(uri) {
      trees.delete(uri)
      virtualDocs.delete(uri)
    },
  }
}

/**
 * An entry is valid only for the exact text it was built from. The version is not enough, because editors restart
 * at version 1 when they reopen a document.
 */
function createCache<T>(build: (text: string) => T) {
  const entries = new Map<string, { version: number; text: string; value: T }>()
  return {
    get(document: OpenDocument): T {
      const { uri, version } = document
      const text = document.getText()
      const known = entries.get(uri)
      if (known?.version === version && known.text === text) return known.value
      const value = build(text)
      entries.set(uri, { version, text, value })
      return value
    },
    delete: (uri: string) => entries.delete(uri),
  }
}
