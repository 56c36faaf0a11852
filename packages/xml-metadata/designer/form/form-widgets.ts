/*
 * Holds the catalogue of node kinds that the form designer offers, with their properties, default
 * sizes and accepted children. Shared property descriptors are defined first, then combined into
 * lists, and the lists are handed to a small factory that builds the widgets. A widget that needs
 * a variant of a shared descriptor spreads it into a new object, so the other widgets keep theirs.
 * Consumers look the descriptors up by key through a cached index.
 */
import { EXTENDED_DATA_TYPE as EDT, ENUM_TYPE, HELP_TEXT, LABEL, NAME } from '../common-properties'
import type { WidgetCategory } from '../form-records'
import { type PropertyDescriptor, describeProperty as property } from '../inspector'
import { FORM_PATTERNS } from './form-patterns'

/** A kind of node that the form designer can create and edit. */
export interface FormWidget {
  /** The `type` of its canvas nodes. */
  typeKey: string
  /**
   * Appears in messages to the user, such as the refusal that calls the type Table by the name
   * "Table (data source)".
   */
  displayName: string
  category: WidgetCategory
  /** The size of an absolutely placed node that has none of its own. */
  defaultSize: { width: number; height: number }
  /**
   * The list in accepts holds type keys, not display names. Without maxChildren the number of
   * children isn't limited.
   */
  container: { acceptsChildren: boolean; accepts?: 'any' | string[]; maxChildren?: number }
  /** In inspector order. The inspector leaves out those that the platform's controls of the type don't have. */
  properties: PropertyDescriptor[]
}

const CAPTION = property('Caption', 'Caption', 'label-reference', 'design')
const TEXT = property('Text', 'Text', 'string', 'design')
const TARGET_CONTROL = hintedText('TargetControl', 'Target control', 'data', 'Name of the grid to filter.')
const DEFAULT_COLUMN = hintedText(
  'DefaultColumn',
  'Default column',
  'data',
  'Name of the grid column that is searched first.',
)
const PLACEHOLDER_TEXT = property('PlaceholderText', 'Placeholder text', 'string', 'design')
const DATA_SOURCE = property('DataSource', 'Data source', 'datasource-reference', 'data')
const DATA_FIELD = property('DataField', 'Data field', 'datafield-reference', 'data')
const DATA_METHOD = hintedText(
  'DataMethod',
  'Data method',
  'data',
  'Name of a display/edit method on the data source or form.',
)
/**
 * Differs from the data field in its key alone, so the inspector shows it with the same label and
 * kind.
 */
const REFERENCE_FIELD = { ...DATA_FIELD, key: 'ReferenceField' }
const MENU_ITEM_TYPE = property('MenuItemType', 'Menu item type', 'options', 'data', {
  default: 'Display',
  options: ['Display', 'Action', 'Output'],
})
/**
 * The element types are the kinds of AOT element that the name may refer to, so views and data
 * entities qualify as well as tables.
 */
const TABLE = {
  ...hintedText('Table', 'Table', 'data', 'Name of the AOT table backing this form data source.'),
  elementTypes: ['AxTable', 'AxView', 'AxDataEntityView'],
}
const ENABLED = property('Enabled', 'Enabled', 'boolean', 'behavior', { default: true })
const VISIBLE = property('Visible', 'Visible', 'boolean', 'behavior', { default: true })
const MANDATORY = property('Mandatory', 'Mandatory', 'boolean', 'behavior', { default: false })
const NEEDS_RECORD = property('NeedsRecord', 'Needs record', 'boolean', 'behavior', { default: false })
/**
 * Giving a descriptor values turns on the check for unknown values, which skips descriptors
 * without them. The list isn't complete by itself: View is accepted on a form although just Auto
 * is named here.
 */
const VIEW_EDIT_MODE = property('ViewEditMode', 'View/Edit mode', 'enum', 'behavior', {
  enumType: 'ViewEditMode',
  values: ['Auto'],
})
/**
 * As with the view mode, valuesOf decides what is offered for a node. DeleteRecord, OK and New are
 * offered too, although they aren't in this list.
 */
const COMMAND = {
  ...hintedText('Command', 'Command', 'behavior', 'AX command: OK, Cancel, New, DeleteRecord, ...'),
  values: ['Yes', 'No', 'Retry', 'Abort', 'Ignore'],
}
/**
 * Shared by several containers. The design node replaces the values with the styles of the
 * patterns.
 */
const STYLE = {
  ...hintedText('Style', 'Style', 'appearance', 'AX style value; valid values depend on the control type.'),
  values: ['Auto'],
}

/**
 * The key serves as the label too.
 */
const GEOMETRY = ['Left', 'Top', 'Width', 'Height'].map((key) => property(key, key, 'number', 'layout'))
const BINDING = [DATA_SOURCE, DATA_FIELD, DATA_METHOD]
/**
 * For controls that have no caption, such as tabs and grids. The captioned list is the same with
 * Caption after the name.
 */
