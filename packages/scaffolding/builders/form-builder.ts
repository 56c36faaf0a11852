/*
 * Turns form params into a form file and, on request, a display menu item. Params are coerced
 * first, then one model is built from the data sources, the design properties and the scaffold of
 * the pattern. The structure read back from that model serves both the wireframe and the check
 * that runs before files are returned. Type information is optional for the model, so a wireframe
 * works without it.
 */
import { createRawRecord } from '@tarn-forge/xml-metadata/designer/form/control-types'
import { DATA_SOURCE_TYPE } from '@tarn-forge/xml-metadata/designer/form/form-nodes'
import { type FormPattern, getFormPattern } from '@tarn-forge/xml-metadata/designer/form/form-patterns'
import { validateFormPattern } from '@tarn-forge/xml-metadata/designer/form/pattern-checks'
import { extractFormStructure, type FormStructureNode } from '@tarn-forge/xml-metadata/form-structure'
import type { MetadataRecord } from '@tarn-forge/xml-metadata/metadata-record'
import type { XmlNode } from '@tarn-forge/xml-metadata/object-tree'
import type { GeneratedFile } from '../generators'
import { elementFile, elementModel, type ResolvedTypes } from './builder'
import { emitControlNode, type FormContent, patternScaffold } from './form-controls'
import {
  assertFormParams,
  type CoercedFormParams,
  coerceFormParams,
  FORM_BUILDER,
  type FormPatternKey,
} from './form-params'
import { buildMenuItemModel } from './menu-item-tree'
import { fail, firstRepeat, type Params } from './params'

const FORM_NAMESPACE = 'Microsoft.Dynamics.AX.Metadata.V6'
/**
 * Spread into child elements to give them an xmlns of their own. Otherwise they would inherit the
 * default namespace that the root declares with FORM_NAMESPACE.
 */
const NO_NAMESPACE = { '@_xmlns': '' }
const PATTERN_IDS: Record<FormPatternKey, string | undefined> = {
  dialog: 'Dialog',
  listPage: 'ListPage',
  simpleList: 'SimpleList',
  detailsMaster: 'DetailsMaster',
  lookupForm: 'LookupGridOnly',
  workspace: 'WorkspaceOperational',
  none: undefined,
}
/** The patterns whose design is bound to the first data source. */
const BOUND_PATTERNS: FormPatternKey[] = ['listPage', 'simpleList', 'detailsMaster', 'lookupForm']
/** What else the designs of a pattern have in common. */
const PATTERN_DESIGNS: Partial<Record<FormPatternKey, Record<string, string>>> = {
  lookupForm: {
    Frame: 'Border',
    HeightMode: 'SizeToContent',
    WidthMode: 'SizeToAvailable',
    WindowType: 'Popup',
  },
  workspace: { ShowDeleteButton: 'No', ShowNewButton: 'No', ViewEditMode: 'View' },
}

export function buildForm(params: Params, types: ResolvedTypes): GeneratedFile[] {
  assertFormParams(FORM_BUILDER, params)
  return assembleFormFiles(coerceFormParams(params), types)
}

/** Returns the controls that the form would have, for a wireframe. Unknown keys are ignored. */
export function buildFormStructure(params: Params): FormStructureNode {
  // No types are passed, so the data sources have no field lists, and selfCheck doesn't run. A
  // form with repeated control names can therefore still be drawn.
  return structureOf(buildFormModel(coerceFormParams(params)))
}

/** Returns the form's file, followed by its menu item if it has one. */
export function assembleFormFiles(
  form: CoercedFormParams,
  types: ResolvedTypes,
  content?: FormContent,
): GeneratedFile[] {
  const model = buildFormModel(form, content, types)
  // The check precedes the creation of files, so a refused form leaves neither a form nor a menu
  // item behind.
  selfCheck(form, structureOf(model))
  if (!form.menuItem) return [elementFile(model)]
  const { name, label } = form.menuItem
  return [
    elementFile(model),
    elementFile(buildMenuItemModel('display', name, { Label: label, Object: form.name })),
  ]
}

