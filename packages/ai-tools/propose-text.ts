import { includesName, sameName } from '@tarn-forge/common/model-rules'
import { fieldsOf, isNonEmptyString, isRecord } from '@tarn-forge/common/type-guards'
import { findFieldNameProblem } from '@tarn-forge/common/xpp-names'
import { findMethodName } from '@tarn-forge/scaffolding/signature'
import { type MetadataRecord, readMetadata, writeMetadata } from '@tarn-forge/xml-metadata'
import { type TableFields, withTableFields } from '@tarn-forge/xml-metadata/data-source-fields'
import { CUSTOM_PATTERN, patternIdentity } from '@tarn-forge/xml-metadata/designer/form/pattern-identities'
import { saveUnlessNewErrors } from '@tarn-forge/xml-metadata/designer/issues'
import { checkName } from '@tarn-forge/xml-metadata/designer/names'
import {
  createDesignerSession,
  validateDesigner,
} from '@tarn-forge/xml-metadata/designer/structured/structured-session'
import { ownText } from '@tarn-forge/xml-metadata/form-structure'
import { EDT_TYPES, nodesOf } from '@tarn-forge/xml-metadata/metadata-record'
import {
  CLASS_DECLARATION,
  hasClassDeclarationMethod,
  hasClassHeader,
  newRootElement,
  rootPlace,
  typeFolderOf,
  withOuterLineBreaks,
} from '@tarn-forge/xml-metadata/new-element'
import { isNode, parseXml, textOf, type XmlNode, type XmlValue } from '@tarn-forge/xml-metadata/object-tree'
import { renameDeclaration } from '@tarn-forge/xml-metadata/rename-declaration'
import { XmlError } from '@tarn-forge/xml-metadata/scan-xml'
import { rootOf, serializeDocument } from '@tarn-forge/xml-metadata/write-xml'
import { checkXmlCharacters } from '@tarn-forge/xml-metadata/xml-characters'
import { overlayList, overlayNode, toXmlNode } from './overlay'
import { checkValue, type ValueOf } from './schema'

const text = { type: 'string' } as const
const remove = { type: 'boolean', description: 'True deletes this entry.' } as const

/** Has no `sourceText`, so the model can never supply the text that a write is spliced into. */
export const RECORD_SCHEMA = {
  type: 'object',
  description: 'The record, as metadata_read returns it. For an existing file, send only what changes.',
  properties: {
    type: { type: 'string', description: 'Such as AxClass or AxTable. A new file needs type and name.' },
    name: text,
    declaration: {
      type: 'string',
      description:
        'The X++ class header with its fields. Forms and queries have it as a method, classDeclaration.',
    },
    methods: {
      type: 'array',
      description:
        'The methods to change or add, matched by name, each with its whole source. The others stay.',
      items: { type: 'object', properties: { name: text, source: text, remove }, required: ['name'] },
    },
    elements: {
      type: 'array',
      description: 'The values of an AxEnum to change or add, matched by name.',
      items: {
        type: 'object',
        properties: { name: text, value: text, label: text, remove },
        required: ['name'],
      },
    },
    baseType: { type: 'string', description: 'AxEdt only: string, int, int64, real, date, enum and so on.' },
    stringSize: { type: 'string', description: 'AxEdt only.' },
    label: { type: 'string', description: 'AxEdt only.' },
    raw: {
      type: 'object',
      description:
        'The XML tree under its root tag, with "@_" before attributes; not for classes. It is merged into the stored tree, and null deletes a child. List items with a Name are matched by it (form fields by DataField, elements of a menu extension by their MenuElement), and "remove": true deletes one. Any other list is replaced whole.',
    },
  },
} as const

type SentFields = ValueOf<typeof RECORD_SCHEMA>

/** The types that can be created without a tree. */
const TYPED_ROOTS = ['AxClass', 'AxEnum', 'AxEdt']

const DATA_SOURCE_TAG = 'AxFormDataSource'

