/*
 * Opens a form for editing in the designer and turns the edited session back into XML text.
 * Opening reads the XML, builds a canvas document from the control tree and merges the extensions
 * into that document in place, so every later step sees the merged form. Saving goes the other
 * way: it takes the extension content out of a copy, converts the copy to a control tree, stitches
 * that into the form's root and emits the text. The base values and issue keys recorded at opening
 * are what saving relies on, so they have to match the merged document.
 */
import { refuse } from '@tarn-forge/common/ipc-result'
import type { TableFields } from '../../data-source-fields'
import type { FormStructureNode } from '../../form-structure'
import { readMetadata } from '../../metadata-record'
import { isNode, type XmlNode } from '../../object-tree'
import { emitDocument } from '../../writers'
import { membersOf } from '../commands'
import type { CanvasDocument, DesignerMeta, OpenMeta } from '../document'
import { issueKeysOf, type SaveResult, saveUnlessNewErrors } from '../issues'
import { accept, type DesignerResult } from '../result'
import { type DesignerSession, startSession } from '../session'
import { axFormToCanvas } from './canvas-node-builder'
import { canvasToAxForm } from './canvas-serializer'
import { withListedFields } from './data-source-tables'
import {
  axFormRawToControlTree,
  type DesignContainer,
  type FormControlContract,
  stitchFormTree,
} from './form-control-tree'
import { EXTENSION_READ_ONLY } from './form-edit-rules'
import { type FormExtensionDelta, parseFormExtensionDelta } from './form-extension-delta'
import {
  type BaseValues,
  baseOnlyDocument,
  createMergeReport,
  type FormExtensionMergeReport,
  mergeFormExtensionIntoCanvas,
} from './form-extension-merge'
import { followedBaseValues } from './form-references'
import { validateFormDesigner } from './form-validation'
import { createFormDesignerRegistry, type WidgetRegistry } from './widget-registry'

export interface FormDesignerSession extends DesignerSession {
  readonly kind: 'form'
  /** The form as edited, with its extensions merged in. */
  readonly document: CanvasDocument
  readonly registry: WidgetRegistry
  /**
   * The element that held the design at opening. Saving writes the design back into the same one.
   */
  readonly designContainer: DesignContainer
  /** One report per extension, in merge order. */
  readonly extensions: FormExtensionMergeReport[]
  /**
   * Holds the form's own value of each property that an extension changed, not one left by another
   * extension.
   */
  readonly extensionBaseValues: BaseValues
  /** True for a form extension opened by itself, which is read-only. */
  readonly extensionDocument: boolean
  /** Shared by validation, pattern state and wireframe. Every edit clears it. */
  cachedStructure?: FormStructureNode
}

export interface FormExtensionInput {
  /**
   * Labels the merge report if the XML has no name of its own or isn't a form extension.
   */
  name: string
  xml: string
}

/** Opens a form with its extensions merged in the given order, or a form extension as a read-only view. */
export function createFormDesignerSession(
  sourceText: string,
  openMeta: OpenMeta,
  { extensions = [] }: { extensions?: FormExtensionInput[] } = {},
): DesignerResult<FormDesignerSession> {
  const { type, name, raw = {} } = readMetadata(sourceText)
  const meta: DesignerMeta = {
    ...openMeta,
    targetKind: 'form',
    targetElementName: name || openMeta.targetElementName,
  }
  // The result also decides the kind of session: null leads to the form path, where the root
  // element must be AxForm.
  const delta = parseFormExtensionDelta(raw, meta.targetElementName)
  if (!delta && type === 'Unknown') return refuse('not an AxForm document (unrecognized root element)')
  if (!delta && type !== 'AxForm') return refuse(`the form designer edits AxForm elements, not ${type}`)

  const registry = createFormDesignerRegistry()
  // Only a form can come back undefined here, since an extension is merged into a design made for
  // it.
  const content = delta ? loadExtension(delta, meta, registry) : loadForm(raw, meta, registry, extensions)
  if (!content) return refuse('malformed AxForm document (missing Design container)')
  // A form extension has no AxForm, so its root is an empty object. The loaded content is spread
  // after the started session and wins over fields of the same name.
  const session: FormDesignerSession = {
    ...startSession(sourceText, raw, isNode(raw.AxForm) ? raw.AxForm : {}),
    ...content,
    kind: 'form',
    registry,
    extensionBaseValues: earliestBaseValues(content.extensions),
    extensionDocument: delta !== null,
  }
  // Runs last because validation takes the complete session. The keys cover the issues of the
  // merged form before any edit, so that saving can tell them from new ones.
  session.baselineIssueKeys = issueKeysOf(validateFormDesigner(session))
  return accept(session)
}

/**
 * Returns the text read at open with all edits since, and nothing of the extensions. The session is unchanged.
 * `tableFields` has the fields of the `newTables`.
 */
