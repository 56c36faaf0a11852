import { canonicalFileUriKey } from '@tarn-forge/common/canonical-file-uri'
import { LineStarts } from '@tarn-forge/common/line-starts'
import {
  candidateFilesForExtensionOf,
  candidateFilesForSourceWord,
  findElements,
} from '@tarn-forge/metadata-index'
import { type ElementPart, readElement } from '@tarn-forge/metadata-index/element-xml'
import type { Steps } from '@tarn-forge/metadata-index/steps'
import type { Location } from 'vscode-languageserver/node'
import type { XppParser } from './analyze'
import { type CodePosition, codePositionsIn, enclosingMethod, locationInDocument } from './code-position'
import { createPropertyFinder } from './markup-property'
import { extendedElementIn, isSameName } from './members'
import { createNameResolver, type NameDeclaration, type ResolvedName } from './name-resolution'
import { functionAround } from './name-syntax'
import { isInGrid, namedPart } from './property-references'
import { type FoundReferences, findReferencesIndexed, orderModels, searchFiles } from './references'
import { type WordInCode, wordUsesIn } from './word-uses'
import { wordOffsets } from './words'
import { locationOf, type WorkspaceIndex } from './workspace'

/** A class with more subclasses is one of the platform's base classes. */
const MAX_CLASSES = 1000
const MAX_FILES = 500
/** The part of a file that has its element's name. */
const MAX_HEADER_LENGTH = 1000
/** Each takes a query. */
const MAX_NAMED_CLASSES = 50

/**
 * Finds the uses of a local variable or function, a parameter, a field of a class, or a data source or control of a form. Returns
 * null for other names.
 */
export function findVariableReferences(
  parser: XppParser,
  code: CodePosition,
  workspace: WorkspaceIndex | null,
  resolved: ResolvedName,
): Steps<FoundReferences> | null {
  const { name, declaration: found } = resolved
  if (!found || name === '') return null
  if (found.kind === 'local') return findLocalVariable(code, resolved)
  if (!found.owner || !(isClassField(found) || isFormVariable(found))) return null
  return findClassField(parser, code, workspace, { ...found, owner: found.owner, name })
}

function* findLocalVariable(
  code: CodePosition,
  { name, declaration, resolver }: ResolvedName,
): Steps<FoundReferences> {
  const method = enclosingMethod(code.tree, code.offset) ?? code.tree.root
  const locations: Location[] = []
  for (const offset of wordOffsets(method.text, name)) {
    yield
    const startOffset = offset + method.startOffset
    if (resolver.declarationsAt(startOffset)?.[0]?.localOffset !== declaration?.localOffset) continue
    locations.push(locationInDocument(code, code, { startOffset, endOffset: startOffset + name.length }))
  }
  return { locations, truncated: false }
}

/**
 * Finds the uses of a part that an element's markup declares: a data source or control of a form wherever code names
 * it, and any other part, such as an index, in its element and in intrinsic functions.
 */
export function findPartReferences(
  parser: XppParser | null,
  document: CodePosition['document'],
  workspace: WorkspaceIndex,
  { name, type }: ElementPart,
): Steps<FoundReferences> {
  const owner = readElement(document.text)?.name.replace(/\..*/, '') ?? ''
  const part = { owner, name, kind: 'part', partType: type } as const
  if (parser && isFormVariable(part)) return findClassField(parser, { document }, workspace, part)
  const namesPart = ({ token }: WordInCode) =>
    functionAround(token)?.arguments.some((argument) => isSameName(argument, owner)) ?? false
  const declaring = findElements(workspace.index, owner).map(({ file_path }) => file_path)
  return findReferencesIndexed(workspace, name, {
    near: document.uri,
    findCandidates: ({ models }, cap) => [
      ...candidateFilesForSourceWord(workspace.index, [owner, name], cap, models),
      ...declaring,
    ],
    referencesIn: (file, path) =>
      wordUsesIn(file, name).filter((use) =>
        use.place === 'markup' ? declaring.includes(path) : use.place === 'code' && namesPart(use),
      ),
  })
}

const isClassField = ({ kind, partType }: Pick<NameDeclaration, 'kind' | 'partType'>) =>
  kind === 'field' && partType === undefined

/** Whether the name is the variable that a form declares for a data source or control. */
const isFormVariable = ({ kind, partType = '' }: Pick<NameDeclaration, 'kind' | 'partType'>) =>
  kind === 'part' && /^(?:AxForm.*)?(?:DataSource|Control)$/.test(partType)

