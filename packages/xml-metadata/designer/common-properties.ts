// The properties that table fields, enums, EDTs and form controls share.
import { describeProperty } from './inspector'
import { IDENTIFIER_PATTERN } from './names'

/**
 * Only the source of the pattern is passed on, so flags on the regular expression would have no
 * effect here. bagFromRaw skips this key, as the name is kept outside the bag.
 */
export const NAME = describeProperty('Name', 'Name', 'string', 'design', {
  required: true,
  validation: { pattern: IDENTIFIER_PATTERN.source, message: 'Must be a valid X++ identifier.' },
})
export const LABEL = describeProperty('Label', 'Label', 'label-reference', 'design')
export const HELP_TEXT = describeProperty('HelpText', 'Help text', 'label-reference', 'design')
export const EXTENDED_DATA_TYPE = describeProperty(
  'ExtendedDataType',
  'Extended data type',
  'edt-reference',
  'data',
  { elementTypes: ['AxEdt'] },
)
/**
 * Unlike the extended data type, this is of the plain string kind, and its validation has a
 * message but no pattern.
 */
export const ENUM_TYPE = describeProperty('EnumType', 'Enum type', 'string', 'data', {
  elementTypes: ['AxEnum'],
  validation: { message: 'Name of an AxEnum metadata type.' },
})
