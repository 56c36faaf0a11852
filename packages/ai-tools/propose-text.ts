import { fieldsOf, isRecord } from '@tarn-forge/common/type-guards'
import { type MetadataRecord, readMetadata, writeMetadata } from '@tarn-forge/xml-metadata'
import { findXmlError, XMLNS_I } from '@tarn-forge/xml-metadata/object-tree'
import { rootOf } from '@tarn-forge/xml-metadata/write-xml'
import { overlayList, overlayNode } from './overlay'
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
    declaration: { type: 'string', description: 'The X++ class header with its fields.' },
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
        'The XML tree under its root tag, with "@_" before attributes; not for classes. It is merged into the stored tree, and null deletes a child. List items with a Name are matched by it, and "remove": true deletes one. Any other list is replaced whole.',
    },
  },
} as const

type SentFields = ValueOf<typeof RECORD_SCHEMA>

/** The types that the writer can build without a tree. */
const TYPED_ROOTS = ['AxClass', 'AxEnum', 'AxEdt']

/** Parts of a record that was read, which the model may send back but which are never written. */
const IGNORED_FIELDS = ['sourceText', 'cut']

/**
 * Returns the text of a file after the model's fields are laid over its current text (null for a new file).
 * Both the approval preview and the write use it. Throws the reason if the fields can't be applied.
 */
export function proposeText(current: string | null, fields: unknown): string {
  const sent = checkValue(RECORD_SCHEMA, fields, 'model')
  checkFieldsKnown(fields)
  const stored = readMetadata(current ?? newDocument(sent))
  const tag = rootTagOf(stored)
  if (!tag) throw new Error('the target is not readable XML')
  const otherRoot = [tagOfType(sent.type), ...Object.keys(sent.raw ?? {})].find(
    (root) => root && root !== tag,
  )
  if (otherRoot) throw new Error(`the file's root element is ${tag}, not ${otherRoot}`)
  checkFieldsApply(stored, sent)

  const { type: _type, methods, elements, raw, ...texts } = sent
  const record: MetadataRecord = { ...stored, ...texts }
  if (texts.declaration)
    record.declaration = withOuterLineBreaks(texts.declaration, stored.declaration || '\n')
  if (methods)
    record.methods = overlayEntries<{ name: string; source?: string }>(stored.methods, methods)
      .map(requireSource)
      .map(({ name, source }) => {
        const old = stored.methods?.find((method) => method.name.toLowerCase() === name.toLowerCase())
        return { name, source: withOuterLineBreaks(source, old?.source || '\n\n') }
      })
  if (elements) record.elements = overlayEntries(stored.elements, elements)
  const root = raw?.[tag]
  if (current !== null && isRecord(root)) record.raw = { [tag]: overlayNode(stored.raw?.[tag], root) }

  const proposed = writeMetadata(record)
  const error = findXmlError(proposed)
  if (error) throw new Error(`the result would not be valid XML: ${error.message}`)
  return proposed
}

/** Returns undefined for a record that was read from broken text. */
export function rootTagOf({ type, raw }: MetadataRecord): string | undefined {
  return tagOfType(type) ?? (raw && rootOf(raw)?.tag)
}

function tagOfType(type: string | undefined): string | undefined {
  if (type === 'Unknown') return undefined
  return type === 'AxClassExtension' ? 'AxClass' : type
}

function newDocument({ type, name, raw = {} }: SentFields): string {
  const tag = tagOfType(type) ?? Object.keys(raw)[0]
  const root = tag && raw[tag]
  if (tag && isRecord(root)) {
    // The platform can't load a file that uses `i:type` without declaring the prefix.
    const tree = overlayNode({ '@_xmlns:i': XMLNS_I }, root)
    return writeMetadata({ type: 'Unknown', name: '', raw: { [tag]: tree } })
  }
  if (tag && name && TYPED_ROOTS.includes(tag)) return writeMetadata({ type: tag, name })
  throw new Error(
    `a new file needs type and name, and also raw unless it is one of ${TYPED_ROOTS.join(', ')}`,
  )
}

function checkFieldsKnown(fields: unknown) {
  const known = Object.keys(RECORD_SCHEMA.properties)
  const unknown = Object.keys(fieldsOf(fields)).find(
    (key) => !known.includes(key) && !IGNORED_FIELDS.includes(key),
  )
  if (unknown) throw new Error(`a record has no "${unknown}"; its fields are ${known.join(', ')}`)
}

/** The writer ignores fields that an element type doesn't have, which would report a lost change as written. */
function checkFieldsApply({ type, raw }: MetadataRecord, sent: SentFields) {
  const hasCode = !['Unknown', 'AxEnum', 'AxEdt'].includes(type)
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

/** The platform writes line breaks around X++, which models tend to leave out. Takes missing ones from `stored`. */
function withOuterLineBreaks(source: string, stored: string) {
  const [before = ''] = /^\r?\n/.exec(stored) ?? []
  const [after = ''] = /(\r?\n)+$/.exec(stored) ?? []
  return (/^\s*\n/.test(source) ? '' : before) + source + (/\n\s*$/.test(source) ? '' : after)
}