interface ClassField extends Pick<NameDeclaration, 'kind' | 'partType' | 'isPublic'> {
  owner: string
  name: string
}

/** Finds the field in its class, in the subclasses and in the extensions, and elsewhere if other code can name it. */
function* findClassField(
  parser: XppParser,
  { document }: Pick<CodePosition, 'document'>,
  workspace: WorkspaceIndex | null,
  field: ClassField,
): Steps<FoundReferences> {
  const offsetsIn = (uri: string, text: string) =>
    [
      ...(isFormVariable(field) ? partNamesInMarkup(text, field) : []),
      ...fieldOffsets(parser, { uri, text }, workspace, field),
    ].toSorted((a, b) => a - b)
  const uriOf = (file: string) => locationOf(workspace!, file, { line: 0, character: 0 }, 0).uri
  const files = workspace ? filesWithField(workspace, field) : []
  const found = workspace
    ? yield* searchFiles(
        workspace,
        [files],
        field.name,
        ({ uri, text }) => offsetsIn(uri, text).map((offset) => ({ offset })),
        { models: orderModels(workspace, document.uri), hasAllOwn: true },
      )
    : { locations: [], truncated: false }
  const documentUri = canonicalFileUriKey(document.uri)
  if (files.some((file) => uriOf(file) === documentUri)) return found
  // The document isn't a file of the metadata folder.
  const lines = new LineStarts(document.text)
  const own = [...offsetsIn(document.uri, document.text)].map((offset) => ({
    uri: document.uri,
    range: { start: lines.positionAt(offset), end: lines.positionAt(offset + field.name.length) },
  }))
  return { ...found, locations: [...own, ...found.locations] }
}

function filesWithField(workspace: WorkspaceIndex, field: ClassField): string[] {
  const { owner, name } = field
  // Intrinsic functions can name the parts of a form everywhere.
  const isPublic = field.isPublic || isFormVariable(field)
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
  const targets = declaring.flatMap(({ declaration }) => extendedElementIn(declaration ?? '') ?? [])
  const named = isPublic ? [...classes.values(), ...targets].slice(0, MAX_NAMED_CLASSES) : []
  return [
    ...declaring.flatMap(({ type, file_path }) => (/^Ax(Class|Form)$/.test(type) ? file_path : [])),
    ...extended.flatMap((words) => candidateFilesForExtensionOf(index, words, MAX_FILES)),
    ...named.flatMap((type) => candidateFilesForSourceWord(index, [type, name], MAX_FILES)),
  ]
}

/** Yields the offsets at which the form's markup declares or names the data source or control. */
function* partNamesInMarkup(
  text: string,
  { owner, name, partType = '' }: ClassField,
): Generator<number, void, void> {
  const form = /<AxForm(?:Extension)?[\s>][\s\S]*?<Name>(\w+)[.<]/.exec(text.slice(0, MAX_HEADER_LENGTH))?.[1]
  if (!form || !isSameName(form, owner)) return
  const isControl = partType.endsWith('Control')
  const propertyAt = createPropertyFinder(text)
  let declaredAt = -1
  for (const offset of wordOffsets(text, name)) {
    const property = propertyAt(offset)
    if (!property || !isSameName(property.value, name)) continue
    const isDeclaration =
      property.name === 'Name' && property.path[0]!.tag.endsWith(isControl ? 'Control' : 'DataSource')
    if (isDeclaration) declaredAt = offset
    const kind = namedPart(property)?.kind
    const isNamed =
      kind === 'column' ? isInGrid(property, declaredAt) : kind === (isControl ? 'control' : 'dataSource')
    if (isDeclaration || isNamed) yield offset
  }
}

/** Yields the offsets in a document at which the name means the field. */
function* fieldOffsets(
  parser: XppParser,
  document: CodePosition['document'],
  workspace: WorkspaceIndex | null,
  field: ClassField,
): Generator<number, void, void> {
  const { owner, name } = field
  const isSameKind = isFormVariable(field) ? isFormVariable : isClassField
  for (const [code, offsets] of codePositionsIn(parser, document, wordOffsets(document.text, name))) {
    const resolver = createNameResolver(code, workspace)
    for (const offset of offsets) {
      const [found] = resolver.declarationsAt(offset) ?? []
      if (found?.owner && isSameKind(found) && isSameName(found.owner, owner)) yield offset + code.shift
    }
  }
}
