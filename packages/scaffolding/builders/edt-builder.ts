/*
 * Builds the metadata file of a new extended data type. A parent found through the resolved types
 * decides the base type, ahead of the caller's own baseType, and supplies the enum type if none is
 * given. The remaining texts and extra properties are merged into one model, which elementFile
 * turns into the file.
 */
import { isRecord } from '@tarn-forge/common/type-guards'
import { EDT_BASE_TYPES } from '@tarn-forge/xml-metadata/metadata-record'
import type { GeneratedFile } from '../generators'
import { elementFile, elementModel, type ResolvedTypes } from './builder'
import { assertKnownParams } from './param-checks'
import { fail, numberOrText, oneOf, type Params, requiredText, usableText } from './params'

const BUILDER = 'edtBuilder'
const EDT_PARAM_KEYS = [
  'name',
  'baseType',
  'stringSize',
  'label',
  'helpText',
  'extends',
  'configurationKey',
  'extraProperties',
]

export function buildEdt(params: Params, types: ResolvedTypes): GeneratedFile[] {
  assertKnownParams(BUILDER, 'params', params, EDT_PARAM_KEYS)
  const name = requiredText(BUILDER, params, 'name')
  const extraProperties = isRecord(params.extraProperties) ? params.extraProperties : {}
  const parentName = usableText(params.extends)
  // A parent that can't be resolved is no error: its name is still written as Extends, and the
  // type then comes from params.baseType or falls back to string.
  const parent = parentName ? types.edt(parentName) : undefined
  if (parent?.isEnum) fail(BUILDER, `"${parentName}" is an enum, and an EDT can only extend another EDT`)
  // An EDT has the type and size of the EDT that it extends.
  const baseType =
    oneOf(EDT_BASE_TYPES, parent?.baseType) ?? oneOf(EDT_BASE_TYPES, params.baseType) ?? 'string'
  const enumType = usableText(extraProperties.EnumType) ?? parent?.enumType
  if (baseType === 'enum' && !enumType)
    fail(BUILDER, 'an EDT of the type enum needs extraProperties.EnumType')
  // The order of the spread matters. A text in extraProperties replaces an entry above it, such as
  // HelpText, but not EnumType, which comes last and is cleared for any type but enum.
  const model = elementModel('AxEdt', name, {
    '@_xmlns': '',
    Extends: parentName,
    HelpText: usableText(params.helpText),
    ConfigurationKey: usableText(params.configurationKey),
    ArrayElements: '',
    Relations: '',
    TableReferences: '',
    ...Object.fromEntries(
      Object.entries(extraProperties).filter(
        (entry): entry is [string, string] => typeof entry[1] === 'string',
      ),
    ),
    EnumType: baseType === 'enum' ? enumType : undefined,
  })
  // The writer puts these fields into the tree, replacing any extra properties of the same name.
  return [
    elementFile({
      ...model,
      baseType,
      stringSize: parent || baseType !== 'string' ? undefined : numberOrText(params.stringSize),
      label: usableText(params.label),
    }),
  ]
}