const UNLABELED = [NAME, HELP_TEXT, ENABLED, VISIBLE, ...GEOMETRY]
const CAPTIONED = [NAME, CAPTION, HELP_TEXT, ENABLED, VISIBLE, ...GEOMETRY]
/**
 * Buttons are labelled by Text, where the containers use Caption.
 */
const BUTTON = [NAME, TEXT, ENABLED, VISIBLE, NEEDS_RECORD, ...GEOMETRY]
const DISPLAY_ITEM_NAME = menuItemName('Display menu item that the button opens.', ['AxMenuItemDisplay'])
const MENU_ITEM_NAME = menuItemName('Menu item that the button runs.', [
  'AxMenuItemDisplay',
  'AxMenuItemAction',
  'AxMenuItemOutput',
])
/**
 * These are type keys of this catalogue. MenuButton is in the list that it accepts itself, so
 * menus can be nested. A button type that is missing here is refused in button groups and action
 * pane groups alike.
 */
const BUTTON_TYPES = ['Button', 'MenuButton', 'MenuItemButton', 'DropDialog', 'CommandButton', 'Separator']
/**
 * What a reference group accepts. It contains ReferenceGroup, so these can be nested, but no
 * buttons and no layout containers.
 */
const FIELD_TYPES = [
  ...['String', 'Int', 'Int64', 'Real', 'Date', 'UtcDateTime', 'Time', 'Enum', 'ComboBox', 'CheckBox'],
  ...['RadioButton', 'Guid', 'ReferenceGroup', 'Segment', 'ContainerDisplay', 'StaticText', 'Image'],
]

/**
 * The type keys are the designer's own and can differ from the type in the file: an Integer
 * control is an Int node here. A new type that belongs into a restricted container must also be
 * added to the list of that container, since placement is checked against it. Containers marked
 * with "any" need no change.
 */
export const AX_FORM_WIDGETS: FormWidget[] = [
  widget('String', 'String', 'input', [160, 22], input(EDT)),
  widget('Int', 'Integer', 'input', [100, 22], input(EDT)),
  widget('Int64', 'Int64', 'input', [140, 22], input(EDT)),
  widget('Real', 'Real', 'input', [100, 22], input(EDT)),
  widget('Date', 'Date', 'input', [110, 22], input(EDT)),
  widget('UtcDateTime', 'Utc date/time', 'input', [160, 22], input(EDT)),
  widget('Time', 'Time', 'input', [90, 22], input(EDT)),
  widget('Enum', 'Enum', 'input', [160, 22], input(ENUM_TYPE)),
  widget('ComboBox', 'Combo box', 'input', [160, 22], input(ENUM_TYPE)),
  widget('CheckBox', 'Check box', 'input', [160, 20], input()),
  widget('RadioButton', 'Radio button', 'input', [160, 20], input(CAPTION)),
  widget('Guid', 'Guid', 'input', [240, 22], input()),
  widget(
    'ReferenceGroup',
    'Reference group',
    'input',
    [200, 22],
    input({ ...DATA_SOURCE, required: true }, REFERENCE_FIELD),
    FIELD_TYPES,
  ),
  widget('Segment', 'Segment', 'input', [200, 22], input(REFERENCE_FIELD)),
  widget('ContainerDisplay', 'Container display', 'display', [160, 22], input()),
  widget('StaticText', 'Static text', 'display', [120, 18], [NAME, TEXT, HELP_TEXT, VISIBLE, ...GEOMETRY]),
  widget('Image', 'Image', 'display', [48, 48], [NAME, LABEL, VISIBLE, ...GEOMETRY]),
  widget('Progress', 'Progress', 'display', [160, 18], [NAME, ...BINDING, LABEL, VISIBLE, ...GEOMETRY]),
  widget('Button', 'Button', 'action', [90, 24], BUTTON),
  widget(
    'MenuItemButton',
    'Menu item button',
    'action',
    [120, 24],
    [...BUTTON, MENU_ITEM_TYPE, MENU_ITEM_NAME, DATA_SOURCE],
  ),
  widget('MenuButton', 'Menu button', 'action', [120, 24], BUTTON, BUTTON_TYPES),
  widget('DropDialog', 'Drop dialog', 'action', [120, 24], [...BUTTON, DISPLAY_ITEM_NAME, DATA_SOURCE]),
  widget('Group', 'Group', 'container', [300, 160], [...CAPTIONED, STYLE], 'any'),
  widget('Tab', 'Tab', 'container', [400, 260], [...UNLABELED, STYLE], ['TabPage']),
  widget('TabPage', 'Tab page', 'container', [380, 220], [...CAPTIONED, DATA_SOURCE, STYLE], 'any'),
  widget('ButtonGroup', 'Button group', 'container', [300, 32], CAPTIONED, BUTTON_TYPES),
  widget('Grid', 'Grid', 'container', [400, 200], [...UNLABELED, DATA_SOURCE], 'any'),
  widget('ListView', 'List view', 'container', [300, 200], UNLABELED),
  widget('Tree', 'Tree', 'container', [240, 240], UNLABELED),
  widget(
    'ActionPane',
    'Action pane',
    'container',
    [600, 60],
    [...CAPTIONED, STYLE],
    ['ActionPaneTab', 'ButtonGroup'],
  ),
  widget('ActionPaneTab', 'Action pane tab', 'container', [580, 48], CAPTIONED, [
    'ActionPaneGroup',
    'ButtonGroup',
  ]),
  widget('ActionPaneGroup', 'Action pane group', 'container', [300, 40], CAPTIONED, BUTTON_TYPES),
  widget('CommandButton', 'Command button', 'action', [90, 24], [...BUTTON, COMMAND]),
  widget('Separator', 'Separator', 'display', [8, 20], [NAME, VISIBLE]),
  widget(
    'QuickFilter',
    'Quick filter',
    'input',
    [200, 22],
    [NAME, PLACEHOLDER_TEXT, TARGET_CONTROL, DEFAULT_COLUMN, VISIBLE, ...GEOMETRY],
  ),
  widget(
    'Part',
    'Form part',
    'display',
    [300, 200],
    [
      NAME,
      {
        ...menuItemName('Display menu item that opens the part form.', ['AxMenuItemDisplay']),
        required: true,
      },
      VISIBLE,
      ...GEOMETRY,
    ],
  ),
  widget(
    'Table',
    'Table (data source)',
    'container',
    [200, 120],
    [NAME, { ...TABLE, required: true }],
    'any',
  ),
]

