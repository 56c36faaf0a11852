import { sameName } from '@tarn-forge/common/model-rules'
import { nodesOf } from './metadata-record'
import { type PropertyPlace, RECORD_TYPES, referencedTypes } from './named-elements'
import { isChildTag, isNode, parseXml, textOf, type XmlNode, type XmlValue } from './object-tree'
import { rootOf } from './write-xml'

/** An element that another one names. */
export interface ElementReference {
  name: string
  /** The types that the element can have; absent if any fits. */
  types?: readonly string[]
}

export interface NewParts {
  /** The names of a table's or table extension's new fields. */
  fields: string[]
  references: ElementReference[]
}

/** The attributes by which code extends or handles another element. */
const EXTENDING_ATTRIBUTE =
  /^[ \t]*\[\s*(?:ExtensionOf|SubscribesTo|\w+HandlerFor|\w+EventHandler)(?:Attribute)?\s*\(\s*(\w+)Str\s*\(\s*(\w+)/gim

/** The types that the functions in these attributes name, by how a function begins: `formStr`, `formDataSourceStr` … */
const NAMED_BY_FUNCTION: [name: RegExp, types: readonly string[]][] = [
  [/^class/i, ['AxClass']],
  [/^form/i, ['AxForm']],
  [/^query/i, ['AxQuery']],
  [/^(?:table|view|map|dataEntity)/i, RECORD_TYPES],
]

const BASE_CLASS =
  /^[ \t]*(?:(?:public|internal|abstract|final|static)\s+){0,5}class\s+\w+\s+extends\s+(\w+)/gim

/** Returns what `proposed` has and `current` lacks, which is null for a new element. */
export function listNewParts(current: string | null, proposed: string): NewParts {
  const [before, after] = [current === null ? undefined : readParts(current), readParts(proposed)]
  const isKnown = ({ name }: ElementReference) =>
    before?.references.some((reference) => sameName(reference.name, name))
  return {
    fields: after.fields.filter((name) => !before?.fields.some((field) => sameName(field, name))),
    references: after.references.filter((reference) => !isKnown(reference)),
  }
}

function readParts(xml: string): NewParts {
  const tree = parseXml(xml)
  const tag = rootOf(tree)?.tag ?? ''
  const root = tree[tag]
  if (!isNode(root)) return { fields: [], references: [] }
  const found = new Map<string, ElementReference>()
  const add = (name: string, types?: readonly string[]) => {
    if (name) found.set(`${name} ${types}`.toLowerCase(), { name, types })
  }
  const [extended, extendedType] = [
    textOf(root.Name).split('.'),
    /^(Ax\w+?)(Simple)?Extension$/.exec(tag)?.[1],
  ]
  if (extendedType && extended.length > 1) add(extended[0]!, [extendedType])
  visit(root, [pathStep(tag, root)])
  return {
    fields: nodesOf(root.Fields, 'AxTableField').map(({ Name }) => textOf(Name)),
    references: [...found.values()],
  }

  function visit(parent: XmlNode, path: PropertyPlace['path']) {
    for (const [key, value] of Object.entries(parent)) {
      if (!isChildTag(key)) continue
      // The root's own name is no reference.
      const types = key === 'Name' && path.length === 1 ? null : referencedTypes({ name: key, path })
      for (const child of [value ?? []].flat() as XmlValue[]) {
        if (types) add(textOf(child), types)
        if (key === 'Declaration' || key === 'Source')
          for (const [, kind = '', name = ''] of textOf(child).matchAll(EXTENDING_ATTRIBUTE))
            add(name, NAMED_BY_FUNCTION.find(([begin]) => begin.test(kind))?.[1])
        if (key === 'Declaration')
          for (const [, name = ''] of textOf(child).matchAll(BASE_CLASS)) add(name, ['AxClass'])
        if (isNode(child)) visit(child, [pathStep(key, child), ...path])
      }
    }
  }
}

function pathStep(tag: string, node: XmlNode): PropertyPlace['path'][number] {
  return { tag, valueOf: (property) => textOf(node[property]) }
}
