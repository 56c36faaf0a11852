import { sameName } from '@tarn-forge/common/model-rules'
import { truncate } from '@tarn-forge/common/truncate'
import {
  enumContainer,
  type MetadataRecord,
  nodesOf,
  readMetadata,
} from '@tarn-forge/xml-metadata/metadata-record'
import { isNode, type XmlNode } from '@tarn-forge/xml-metadata/object-tree'
import { jsonLength, MAX_RESULT_LENGTH, NOTE_LENGTH, takeFitting } from './bounded'
import { rootTagOf } from './propose-text'

export interface ViewOptions {
  /** Includes only the methods with these names. */
  methods?: string[]
  /** Returns only the JSON text of the tree, from this character on. */
  rawOffset?: number
}

/** Returns the text that the model gets for an element's XML. */
export function viewElement(xml: string, { methods, rawOffset }: ViewOptions): string {
  const record = readMetadata(xml)
  return rawOffset === undefined ? JSON.stringify(recordView(record, methods)) : rawPage(record, rawOffset)
}

/**
 * Returns a record as the model sees it: bounded, and with every text only once. Fields and methods are included
 * whole or not at all, so that writing a cut record back loses nothing.
 */
export function recordView(record: MetadataRecord, methodNames: string[] = []): object {
  if (!rootTagOf(record)) throw new Error('the file is not readable XML')
  const { type, name, baseType, stringSize, label, declaration, elements } = record
  const view: Record<string, unknown> = { type, name, baseType, stringSize, label }
  const methods = selectMethods(record, methodNames)
  const remaining = () => MAX_RESULT_LENGTH - NOTE_LENGTH - jsonLength(view)
  const cuts: string[] = []

  const fields = methodNames.length > 0 ? {} : { declaration, elements, raw: remainingTree(record) }
  for (const [field, value] of Object.entries(fields)) {
    if (value === undefined) continue
    if (jsonLength(value) <= remaining()) view[field] = value
    else
      cuts.push(
        `${field} is too large and was left out${field === 'raw' ? '; read it with rawOffset 0' : ''}.`,
      )
  }
  if (record.methods) {
    const shown = takeFitting(methods, remaining())
    const omitted = methods.slice(shown.length).map((method) => method.name)
    view.methods = shown
    if (omitted.length > 0)
      cuts.push(`${omitted.length} methods were left out; request them by name: ${omitted.join(', ')}`)
  }
  return cuts.length > 0 ? { ...view, cut: truncate(cuts.join(' '), NOTE_LENGTH) } : view
}

/** Returns a part of the tree's JSON text, for elements whose tree doesn't fit into one result. */
function rawPage(record: MetadataRecord, offset: number): string {
  const text = JSON.stringify(remainingTree(record) ?? {})
  const end = offset + MAX_RESULT_LENGTH
  return text.slice(offset, end) + (end < text.length ? `\n… (cut; continue with rawOffset ${end})` : '')
}

function selectMethods({ methods = [] }: MetadataRecord, names: string[]) {
  const selected = names.map((name) => {
    const method = methods.find((candidate) => sameName(candidate.name, name))
    if (!method) throw new Error(`the element has no method "${name}"`)
    return method
  })
  return (names.length > 0 ? selected : methods).map(({ name, source }) => ({ name, source }))
}

/** Returns the tree without what the record's typed fields already hold. */
function remainingTree({ type, raw, methods }: MetadataRecord): XmlNode | undefined {
  const stored = raw?.[type]
  if (!isNode(stored)) return raw
  const root = type === 'AxEdt' ? omit(stored, 'Label', 'StringSize') : { ...stored }
  if (isNode(root.SourceCode))
    root.SourceCode = omit(root.SourceCode, 'Declaration', ...(methods ? ['Methods'] : []))
  if (type === 'AxEnum') {
    const [container, item] = enumContainer(root)
    const values = nodesOf(root[container], item).map((value) => omit(value, 'Value', 'Label'))
    const withOtherProperties = values.filter((value) => Object.keys(value).length > 1)
    root[container] = withOtherProperties.length > 0 ? { [item]: withOtherProperties } : undefined
  }
  return { [type]: root }
}

function omit(node: XmlNode, ...keys: string[]): XmlNode {
  return Object.fromEntries(Object.entries(node).filter(([key]) => !keys.includes(key)))
}