/** Returns the designer's pattern for a key, or undefined for "none". */
export function catalogPattern(key: FormPatternKey): FormPattern | undefined {
  const id = PATTERN_IDS[key]
  if (!id) return undefined
  // A missing entry must throw. Returning undefined would look like "none", and selfCheck would
  // then skip the pattern check.
  return getFormPattern(id) ?? fail(FORM_BUILDER, `FORM_PATTERNS has no "${id}" entry — catalog drift`)
}

function buildFormModel(
  form: CoercedFormParams,
  content: FormContent = {},
  types?: ResolvedTypes,
): MetadataRecord {
  const declaration = `\n[Form]\npublic class ${form.name} ${form.classDeclaration}\n{\n}\n`
  // The raw record supplies the defaults, so it is spread first and the form's own values replace
  // them. The field list stays undefined if there are no types or the table is unknown to them.
  const dataSources = form.dataSources.map(({ name, table }) => ({
    ...createRawRecord(DATA_SOURCE_TYPE).raw,
    Name: name,
    Table: table,
    Fields: { AxFormDataSourceField: types?.dataSourceFields(table)?.map((DataField) => ({ DataField })) },
  }))
  const model = elementModel('AxForm', form.name, {
    '@_xmlns': FORM_NAMESPACE,
    SourceCode: {
      Methods: { ...NO_NAMESPACE, Method: { Name: 'classDeclaration', Source: { __cdata: declaration } } },
      DataSources: NO_NAMESPACE,
      DataControls: NO_NAMESPACE,
      Members: NO_NAMESPACE,
    },
    DataSources: { AxFormDataSource: dataSources },
    Design: {
      ...designProperties(form),
      Controls: { ...NO_NAMESPACE, AxFormControl: patternScaffold(form, content).map(emitControlNode) },
    },
    Parts: '',
  })
  // The class text is in the tree as CDATA and is also handed on beside it, so both come from the
  // same string.
  return { ...model, declaration }
}

/**
 * Later spreads win: the form's own design settings replace those of the pattern, which replace
 * the general ones. With Sales as the first data source, a list page has Sales as both DataSource
 * and TitleDataSource, a simple list only as DataSource, and a dialog as neither.
 */
function designProperties({ pattern: key, caption, dataSources, design }: CoercedFormParams): XmlNode {
  const pattern = catalogPattern(key)
  const primary = dataSources[0]?.name
  const values = {
    Caption: caption,
    DataSource: BOUND_PATTERNS.includes(key) ? primary : undefined,
    Pattern: pattern?.id,
    PatternVersion: pattern?.version,
    Style: pattern?.style,
    TitleDataSource: key === 'listPage' ? primary : undefined,
    ...PATTERN_DESIGNS[key],
    ...design,
  }
  // Undefined and empty texts are dropped here, so the entries above can be listed without
  // conditions.
  return Object.fromEntries(
    Object.entries(values).flatMap(([tag, text]) =>
      text ? [[tag, { ...NO_NAMESPACE, '#text': text }]] : [],
    ),
  )
}

function structureOf({ raw = {} }: MetadataRecord): FormStructureNode {
  return (
    extractFormStructure(raw) ??
    fail(FORM_BUILDER, 'built AxForm tree failed extractFormStructure — generator bug')
  )
}

/** Throws for a form that the designer would open with an error. */
function selfCheck(form: CoercedFormParams, design: FormStructureNode): void {
  // Names are compared across the whole design, whatever its nesting, and for every pattern
  // including "none". Names from the caller can collide with the fixed ones of a scaffold, such as
  // a dialog field called Buttons.
  const repeat = firstRepeat(controlNames(design))
  if (repeat) {
    fail(
      FORM_BUILDER,
      `the form would have two controls named "${repeat}" — rename the tab, section or field, or leave the column out`,
    )
  }
  const pattern = catalogPattern(form.pattern)
  if (!pattern) return
  // Only findings with the severity error stop the build; others are dropped without a message.
  const errors = validateFormPattern(pattern, design)
    .filter(({ severity }) => severity === 'error')
    .map(({ code, message }) => `${code}: ${message}`)
  if (errors.length > 0)
    fail(FORM_BUILDER, `pattern self-check failed for ${pattern.id} — ${errors.join('; ')}`)
}

/**
 * Lists the names depth first, each parent before its children. The name of the node passed in is
 * left out.
 */
function controlNames({ children }: FormStructureNode): string[] {
  return children.flatMap((child) => [child.name ?? '', ...controlNames(child)])
}