/** Parts of a record that was read, which the model may send back but which are never written. */
const IGNORED_FIELDS = ['sourceText', 'cut']

/**
 * Returns the text of a file after the model's fields are laid over its current text (null for a new file).
 * Both the approval preview and the write use it. Throws the reason if the fields can't be applied, or if the
 * element doesn't belong in the file at `path`, which is relative to the metadata root. `tableFields` has the
 * fields of the `sentTables`.
 */
export function proposeText(
  path: string,
  current: string | null,
  fields: unknown,
  tableFields: TableFields = new Map(),
): string {
  const given = checkValue(RECORD_SCHEMA, fields, 'model')
  checkFieldsKnown(fields)
  const existing = current === null ? undefined : readMetadata(current)
  const sent = { ...given, ...(given.raw && { raw: withPatternIdentity(given.raw, existing?.raw) }) }
  const stored = existing ?? readMetadata(newDocument(sent))
  const tag = rootTagOf(stored)
  if (!tag) throw new Error('the target is not readable XML')
  const otherRoot = [tagOfType(sent.type), ...Object.keys(sent.raw ?? {})].find(
    (root) => root && root !== tag,
  )
  if (otherRoot) throw new Error(`the file's root element is ${tag}, not ${otherRoot}`)
  checkFieldsApply(tag, stored, sent)

  const { type: _type, methods, elements, raw, ...texts } = sent
  const record: MetadataRecord = { ...stored, ...texts }
  if (texts.declaration)
    record.declaration = withOuterLineBreaks(texts.declaration, stored.declaration || '\n')
  if (methods)
    record.methods = overlayEntries<{ name: string; source?: string }>(stored.methods, methods)
      .map(requireSource)
      .map(({ name, source }) => {
        const old = stored.methods?.find((method) => sameName(method.name, name))
        const isUnchanged = old?.source === source
        return { name, source: isUnchanged ? source : withOuterLineBreaks(source, old?.source || '\n\n') }
      })
  if (elements) record.elements = overlayEntries(stored.elements, elements)
  const storedRoot = stored.raw?.[tag]
  if (isNode(storedRoot)) {
    const place = rootPlace(tag, storedRoot)
    const sentRoot = raw?.[tag]
    let root = current !== null && isRecord(sentRoot) ? overlayNode(place, storedRoot, sentRoot) : storedRoot
    if (methods && !(isNode(root.SourceCode) && root.SourceCode.Methods !== undefined))
      root = overlayNode(place, root, { SourceCode: { Methods: '' } })
    record.raw = { [tag]: withListedFields(root, current === null ? {} : storedRoot, tableFields) }
  }

  const proposed = writeMetadata(record)
  checkXmlCharacters(proposed)
  const tree = parseProposed(proposed)
  const name = rootNameOf(tag, tree)
  // A file whose name or folder already differs from its element's can still be changed.
  if (current === null) checkFolder(path, tag)
  if (current === null || name !== (stored.name || rootNameOf(tag, stored.raw))) checkFileName(path, name)
  checkMethods(tree[tag], existing?.methods)
  checkFieldNames(tree[tag], existing?.raw?.[tag])
  checkAsDesigner(current, proposed)
  // A copy under a new name still has the old one in its class header, which doesn't compile.
  return current === null ? renameDeclaration(proposed, undefined, name) : proposed
}

/** Returns the tables of the data sources that the model sends for a form. */
export function sentTables(fields: unknown): string[] {
  const [root] = Object.values(fieldsOf(fieldsOf(fields).raw))
  const dataSources: unknown[] = [fieldsOf(fieldsOf(root).DataSources)[DATA_SOURCE_TAG]].flat()
  const tables = dataSources.map((dataSource) => fieldsOf(dataSource).Table)
  return [...new Set(tables.filter(isNonEmptyString))]
}

