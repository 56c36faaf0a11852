import { isRecord } from '@tarn-forge/common/is-record'
import { EDT_TYPES } from '@tarn-forge/xml-metadata/metadata-record'
import type { GeneratedFile } from '../generators'
import { elementFile, elementModel } from './builder'
import { assertKnownParams } from './param-checks'
import { numberOrText, oneOf, type Params, requiredText, usableText } from './params'

export const V55_EDT_BASE_TYPES = Object.values(EDT_TYPES)

const BUILDER = 'edtBuilder'
const V55_EDT_PARAM_KEYS = [
  'name',
  'baseType',
  'stringSize',
  'label',
  'helpText',
  'extends',
  'configurationKey',
  'extraProperties',
]

export function buildV55Edt(params: Params): GeneratedFile[] {
  assertKnownParams(BUILDER, 'params', params, V55_EDT_PARAM_KEYS)
  const name = requiredText(BUILDER, params, 'name')
  const extraProperties = Object.entries(isRecord(params.extraProperties) ? params.extraProperties : {})
  const model = elementModel('AxEdt', name, {
    '@_xmlns': '',
    Extends: usableText(params.extends),
    HelpText: usableText(params.helpText),
    ConfigurationKey: usableText(params.configurationKey),
    ArrayElements: '',
    Relations: '',
    TableReferences: '',
    ...Object.fromEntries(
      extraProperties.filter((entry): entry is [string, string] => typeof entry[1] === 'string'),
    ),
  })
  // The writer puts these fields into the tree, replacing any extra properties of the same name.
  const baseType = oneOf(V55_EDT_BASE_TYPES, params.baseType) ?? 'string'
  return [
    elementFile({
      ...model,
      baseType,
      stringSize: numberOrText(params.stringSize),
      label: usableText(params.label),
    }),
  ]
}