/**
 * There is no Name among them, so an attempt to rename the design node is refused for want of a
 * descriptor. The pattern options come from the catalogue, and so do the styles: a pattern without
 * a style falls back to an empty array, which flatMap drops, so no undefined gets into the list.
 */
const AX_FORM_DESIGN_PROPERTIES: PropertyDescriptor[] = [
  CAPTION,
  property('Pattern', 'Pattern', 'options', 'design', {
    options: FORM_PATTERNS.map(({ id }) => id),
    validation: { message: 'A documented form pattern id, or a custom pattern name.' },
  }),
  property('PatternVersion', 'Pattern version', 'string', 'design'),
  { ...STYLE, values: ['Auto', ...FORM_PATTERNS.flatMap(({ style = [] }) => style)] },
  DATA_SOURCE,
  property('TitleDataSource', 'Title data source', 'datasource-reference', 'data'),
  VIEW_EDIT_MODE,
]

/** The widget of the design node. Its children are the data sources; top-level controls have no parent. */
export const FORM_DESIGN_WIDGET = widget(
  'FormDesign',
  'Form design',
  'container',
  [800, 600],
  AX_FORM_DESIGN_PROPERTIES,
  ['Table'],
)

/**
 * Keyed by the widget object itself, so an index can be collected together with its widget.
 */
const descriptorIndexes = new WeakMap<FormWidget, ReadonlyMap<string, PropertyDescriptor>>()

/** Returns a widget's descriptors in inspector order. One that is listed again replaces the earlier one. */
export function descriptorsByKey(widget: FormWidget): ReadonlyMap<string, PropertyDescriptor> {
  let index = descriptorIndexes.get(widget)
  if (!index) {
    // A Map keeps the place of the first entry when a key is set again. ReferenceGroup lists
    // DataSource twice, first from the shared binding and then as required, so the required one
    // wins but stays at the second place, right after the name.
    index = new Map(widget.properties.map((descriptor) => [descriptor.key, descriptor]))
    // The index is built once, so a later change to the widget's properties would not show up in
    // it.
    descriptorIndexes.set(widget, index)
  }
  return index
}

/**
 * The catalogue above calls this and the helpers below while the module is still loading. That
 * works because function declarations are hoisted. As constants with arrow functions they would be
 * read before they are initialized and throw.
 */
function widget(
  typeKey: string,
  displayName: string,
  category: WidgetCategory,
  [width, height]: [number, number],
  properties: PropertyDescriptor[],
  accepts?: FormWidget['container']['accepts'],
): FormWidget {
  // Whether a widget takes children depends on accepts alone and not on its category. ListView and
  // Tree are in the container category but are listed without accepts, so they take none.
  const container = accepts ? { acceptsChildren: true, accepts } : { acceptsChildren: false }
  return { typeKey, displayName, category, defaultSize: { width, height }, container, properties }
}

/**
 * The type's own properties go between the binding and the label. A descriptor given here with the
 * key of a binding property replaces that one in the index, because it comes later.
 */
function input(...own: PropertyDescriptor[]): PropertyDescriptor[] {
  return [NAME, ...BINDING, ...own, LABEL, HELP_TEXT, ENABLED, VISIBLE, MANDATORY, ...GEOMETRY]
}

/**
 * The message and the element types vary together: a drop dialog opens display items only, while a
 * menu item button can also run actions and outputs.
 */
function menuItemName(message: string, elementTypes: string[]): PropertyDescriptor {
  return { ...hintedText('MenuItemName', 'Menu item name', 'data', message), elementTypes }
}

/**
 * The hint travels as the message of the validation entry, with no rule beside it. The kind is a
 * plain string, so callers that need a list of values or element types spread the result and add
 * them.
 */
function hintedText(key: string, label: string, group: PropertyDescriptor['group'], message: string) {
  return property(key, label, 'string', group, { validation: { message } })
}
