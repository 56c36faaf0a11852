/*
 * Runs the wizards' builders on a table of cases and checks the XML they produce. Each case goes
 * through `build`, which adds a name and the stubbed type lookups. The files are then parsed and
 * passed to three checkers: one for the elements' children, values and order, one for namespaces,
 * and one that opens the file in its designer. The checkers collect problems instead of throwing,
 * so a failure lists all that were found in a file. Further tests make sure that no builder lacks
 * a case and that each wizard creates a type it is offered for.
 */
import { WIZARDS, type WizardId } from '@tarn-forge/common/wizards'
import { childOrder, listedChildren } from '@tarn-forge/xml-metadata/child-order'
import {
  createFormDesignerSession,
  formPatternState,
  validateFormDesigner,
} from '@tarn-forge/xml-metadata/designer/form/index'
import {
  createDesignerSession,
  validateDesigner,
} from '@tarn-forge/xml-metadata/designer/structured/structured-session'
import { knownValues } from '@tarn-forge/xml-metadata/known-values'
import { EDT_BASE_TYPES } from '@tarn-forge/xml-metadata/metadata-record'
import { alwaysWrittenChildren } from '@tarn-forge/xml-metadata/new-element'
import { isNode, parseXml, type XmlValue } from '@tarn-forge/xml-metadata/object-tree'
import { readContent, rootOf, typeOf } from '@tarn-forge/xml-metadata/write-xml'
import { parseXpp } from '@tarn-forge/xpp-parser'
import { expect, test } from 'vitest'
import type { ResolvedTypes } from './builder'
import { CLASS_FLAVORS } from './class-builder'
import { WIZARD_FORM_PATTERNS } from './form-params'
import { MENU_ITEM_KINDS } from './menu-item-tree'
import type { Params } from './params'
import { QUERY_JOIN_MODES } from './query-view-builder'
import { BUILDERS } from './registry'
import { SECURITY_GRANTS } from './security-builder'
import { TABLE_FIELD_TYPES } from './table-tree'

type Case = [wizardId: WizardId, variant: string, params: Params]

/**
 * Holds characters that need care in XML and in X++ strings: an ampersand, angle brackets, quotes,
 * a backslash and the end mark of a CDATA section. A builder that writes a label unescaped should
 * break the parsing or the checks below.
 */
const label = 'Q&A <"b"> \\ ]]>'
const each = (wizardId: WizardId, variants: readonly string[], params: (variant: string) => Params) =>
  variants.map((variant): Case => [wizardId, variant, params(variant)])

// Every field and EDT in these cases is named after its type, as in "A_real".
const typeNamed = (name: string) => {
  // "A_real" gives "real", so the stub needs no table of fields.
  const type = name.slice('A_'.length)
  // A boolean is an enum on the platform, and NoYes is what leads the form builders to a check
  // box.
  if (type === 'boolean') return { baseType: 'enum', enumType: 'NoYes' }
  return { baseType: type, enumType: type === 'enum' ? 'Color' : undefined }
}
const types: ResolvedTypes = {
  edt: typeNamed,
  // The table is ignored, as the field's name alone carries the type.
  field: (_table, field) => typeNamed(field),
  dataSourceFields: () => ['A_int', 'RecId'],
  // No design is found for any report, so menu items of the kind "output" are built without one.
  reportDesign: () => undefined,
}
/**
 * Derived from the list of supported types, so a type added there is covered by the table, dialog,
 * grid and report cases without a change here.
 */
const fieldNames = TABLE_FIELD_TYPES.map((type) => `A_${type}`)
const edtFields = fieldNames.map((name) => ({ name, edt: name, label }))
const typedFields = TABLE_FIELD_TYPES.map((type) => ({ name: `A_${type}`, type, label }))
const dataSources = [
  { name: 'Car', table: 'CarTable' },
  { name: 'Trip', table: 'TripTable' },
]
/**
 * The empty `menuItem` asks for a menu item that takes its name and label from the form.
 */
const form = { label, dataSources, menuItem: {} }

/**
 * Cases made with `each` follow the builders' own lists of variants, so a new flavor, pattern,
 * kind or base type is tested as soon as it is listed. The others cover the extremes, from no
 * parameters to all properties.
 */
