import { parseExtendsTarget, readMethodHeader } from '@tarn-forge/metadata-index/xpp-header'
import { readMetadata } from '@tarn-forge/xml-metadata/metadata-record'
import { isNode, textOf } from '@tarn-forge/xml-metadata/object-tree'

export interface ElementMethod {
  name: string
  /** Such as `public static void main(Args _args)`; null for text that isn't a method. */
  signature: string | null
  modifiers: string[]
  /** Each as written, such as `Hookable(false)`. */
  attributes: string[]
}

export interface ElementCode {
  /** The header of the class, with its attributes. */
  declaration: string
  methods: ElementMethod[]
  /** The name of the element that this one extends; "" without one. */
  parent: string
}

/** Reads the headers of an element's X++ from its XML. `type` is its AOT type, such as "AxClass". */
export function readElementCode(xml: string, type: string): ElementCode {
  const { raw, declaration = '', methods = [] } = readMetadata(xml)
  const value = raw?.[type]
  return {
    declaration,
    methods: methods.map(({ name, source }) => {
      const { modifiers, ...header } = readMethodHeader(source)
      return { ...header, name, modifiers: modifiers.toLowerCase().split(' ') }
    }),
    parent:
      (type === 'AxClass' ? parseExtendsTarget(declaration) : isNode(value) && textOf(value.Extends)) || '',
  }
}
