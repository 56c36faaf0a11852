/*
 * Builds the code span shown for the word under the cursor. A name node is resolved through
 * `declarationsAt`, and only the first result is shown, followed by its owner if it has one. If
 * that result carries no declaration text, the text is put together from the XML around its
 * location. Keywords take a separate path through the syntax tree.
 */
import { canonicalUriToFsPath } from '@tarn-forge/common/canonical-file-uri'
import { LineStarts } from '@tarn-forge/common/line-starts'
import { readElementFile } from '@tarn-forge/metadata-index/element-file'
import { keywords } from '@tarn-forge/xpp-parser/kinds'
import { codeSpan, nodeInfoAt } from './analyze'
import type { CodePosition } from './code-position'
import { declarationsAt, type NameDeclaration } from './name-resolution'
import { wordAt, wordStart } from './words'
import type { WorkspaceIndex } from './workspace'

/**
 * Keyed by what is left of a field's `i:type` without its prefix: `AxTableFieldString` leaves
 * `String`, which gives `str`.
 */
const PRIMITIVE_FIELDS: Record<string, string> = {
  Container: 'container',
  Date: 'date',
  Guid: 'guid',
  Int: 'int',
  Int64: 'int64',
  Real: 'real',
  String: 'str',
  Time: 'timeofday',
  UtcDateTime: 'utcdatetime',
}

const NAMES = ['identifier', 'type_identifier', 'macro_name', 'macro_directive'] as const

/** Describes a name by its declaration, and a keyword by its syntax. Returns null for anything else. */
export function hoverAt(code: CodePosition, workspace: WorkspaceIndex | null): string | null {
  const { tree, offset } = code
  const name = wordAt(tree.text, offset)
  const node = tree.nodeAtOffset(wordStart(tree.text, offset))
  if (!name || node.is('comment') || node.is('string_literal')) return null
  if (NAMES.some((type) => node.is(type))) {
    const [found] = declarationsAt(code, workspace) ?? []
    const declaration = found && (found.declaration ?? describeField(code, workspace, found, name))
    if (!declaration) return null
    return found.owner ? `${codeSpan(declaration)} — ${codeSpan(found.owner)}` : codeSpan(declaration)
  }
  if (!keywords.includes(name.toLowerCase())) return null
  const { line, character } = node.start
  return nodeInfoAt(tree, line, character)
}

/** Reads the type of a table field from its XML, which the index doesn't store. */
function describeField(
  { document }: CodePosition,
  workspace: WorkspaceIndex | null,
  field: NameDeclaration,
  name: string,
): string | null {
  const location = field.locate()
  if (!location) return null
  // Text of open documents comes before the file on disk, because it can have unsaved edits.
  const text =
    location.uri === document.uri
      ? document.text
      : (workspace?.openDocuments.get(location.uri)?.getText() ?? readFile(location.uri))
  if (text === null) return null
  const start = new LineStarts(text).offsetAt(location.range.start.line, location.range.start.character)
  // Cut from the nearest `<Ax` before the name to the next `</Ax`, so that a neighbouring field's
  // type can't match.
  const tag = text.lastIndexOf('<Ax', start)
  const xml = text.slice(tag, text.indexOf('</Ax', start))
  // An extended data type or enum wins over the primitive type. With neither, the bare name is
  // shown.
  const type =
    /<(?:ExtendedDataType|EnumType)>(\w+)</.exec(xml)?.[1] ??
    PRIMITIVE_FIELDS[/i:type="(\w+)"/.exec(xml)?.[1]?.replace(/^Ax.*Field/, '') ?? '']
  return type ? `${type} ${name}` : name
}

function readFile(uri: string): string | null {
  // A failed read becomes null, which leaves the hover empty instead of making the request fail.
  try {
    return readElementFile(canonicalUriToFsPath(uri) ?? '').text
  } catch {
    return null
  }
}