/** Adds the version and style of a form's new pattern if the model didn't send them. */
function withPatternIdentity(raw: Record<string, unknown>, stored: XmlNode = {}): Record<string, unknown> {
  const patternOf = (tree: object) => {
    const { Pattern } = fieldsOf(fieldsOf(fieldsOf(tree).AxForm).Design)
    return ownText(Pattern as XmlValue | undefined) ?? ''
  }
  const pattern = patternIdentity(patternOf(raw))
  if (!pattern || pattern.id === CUSTOM_PATTERN || sameName(pattern.id, patternOf(stored))) return raw
  const form = fieldsOf(raw.AxForm)
  const { version = null, style = null } = pattern
  return {
    ...raw,
    AxForm: { ...form, Design: { PatternVersion: version, Style: style, ...fieldsOf(form.Design) } },
  }
}

function withListedFields(form: XmlNode, stored: XmlNode, tableFields: TableFields): XmlNode {
  const dataSources = nodesOf(form.DataSources, DATA_SOURCE_TAG)
  if (!isNode(form.DataSources) || dataSources.length === 0) return form
  const old = nodesOf(stored.DataSources, DATA_SOURCE_TAG)
  const listed = dataSources.map((dataSource) => {
    const same = old.find(({ Name }) => sameName(textOf(Name), textOf(dataSource.Name)))
    return withTableFields(dataSource, same, tableFields)
  })
  return { ...form, DataSources: { ...form.DataSources, [DATA_SOURCE_TAG]: listed } }
}

function parseProposed(text: string): XmlNode {
  try {
    return parseXml(text)
  } catch (error) {
    if (!(error instanceof XmlError)) throw error
    throw new Error(`the result would not be valid XML: ${error.message}`, { cause: error })
  }
}

function rootNameOf(tag: string, tree: XmlNode = {}): string {
  const root = tree[tag]
  return isNode(root) ? textOf(root.Name) : ''
}

/** The platform finds an element by its type's folder and by its file's name. */
function checkFolder(path: string, tag: string) {
  const [folder = ''] = path.split(/[\\/]/).slice(-2)
  const typeFolder = typeFolderOf(tag)
  if (!sameName(folder, typeFolder))
    throw new Error(`${tag} elements belong in the folder ${typeFolder}, not ${folder}`)
}

function checkFileName(path: string, name: string) {
  const [file = ''] = path.split(/[\\/]/).slice(-1)
  if (!sameName(`${name}.xml`, file))
    throw new Error(`the element's name must be that of its file ${file}, not "${name}"`)
}

