import { relative } from 'node:path'
import { canonicalFileUriKey, canonicalUriToFsPath } from '@tarn-forge/common/canonical-file-uri'
import { LineStarts } from '@tarn-forge/common/line-starts'
import { candidateFilesForSourceWord } from '@tarn-forge/metadata-index'
import type { Steps } from '@tarn-forge/metadata-index/steps'
import { definedMacro } from '@tarn-forge/xpp-parser'
import type { Location } from 'vscode-languageserver/node'
import type { CodePosition } from './code-position'
import { findMacro } from './macros'
import { type FoundReferences, findReferencesIndexed } from './references'
import { wordUsesIn } from './word-uses'
import type { WorkspaceIndex } from './workspace'

export interface Macro {
  name: string
  /** Where it is defined, or its library's name. Null if that isn't indexed. */
  definition: Location | null
}

/** Returns the macro whose name is at an offset in its definition; null for any other text. */
export function macroDefinedAt({ uri, text }: CodePosition['document'], offset: number): Macro | null {
  const start = text.lastIndexOf('#', offset)
  const defined = start === -1 ? null : definedMacro(text.slice(start, offset + MAX_NAME_LENGTH))
  if (!defined) return null
  const from = start + defined.at
  const to = from + defined.name.length
  if (offset < from || offset > to) return null
  const lines = new LineStarts(text)
  const range = { start: lines.positionAt(from), end: lines.positionAt(to) }
  return { name: defined.name, definition: { uri, range } }
}

const MAX_NAME_LENGTH = 100

/** Finds the uses of a macro. Thousands of classes define one such as `CurrentVersion`, so each use is resolved. */
export function findMacroReferences(
  workspace: WorkspaceIndex,
  { name, definition }: Macro,
  near: string,
): Steps<FoundReferences> {
  const wanted = locationKey(definition)
  const path = definition && canonicalUriToFsPath(definition.uri)
  const files = path ? [relative(workspace.root, path).replaceAll('\\', '/')] : []
  return findReferencesIndexed(workspace, name, {
    near,
    hasAllOwn: true,
    files,
    // Most code that can use it names its class or library.
    types: files.flatMap((file) => /(\w+)\.xml$/i.exec(file)?.[1] ?? []),
    findCandidates: ({ types, models }, cap) =>
      candidateFilesForSourceWord(workspace.index, types ? [types, `#${name}`] : `#${name}`, cap, models),
    *referencesIn(document, file) {
      if (definition && files.includes(file)) {
        const { line, character } = definition.range.start
        yield { offset: new LineStarts(document.text).offsetAt(line, character) }
      }
      for (const use of wordUsesIn(document, name)) {
        if (use.place !== 'code' || !use.token.is('macro_name')) continue
        const [found] = findMacro(name, use.scope, workspace)
        if (locationKey(found?.locate() ?? null) === wanted) yield { offset: use.offset }
      }
    },
  })
}

function locationKey(location: Location | null): string {
  if (!location) return ''
  const { line, character } = location.range.start
  return `${canonicalFileUriKey(location.uri)}:${line}:${character}`
}
