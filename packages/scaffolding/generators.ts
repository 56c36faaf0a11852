/*
 * Builds the XML text of new X++ classes and table extensions and returns it with a file name;
 * nothing here touches the disk. Class extensions and event handlers differ only in their header,
 * and both go through `generateClass`, which stores the class declaration and the method bodies
 * apart from each other. Table extensions take a path of their own, where field specs are checked
 * and turned into nodes before the document is serialized.
 */
import { withNameEnd } from '@tarn-forge/common/xpp-names'
import { XMLNS_I, type XmlNode } from '@tarn-forge/xml-metadata/object-tree'
import { serializeDocument } from '@tarn-forge/xml-metadata/write-xml'
import { oneOf } from './builders/params'
import { fieldNode, TABLE_FIELD_TYPES } from './builders/table-tree'
import type { ExtensionTargetKind } from './extension-kinds'
import { methodNameOf } from './signature'

export interface GeneratedFile {
  /** The element's name and ".xml". The caller chooses the folder. */
  fileName: string
  xml: string
  /** The methods as they were passed in. */
  methodSources: string[]
  /** "" for an element that isn't a class. */
  declaration: string
}

export interface ClassExtensionOptions {
  targetClass: string
  /** Defaults to "class". */
  targetKind?: ExtensionTargetKind
  extensionName?: string
  /**
   * Full X++ source of each method, header included, since the name in the XML is read from it.
   */
  methods?: readonly { source: string }[]
}

export interface EventHandlerClassOptions {
  targetClass: string
  className?: string
  methodSource: string
}

export interface TableExtensionOptions {
  tableName: string
  extensionName?: string
  fields: readonly ScaffoldFieldSpec[]
}

export interface ScaffoldFieldSpec {
  name: string
  /** One of `TABLE_FIELD_TYPES`. The generator rejects any other. */
  type: string
  /** Required for the type "enum". */
  enumType?: string
  label?: string
  edt?: string
  /**
   * Applied as 30 when omitted, and turned into text before it reaches `fieldNode`.
   */
  stringSize?: number
}

const DEFAULT_STRING_SIZE = 30

function classExtensionName(className: string): string {
  // The check is case-sensitive, and a name that already has the ending is returned unchanged
  // instead of getting it twice.
  return className.endsWith('_Extension') ? className : withNameEnd(className, '_Extension')
}

function tableExtensionName(tableName: string, suffix = 'Extension'): string {
  return `${tableName}.${suffix}`
}

/**
 * The default of `extensionName` reads `targetClass`, so `targetClass` must stay ahead of it in
 * the pattern.
 */
export function generateClassExtension({
  targetClass,
  targetKind = 'class',
  extensionName = classExtensionName(targetClass),
  methods = [],
}: ClassExtensionOptions): GeneratedFile {
  // The kind is the first part of the function name: "class" and "Fleet" give
  // `[ExtensionOf(classStr(Fleet))]`. X++ requires an extension class to be `final`.
  const header = `[ExtensionOf(${targetKind}Str(${targetClass}))]\nfinal class ${extensionName}`
  const sources = methods.map(({ source }) => source)
  return generateClass(extensionName, header, sources)
}

export function generateEventHandler({
  targetClass,
  className = withNameEnd(targetClass, 'EventHandler'),
  methodSource,
}: EventHandlerClassOptions): GeneratedFile {
  return generateClass(className, `class ${className}`, [methodSource])
}

/** Throws for a field of an unknown type. */
export function generateTableExtension({
  tableName,
  extensionName = tableExtensionName(tableName),
  fields,
}: TableExtensionOptions): GeneratedFile {
  // The field nodes are built while the argument is evaluated, so one bad field throws before
  // anything is serialized.
  const xml = serializeDocument({
    AxTableExtension: {
      '@_xmlns:i': XMLNS_I,
      Name: extensionName,
      FieldGroupExtensions: '',
      FieldGroups: '',
      FieldModifications: '',
      Fields: { AxTableField: fields.map(fieldElement) },
      FullTextIndexes: '',
      Indexes: '',
      Mappings: '',
      PropertyModifications: '',
      Relations: '',
    },
  })
  return { fileName: `${extensionName}.xml`, xml, methodSources: [], declaration: '' }
}

function generateClass(name: string, header: string, methodSources: string[]): GeneratedFile {
  const declaration = `\n${header}\n{\n}\n`
  // The name comes from the source as passed in, and is "unnamed" if none is found. Only the copy
  // in the XML is indented.
  const methods = methodSources.map((source) => ({
    Name: methodNameOf(source),
    Source: { __cdata: indentMethod(source) },
  }))
  const xml = serializeDocument({
    AxClass: {
      '@_xmlns:i': XMLNS_I,
      Name: name,
      SourceCode: { Declaration: { __cdata: declaration }, Methods: { Method: methods } },
    },
  })
  return { fileName: `${name}.xml`, xml, methodSources, declaration }
}

export function indentMethod(source: string): string {
  // Trimming first drops blank lines around the method. "void run()\n{\n}" becomes a line break,
  // three lines indented by four spaces, and a final line break; whitespace-only lines inside
  // become empty.
  const lines = source.trim().split('\n')
  return `\n${lines.map((line) => (line.trim() ? `    ${line}` : '')).join('\n')}\n`
}

function fieldElement({ stringSize = DEFAULT_STRING_SIZE, ...field }: ScaffoldFieldSpec): XmlNode {
  const type = oneOf(TABLE_FIELD_TYPES, field.type)
  // An enum field without `enumType` ends here too, so the message offers the types other than
  // "enum".
  if (!type || (type === 'enum' && !field.enumType)) {
    const known = TABLE_FIELD_TYPES.filter((name) => name !== 'enum').join(', ')
    throw new Error(`field "${field.name}" has the unknown type "${field.type}"; use one of ${known}`)
  }
  // `type` must follow the spread, so that the value returned by `oneOf` replaces the unchecked
  // `field.type`.
  return fieldNode({ ...field, type, stringSize: `${stringSize}` })
}