/** Checks the new and changed methods. The compiler takes a method's name from its source. */
function checkMethods(root: XmlValue | undefined, stored: MetadataRecord['methods'] = []) {
  const code = isNode(root) && isNode(root.SourceCode) ? root.SourceCode : {}
  const methods = nodesOf(code.Methods, 'Method').map((method) => ({
    name: textOf(method.Name),
    source: textOf(method.Source),
  }))
  const storedSources = new Set(stored.map(({ source }) => source))
  for (const { name, source } of methods) {
    if (storedSources.has(source)) continue
    // Macro definitions before the header look like one, so only a name that is nowhere in the source is wrong.
    const declared = findMethodName(source)
    const isNamed = source.replace(/\s+\(/g, '(').toLowerCase().includes(`${name.toLowerCase()}(`)
    if (declared && !isNamed && name !== CLASS_DECLARATION)
      throw new Error(`the source of the method "${name}" declares "${declared}"`)
    if (methods.filter((method) => sameName(method.name, name)).length > 1)
      throw new Error(`the element would have the method "${name}" twice`)
  }
}

/** Throws if a table, enum or EDT gets an error for which its designer would refuse to save it. */
function checkAsDesigner(current: string | null, proposed: string) {
  const open = (text: string) => {
    const session = createDesignerSession(text, { targetElementName: '', model: '', module: '' })
    return session.ok ? session.value : undefined
  }
  const session = open(proposed)
  if (!session) return
  const known = (current !== null && open(current)?.baselineIssueKeys) || new Set<string>()
  const saved = saveUnlessNewErrors(validateDesigner(session), known, () => proposed)
  if (!saved.ok) throw new Error(saved.reason)
}

/** Checks the new fields of a table or its extension. */
function checkFieldNames(root: XmlValue | undefined, stored: XmlValue | undefined) {
  const namesIn = (element: XmlValue | undefined) =>
    isNode(element) ? nodesOf(element.Fields, 'AxTableField').map(({ Name }) => textOf(Name)) : []
  const storedNames = namesIn(stored)
  const names = namesIn(root)
  const isTwice = (wanted: string) => names.filter((name) => sameName(name, wanted)).length > 1
  for (const name of names) {
    if (includesName(storedNames, name)) continue
    const problem = findFieldNameProblem(name)
    if (problem) throw new Error(problem)
    const checked = checkName(name, isTwice)
    if (!checked.ok) throw new Error(`the element can't have this field: ${checked.reason}`)
  }
}

/** Returns undefined for a record that was read from broken text. */
export function rootTagOf({ type, raw }: MetadataRecord): string | undefined {
  return tagOfType(type) ?? (raw && rootOf(raw)?.tag)
}

function tagOfType(type: string | undefined): string | undefined {
  if (type === 'Unknown') return undefined
  return type === 'AxClassExtension' ? 'AxClass' : type
}

function newDocument({ type, name = '', baseType, raw = {} }: SentFields): string {
  const tag = tagOfType(type) ?? Object.keys(raw)[0]
  const root = tag ? raw[tag] : undefined
  if (!tag || !(isRecord(root) || (name && TYPED_ROOTS.includes(tag))))
    throw new Error(
      `a new file needs type and name, and also raw unless it is one of ${TYPED_ROOTS.join(', ')}`,
    )
  const [edtType] = Object.entries(EDT_TYPES).find(([, edtBaseType]) => edtBaseType === baseType) ?? []
  const children = { ...(tag === 'AxEdt' && { '@_i:type': edtType ?? 'AxEdtString' }), ...fieldsOf(root) }
  return serializeDocument({ [tag]: newRootElement(tag, name, toXmlNode(children)) })
}

function checkFieldsKnown(fields: unknown) {
  const known = Object.keys(RECORD_SCHEMA.properties)
  const unknown = Object.keys(fieldsOf(fields)).find(
    (key) => !known.includes(key) && !IGNORED_FIELDS.includes(key),
  )
  if (unknown) throw new Error(`a record has no "${unknown}"; its fields are ${known.join(', ')}`)
}

/** The writer ignores fields that an element type doesn't have, which would report a lost change as written. */
function checkFieldsApply(tag: string, { type, raw }: MetadataRecord, sent: SentFields) {
  const hasCode = type !== 'Unknown' && hasClassHeader(tag)
  if (hasCode && sent.declaration !== undefined && hasClassDeclarationMethod(tag))
    throw new Error(`the class header of an ${tag} is its method "${CLASS_DECLARATION}"`)
  const applies = {
    declaration: hasCode,
    methods: hasCode,
    elements: type === 'AxEnum',
    baseType: type === 'AxEdt',
    stringSize: type === 'AxEdt',
    label: type === 'AxEdt',
    raw: raw !== undefined,
  }
  const [field] = Object.entries(applies).find(([key, isKnown]) => !isKnown && key in sent) ?? []
  if (field)
    throw new Error(`this element has no "${field}"; use the fields that metadata_read returns for it`)
}

function overlayEntries<Entry extends { name: string }>(
  stored: Entry[] = [],
  sent: (Entry & { remove?: boolean })[],
) {
  return overlayList(
    stored,
    sent,
    ({ name }) => name,
    (old, entry) => (entry.remove ? null : { ...old, ...entry }),
  )
}

function requireSource({ name, source }: { name: string; source?: string }) {
  if (source === undefined) throw new Error(`the new method "${name}" needs a source`)
  return { name, source }
}
