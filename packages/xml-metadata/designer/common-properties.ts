// The properties that table fields, enums, EDTs and form controls share.
import { describeProperty } from './inspector'
import { IDENTIFIER_PATTERN } from './names'

export const NAME = describeProperty('Name', 'Name', 'string', 'design', {
  required: true,
  validation: { pattern: IDENTIFIER_PATTERN.source, message: 'Must be a valid X++ identifier.' },
})
export const LABEL = describeProperty('Label', 'Label', 'label-reference', 'design')
export const HELP_TEXT = describeProperty('HelpText', 'Help text', 'label-reference', 'design')
