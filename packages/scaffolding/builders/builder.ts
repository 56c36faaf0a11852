import type { EdtInfo } from '@tarn-forge/xml-metadata/designer/structured/field-type'
import type { MetadataRecord } from '@tarn-forge/xml-metadata/metadata-record'
import { XMLNS_I, type XmlNode } from '@tarn-forge/xml-metadata/object-tree'
import { writeMetadata } from '@tarn-forge/xml-metadata/writers'
import type { GeneratedFile } from '../generators'
import type { Params } from './params'

/** The type of a field or EDT. `baseType` is one of `EDT_BASE_TYPES`; a yes/no value is the enum "NoYes". */
export interface DataType extends EdtInfo {
  /** Set for a name that was looked up as an EDT, but is an enum. */
  isEnum?: true
}

/**
 * The types of existing elements, or undefined for those that can't be found. The wizard service runs a builder to
 * learn which names it asks for, reads those, and runs it again until it asks for no others.
 */
export interface ResolvedTypes {
  /** A field can be typed by an EDT or directly by an enum, so this finds both. */
  edt(name: string): DataType | undefined
  field(table: string, field: string): DataType | undefined
  /** The fields that a form lists for a data source over this table or view, in the platform's order. */
  dataSourceFields(table: string): readonly string[] | undefined
  /** The name of the report's first design. */
  reportDesign(report: string): string | undefined
}

/** A pure function from a wizard's parameters to its files. It throws for parameters that it can't use. */
export type Builder = (params: Params, types: ResolvedTypes) => GeneratedFile[]

/** Returns the record of a new element. The writer orders the children and leaves out undefined ones. */
export function elementModel(type: string, name: string, children: XmlNode): MetadataRecord {
  return { type, name, raw: { [type]: { '@_xmlns:i': XMLNS_I, Name: name, ...children } } }
}

export function elementFile(record: MetadataRecord, methodSources: string[] = []): GeneratedFile {
  const { name, declaration = '' } = record
  return { fileName: `${name}.xml`, xml: writeMetadata(record), methodSources, declaration }
}