const CASES: Case[] = [
  ...each('class', CLASS_FLAVORS, (flavor) => ({
    flavor,
    attribute: 'DataContract',
    methods: [{ source: 'str run()\n{\n    return "]]>";\n}' }],
  })),
  ...each('edt', EDT_BASE_TYPES, (baseType) => ({
    baseType,
    label,
    helpText: label,
    extends: 'Base',
    configurationKey: 'Key',
    ...(baseType === 'string' && { stringSize: 20 }),
    ...(baseType === 'enum' && { extraProperties: { EnumType: 'Color' } }),
  })),
  ...each('enum', ['extensible', 'fixed'], (variant) => ({
    label,
    configurationKey: 'Key',
    isExtensible: variant === 'extensible',
    elements: [
      { name: 'A', label },
      { name: 'B', value: '5' },
    ],
  })),
  ['table', 'empty', {}],
  ['table', 'existing EDTs', { fields: edtFields, primaryIndex: { fields: ['A_int'], unique: false } }],
  [
    'table',
    'new EDTs',
    {
      fields: TABLE_FIELD_TYPES.map((baseType) => ({
        name: `A_${baseType}`,
        enumType: 'Color',
        newEdt: { name: `New_${baseType}`, baseType, label },
      })),
    },
  ],
  [
    'table',
    'all properties',
    {
      label,
      tableGroup: 'Main',
      cacheLookup: 'Found',
      saveDataPerCompany: false,
      configurationKey: 'Key',
      fields: typedFields.map((field) => ({ ...field, mandatory: true, enumType: 'Color' })),
      fieldGroups: { autoReport: fieldNames, autoLookup: ['A_int'] },
      primaryIndex: { fields: ['A_int'] },
    },
  ],
  ...each('form', WIZARD_FORM_PATTERNS, (pattern) => ({ ...form, pattern })),
  ...each('form', WIZARD_FORM_PATTERNS, (pattern) => ({
    ...form,
    pattern,
    caption: label,
    options: { grid: true, quickFilter: false, detailsTabName: 'More', buttonSet: 'yesNo' },
  })),
  ...each('form', ['dialog', 'workspace', 'none'], (pattern) => ({ pattern })),
  [
    'dialog',
    'with a controller',
    { ...form, fields: edtFields, controller: { name: 'Starter', flavor: 'runnable' } },
  ],
  ['listPage', 'all column types', { ...form, gridFields: fieldNames }],
  [
    'details',
    'two sections',
    {
      ...form,
      gridFields: fieldNames,
      detailSections: [{ name: 'General' }, { name: 'Trips', table: 'TripTable' }],
    },
  ],
  ...each('menu', MENU_ITEM_KINDS, (kind) => ({
    kind,
    label,
    object: 'Car',
    placement: { mode: 'new', menuName: 'Cars', menuLabel: label },
  })),
  ['query', 'all fields', { rootTable: 'Car' }],
  [
    'query',
    'joins and ranges',
    {
      rootTable: 'Car',
      fields: ['Id'],
      ranges: [{ field: 'Id', value: label }],
      dataSources: QUERY_JOIN_MODES.map((joinMode) => ({
        table: 'Trip',
        name: joinMode,
        joinMode,
        relation: { field: 'Id', relatedField: 'CarId' },
      })),
    },
  ],
  ['view', 'labelled', { query: 'Cars', label }],
  [
    'security',
    'all grants',
    {
      label,
      description: label,
      duty: { name: 'Duty', label },
      entryPoints: SECURITY_GRANTS.map((grant) => ({ objectName: `Item${grant}`, grant })),
    },
  ],
  [
    'report',
    'two data sets',
    {
      table: 'CarTmp',
      label,
      tableType: 'TempDB',
      fields: typedFields.filter(({ type }) => type !== 'enum'),
      dataSets: [{ name: 'TripTmp', fields: edtFields }],
    },
  ],
  ['report', 'no menu items', { table: 'CarTmp', fields: edtFields, menuItem: false }],
]

/**
 * The name comes before the spread, so a case could set its own.
 */
const build = (wizardId: WizardId, params: Params) => BUILDERS[wizardId]({ name: 'Sample', ...params }, types)

// The sets are compared both ways, and a new builder fails here until it has a case.
test('the cases cover every builder', () => {
  expect(new Set(CASES.map(([wizardId]) => wizardId))).toEqual(new Set(Object.keys(BUILDERS)))
})

test('a wizard creates an element of one of the types whose menus offer it', () => {
  const created = CASES.map(([wizardId, , params]) => ({
    wizardId,
    types: build(wizardId, params).map(({ xml }) => rootOf(parseXml(xml))!.tag),
  }))
  // One matching file is enough, since a wizard may create others beside it, such as the menu item
  // of a form.
  const isOffered = ({ wizardId, types }: (typeof created)[number]) =>
    types.some((type) => WIZARDS[wizardId].types.includes(type))
  // Comparing the list with an empty one makes a failure show the wizards and the types they
  // created.
  expect(created.filter((one) => !isOffered(one))).toEqual([])
})

test.each(CASES)(
  '%s, %s: the files have the platform form and open without errors',
  (wizardId, _variant, params) => {
    for (const { xml, fileName } of build(wizardId, params)) {
      const { tag, value } = rootOf(parseXml(xml))!
      const problems = [
        ...elementProblems(tag, value),
        ...namespaceProblems(tag, value),
        ...designerErrors(tag, xml),
      ]
      expect(problems, `${tag} ${fileName}`).toEqual([])
    }
  },
)

