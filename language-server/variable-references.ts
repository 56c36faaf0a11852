import { LineStarts } from '@tarn-forge/common/line-starts'
import {
  candidateFilesForExtensionOf,
  candidateFilesForSourceWord,
  findElements,
} from '@tarn-forge/metadata-index'
import type { XppParser } from './analyze'
import { type CodePosition, codePositionsIn, enclosingMethod, locationInDocument } from './code-position'
import { isSameName } from './members'
import { createNameResolver, type NameDeclaration } from './name-resolution'
import { type FoundReferences, searchFiles } from './references'
import { wordAt, wordOffsets } from './words'
import { locationOf, type WorkspaceIndex } from './workspace'

/** A class with more subclasses is one of the platform's base classes. */
const MAX_CLASSES = 1000
const MAX_FILES = 500
/** Each takes a query. */
const MAX_NAMED_CLASSES = 50

/** Finds the uses of a local variable, a parameter or a field of a class. Returns null for other names. */
export function findVariableReferences(
  parser: XppParser,
  code: CodePosition,
  workspace: WorkspaceIndex | null,
): FoundReferences | null {
  const resolver = createNameResolver(code, workspace)
  const [found] = resolver.declarationsAt(code.offset) ?? []
  const name = wordAt(code.tree.text, code.offset)
  if (!found || !name) return null
  if (found.kind === 'local') {
    const method = enclosingMethod(code.tree, code.offset) ?? code.tree.root
    const uses = [...wordOffsets(method.text, name)]
      .map((offset) => offset + method.startOffset)
      .filter((offset) => resolver.declarationsAt(offset)?.[0]?.localOffset === found.localOffset)
    const locations = uses.map((startOffset) =>
      locationInDocument(code, code, { startOffset, endOffset: startOffset + name.length }),
    )
    return { locations, truncated: false }
  }
  const isClassField = found.kind === 'field' && found.partType === undefined
  return isClassField && found.owner
    ? findClassField(parser, code, workspace, { ...found, owner: found.owner, name })
    : null
}

interface ClassField extends NameDeclaration {
  owner: string
  name: string
}

/** Finds the field in its class, in the subclasses and in the extensions, and elsewhere if other code can name it. */
function findClassField(
  parser: XppParser,
  { document }: CodePosition,
  workspace: WorkspaceIndex | null,
  field: ClassField,
): FoundReferences {
  const offsetsIn = (uri: string, text: string) => fieldOffsets(parser, { uri, text }, workspace, field)
  const uriOf = (file: string) => locationOf(workspace!, file, { line: 0, character: 0 }, 0).uri
  const files = workspace ? filesWithField(workspace, field) : []
  const found = workspace
    ? searchFiles(workspace, [files], field.name, (text, file) => offsetsIn(uriOf(file), text), document.uri)
    : { locations: [], truncated: false }
  if (files.some((file) => uriOf(file) === document.uri)) return found
  // The document isn't a file of the metadata folder.
  const lines = new LineStarts(document.text)
  const own = [...offsetsIn(document.uri, document.text)].map((offset) => ({
    uri: document.uri,
    range: { start: lines.positionAt(offset), end: lines.positionAt(offset + field.name.length) },
  }))
  return { ...found, locations: [...own, ...found.locations] }
}

function filesWithField(workspace: WorkspaceIndex, { owner, name, isPublic }: ClassField): string[] {
  const { index } = workspace
  const subclassesOf = index.db
    .prepare<[string], string>('SELECT name FROM elements WHERE base_class = ?')
    .pluck()
  const classes = new Map([[owner.toLowerCase(), owner]])
  for (const type of classes.values()) {
    if (classes.size >= MAX_CLASSES) break
    for (const subclass of subclassesOf.all(type)) classes.set(subclass.toLowerCase(), subclass)
  }
  const declaring = [...classes.values()].flatMap((type) => findElements(index, type))
  const extended = declaring.flatMap(({ name, type }) =>
    type === 'AxForm'
      ? ['formStr', 'formDataSourceStr', 'formDataFieldStr', 'formControlStr'].map((kind) => [kind, name])
      : [['classStr', name]],
  )
  // Other code has the object as one of the class, of a subclass, or of the class that this one extends.
  const targets = declaring.flatMap(
    ({ declaration }) => /\bExtensionOf\W+\w+\W+(\w+)/i.exec(declaration ?? '')?.[1] ?? [],
  )
  const named = isPublic ? [...classes.values(), ...targets].slice(0, MAX_NAMED_CLASSES) : []
  return [
    ...declaring.flatMap(({ type, file_path }) => (/^Ax(Class|Form)$/.test(type) ? file_path : [])),
    ...extended.flatMap((words) => candidateFilesForExtensionOf(index, words, MAX_FILES)),
    ...named.flatMap((type) => candidateFilesForSourceWord(index, [type, name], MAX_FILES)),
  ]
}

/** Yields the offsets in a document at which the name means the field. */
function* fieldOffsets(
  parser: XppParser,
  document: CodePosition['document'],
  workspace: WorkspaceIndex | null,
  { owner, name }: ClassField,
): Generator<number, void, void> {
  for (const [code, offsets] of codePositionsIn(parser, document, wordOffsets(document.text, name))) {
    const resolver = createNameResolver(code, workspace)
    for (const offset of offsets) {
      const [found] = resolver.declarationsAt(offset) ?? []
      const isClassField = found?.kind === 'field' && found.partType === undefined
      if (isClassField && found.owner && isSameName(found.owner, owner)) yield offset + code.shift
    }
  }
}
