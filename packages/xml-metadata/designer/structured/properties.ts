// The properties that the table, enum and EDT designers edit.
import { EDT_BASE_TYPES } from '../../metadata-record'
import { ENUM_TYPE, EXTENDED_DATA_TYPE, HELP_TEXT, LABEL, NAME } from '../common-properties'
import { describeProperty } from '../inspector'

const CONFIGURATION_KEY = describeProperty('ConfigurationKey', 'Configuration key', 'string', 'behavior')

/**
 * `isOn` is the default declared for a property; it doesn't write a value into any bag.
 */
const flag = (key: string, label: string, isOn: boolean) =>
  describeProperty(key, label, 'boolean', 'behavior', { default: isOn })
const stringSize = (message: string) =>
  describeProperty('StringSize', 'String size', 'number', 'data', {
    validation: { min: 1, unlimited: -1, message },
  })

/**
 * `ExtendedDataType` and `EnumType` also decide a field's type: `deriveFieldType` reads them from
 * the bag under these keys.
 */
export const AX_TABLE_FIELD_PROPERTIES = [
  NAME,
  EXTENDED_DATA_TYPE,
  ENUM_TYPE,
  LABEL,
  HELP_TEXT,
  flag('Mandatory', 'Mandatory', false),
  flag('Visible', 'Visible', true),
  flag('AllowEdit', 'Allow edit', true),
  flag('IsObsolete', 'Obsolete', false),
  CONFIGURATION_KEY,
  stringSize('Only meaningful for primitive string fields.'),
]

/**
 * Loading and merging an enum both use this list, so a property added here takes part in both
 * directions.
 */
export const AX_ENUM_ELEMENT_PROPERTIES = [
  NAME,
  describeProperty('Value', 'Value', 'number', 'data', {
    validation: { min: 0, message: 'Explicit ordinal; omit to auto-number.' },
  }),
  LABEL,
  CONFIGURATION_KEY,
]

export const AX_ENUM_PROPERTIES = [
  LABEL,
  CONFIGURATION_KEY,
  flag('UseEnumValue', 'Use enum value', true),
  flag('IsExtensible', 'Is extensible', false),
]

/**
 * The EDT document code also depends on these keys. It handles `StringSize` and `Label` through
 * the record instead of the root element. When the base type changes, a tag listed here is exempt
 * from the removal of tags that only the old type has, so dropping an entry can make a save delete
 * that tag.
 */
export const AX_EDT_PROPERTIES = [
  describeProperty('BaseType', 'Base type', 'options', 'data', { required: true, options: EDT_BASE_TYPES }),
  LABEL,
  HELP_TEXT,
  describeProperty('Extends', 'Extends', 'edt-reference', 'data', { elementTypes: ['AxEdt'] }),
  describeProperty('ReferenceTable', 'Reference table', 'string', 'data', {
    elementTypes: ['AxTable'],
    validation: { message: 'Name of the referenced AOT table.' },
  }),
  { ...ENUM_TYPE, required: true },
  stringSize('Only meaningful for string EDTs.'),
  describeProperty('ChangeCase', 'Change case', 'options', 'behavior', {
    options: ['None', 'UpperCase', 'LowerCase'],
  }),
  CONFIGURATION_KEY,
]