/**
 * Checks one element, then calls itself for each of its children, so the whole tree is covered.
 */
function* elementProblems(tag: string, value: XmlValue): Generator<string> {
  const { children, text, isCdata } = readContent(value)
  // Only CDATA content is parsed as X++; other text is left to the checks on values.
  if (isCdata && parseXpp(text).errorCount > 0) yield `X++ with a syntax error: ${text}`
  const type = typeOf(value)
  // Where an element has a type attribute, the type describes it better than the tag: menu entries
  // share one tag but differ in type.
  const kind = type ?? tag
  const tags = children.map((child) => child.tag)
  const isNil = isNode(value) && value['@_i:nil'] !== undefined
  // An element marked as nil has no content, so no children can be required of it.
  for (const required of isNil ? [] : alwaysWrittenChildren(tag, type)) {
    if (!tags.includes(required)) yield `${kind} lacks ${required}`
  }
  for (const child of children) {
    // Children without a list of known values accept any text.
    const values = knownValues(kind, child.tag)
    const text = child.values.map((value) => readContent(value).text).join()
    if (values && !values.includes(text)) yield `${kind} has a ${child.tag} that no real file has: ${text}`
  }
  const order = childOrder(tag, type)
  if (order) {
    const ranks = tags.map((child) => order.rank(child, false))
    // Ranks must not fall from one child to the next: 0, 2, 2 passes, and 0, 2, 1 is reported
    // because 1 is less than 2. The first child has no predecessor and is compared with itself.
    if (ranks.some((rank, index) => rank < (ranks[index - 1] ?? rank)))
      yield `${kind} is out of order: ${tags}`
    for (const child of tags) if (!order.has(child)) yield `${kind} has the unknown child ${child}`
    // Only types that list `Controls` among their children may hold it.
    if (type && tags.includes('Controls') && !listedChildren(tag, type)?.includes('Controls'))
      yield `${kind} is not a container`
  }
  for (const child of children) for (const item of child.values) yield* elementProblems(child.tag, item)
}

/** A root's default namespace covers its children only; the level below leaves it again. */
function* namespaceProblems(tag: string, root: XmlValue): Generator<string> {
  const namespaceOf = (value: XmlValue) => (isNode(value) ? value['@_xmlns'] : undefined)
  // The tags of menu items start with "AxMenuItem" and are mapped to `AxMenu`, so they share its
  // version: `AxMenuItemDisplay` expects the namespace ending in V1. A tag such as `AxTable` finds
  // no version.
  const version = { AxMenu: 'V1', AxReport: 'V2', AxForm: 'V6' }[tag.replace(/^AxMenuItem.*/, 'AxMenu')]
  // A root without a version must have an empty `xmlns` if it has a type attribute, and none at
  // all otherwise.
  const expected = version ? `Microsoft.Dynamics.AX.Metadata.${version}` : typeOf(root) && ''
  if (namespaceOf(root) !== expected) yield `the root has the namespace ${namespaceOf(root)}`
  if (!version) return
  // Goes two levels down: the root's children stay in its namespace, and their children must reset
  // it with an empty `xmlns`. In a menu, `Elements` is the first level and each `AxMenuElement`
  // the second.
  const sections = readContent(root).children.flatMap(({ values }) => values)
  for (const child of sections.flatMap((section) => readContent(section).children)) {
    if (child.values.some((value) => namespaceOf(value) !== ''))
      yield `${child.tag} stays in the root's namespace`
  }
}

/**
 * Forms have a designer of their own; tables, enums and EDTs share the structured one. Other
 * elements aren't opened here and give no errors.
 */
function designerErrors(tag: string, xml: string): unknown[] {
  const meta = { targetElementName: 'Sample', model: 'Fleet', module: 'Fleet' }
  // Issues of a lower severity, such as warnings, don't fail a case.
  const errors = (issues: { severity: string }[]) => issues.filter(({ severity }) => severity === 'error')
  if (tag === 'AxForm') {
    const opened = createFormDesignerSession(xml, meta)
    // A file that the designer refuses to open counts as one problem, with the reason as its text.
    if (!opened.ok) return [opened.reason]
    // The pattern is checked separately from the form's general validation, and both must be free
    // of errors.
    return errors([...validateFormDesigner(opened.value), ...formPatternState(opened.value).diagnostics])
  }
  if (!['AxTable', 'AxEnum', 'AxEdt'].includes(tag)) return []
  const opened = createDesignerSession(xml, meta)
  return opened.ok ? errors(validateDesigner(opened.value)) : [opened.reason]
}