export function serializeFormDesigner(
  session: FormDesignerSession,
  tableFields: TableFields = new Map(),
): SaveResult {
  // Validated before the read-only check, so that the refusal of an extension document carries its
  // issues too.
  const issues = validateFormDesigner(session)
  if (session.extensionDocument) return { ok: false, issues, reason: EXTENSION_READ_ONLY }
  return saveUnlessNewErrors(issues, session.baselineIssueKeys, () => {
    // With no edit since the source text, the text is returned as it is and never goes through the
    // conversion.
    if (session.undoStack.at(-1) === session.lastSourceEdit) return session.sourceText
    // Extension content is removed from a copy, and the session keeps showing the merged form.
    const document =
      session.extensions.length > 0
        ? baseOnlyDocument(session.document, followedBaseValues(session), userChangedKeys(session))
        : session.document
    const tree = canvasToAxForm(document, session.registry)
    // Has to happen before stitching, which copies the properties of these data sources into the
    // form.
    tree.dataSources = withListedFields(tree.dataSources, document, session.fileRaw, tableFields)
    // Starts from `session.root`, not from the raw file, because a `set-raw` command on the
    // structured root replaces it. The design and data sources then come from the canvas.
    const stitched = stitchFormTree(tree, { AxForm: session.root }, session.designContainer)
    return emitDocument(stitched, session.sourceText, session.fileRaw)
  })
}

type SessionContent = Pick<FormDesignerSession, 'document' | 'designContainer' | 'extensions'>

/**
 * Returns undefined if the form has no design. An input that isn't a form extension doesn't stop
 * the form from opening: it gets a report with a note and merges nothing.
 */
function loadForm(
  raw: XmlNode,
  meta: DesignerMeta,
  registry: WidgetRegistry,
  inputs: FormExtensionInput[],
): SessionContent | undefined {
  const form = axFormRawToControlTree(raw)
  if (!form) return undefined
  const document = axFormToCanvas(form.tree, meta, registry)
  // All merges change the same document, so an extension can modify or extend controls that an
  // earlier one added. The index is the position in the input list, counting inputs that fail to
  // parse.
  const extensions = inputs.map(({ name, xml }, index) => {
    const delta = parseFormExtensionDelta(readMetadata(xml).raw ?? {}, name)
    return delta
      ? mergeFormExtensionIntoCanvas(document, delta, registry, index)
      : createMergeReport(name, ['not an AxFormExtension document'])
  })
  return { document, designContainer: form.designContainer, extensions }
}

/** Merges the extension's additions into an empty form. */
function loadExtension(
  delta: FormExtensionDelta,
  meta: DesignerMeta,
  registry: WidgetRegistry,
): SessionContent {
  // Copied because notes are added below, and the delta's own list should stay as parsed.
  const skipped = [...delta.skipped]
  if (delta.designMods.length + delta.controlMods.length + delta.dataSourceMods.length > 0) {
    skipped.push(
      "property modifications target the base form — they are not shown as nodes in the extension's own view",
    )
  }
  // Includes nested controls, as an addition may name a parent deep inside another. An unnamed
  // control puts "" in the set, which matches nothing because the parser turns an empty parent
  // into undefined.
  const ownNames = new Set(delta.addedControls.flatMap(({ control }) => lowerCaseNames(control)))
  const addedControls = delta.addedControls.map(({ control, parentName }) => {
    if (parentName === undefined || ownNames.has(parentName.toLowerCase())) return { control, parentName }
    skipped.push(
      `${delta.name}: "${control.name || '?'}" targets base-form container "${parentName}" — shown at the top level`,
    )
    // Without `parentName` the merge puts the control at the top level. With it, the control would
    // be left out, since the base form's container isn't in this document.
    return { control }
  })
  const design = { typeName: 'AxFormExtension', properties: {}, children: [], dataSources: [] }
  const document = axFormToCanvas(design, meta, registry)
  // The modifications are emptied because their targets are in the base form. Merging them here
  // would add a "not found" note for each control and data source.
  const additions = { ...delta, addedControls, designMods: [], controlMods: [], dataSourceMods: [], skipped }
  return {
    document,
    designContainer: 'Design',
    extensions: [mergeFormExtensionIntoCanvas(document, additions, registry, 0)],
  }
}

function lowerCaseNames({ name = '', children }: FormControlContract): string[] {
  return [name.toLowerCase(), ...children.flatMap(lowerCaseNames)]
}

/** Only the first extension to change a property has seen the form's own value. */
function earliestBaseValues(reports: FormExtensionMergeReport[]): BaseValues {
  const earliest: BaseValues = {}
  for (const [id, values] of reports.flatMap(({ baseValues }) => Object.entries(baseValues))) {
    // The earlier value is spread last and wins. If the form has "A", the first extension sets "B"
    // and the second "C", the reports hold "A" and "B", and "A" is kept. An earlier undefined wins
    // as well, so a property that was unset stays recorded as unset.
    earliest[id] = { ...values, ...earliest[id] }
  }
  return earliest
}

/**
 * Collects by node id the properties set by commands on the undo stack, including those inside
 * composites. Saving keeps these values instead of restoring the form's own.
 */
function userChangedKeys({ undoStack }: FormDesignerSession): Map<string, Set<string>> {
  const keys = new Map<string, Set<string>>()
  for (const command of undoStack.flatMap(membersOf)) {
    if (command.type === 'set-property')
      keys.set(command.nodeId, new Set(keys.get(command.nodeId)).add(command.key))
  }
  return keys
}
