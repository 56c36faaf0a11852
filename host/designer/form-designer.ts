/*
 * Wraps a form engine session in the interface that the rest of the designer works with. An edit
 * arrives as an unchecked intent, is translated into a command, may be extended with a matching
 * menu item type, and is then applied to the session. Lookups in other elements follow, and their
 * warnings join the engine's own issues whenever a snapshot or the full content is built. Undo,
 * redo, the inspector and the raw XML go straight to the session, which holds all state except the
 * warnings and the table fields gathered for saving.
 */
import { refuse } from '@tarn-forge/common/ipc-result'
import type { DesignerCommand } from '@tarn-forge/xml-metadata/designer/commands'
import { DATA_SOURCE_TYPE, DESIGN_TYPE, findNode } from '@tarn-forge/xml-metadata/designer/form/form-nodes'
import {
  applyFormDesignerCommand,
  buildFormInspector,
  buildFormPreviewVM,
  type FormDesignerSession,
  formDesignerNodeIds,
  formPatternState,
  formProvenanceView,
  makeFormSetPropertyCommand,
  newTables,
  redoFormDesignerCommand,
  serializeFormDesigner,
  undoFormDesignerCommand,
  validateFormDesigner,
} from '@tarn-forge/xml-metadata/designer/form/index'
import { accept, type DesignerResult, refuseUnknownNode } from '@tarn-forge/xml-metadata/designer/result'
import { INDENTED, writeElement } from '@tarn-forge/xml-metadata/write-xml'
import { createBindingWarnings } from './binding-warnings'
import type {
  DesignerFormState,
  DesignerHistoryState,
  DesignerPaletteEntry,
  DesignerPatternState,
} from './channels'
import type { ElementLookups, EngineDesigner } from './element-designer'
import { translateFormIntent } from './form-intents'
import { createRenameWarnings } from './rename-warnings'

const PATTERN_ENTRY_CAP = 100
const EXTENSION_SKIP_CAP = 50

/** The designer of a form or a form extension. */
export function createFormDesigner(
  session: FormDesignerSession,
  {
    findMenuItemTypes,
    findDataSourceFields,
    findDataSourceElement,
    findMemberUses,
  }: Omit<ElementLookups, 'findEdt'>,
): EngineDesigner {
  // The node type is looked up in the document only if the caller gives none. Anything that isn't
  // a data source counts as a control, including a node that can't be found.
  const renameWarnings = createRenameWarnings(
    session,
    session.document.meta.targetElementName,
    ({ nodeId, nodeType = findNode(session.document, nodeId)?.type }) =>
      nodeType === DATA_SOURCE_TYPE ? 'dataSource' : 'control',
    findMemberUses,
  )
  const bindingWarnings = createBindingWarnings(session.document, findDataSourceElement)
  // The issues are read synchronously here, so the warnings show what the last finished lookup
  // found, while the engine's issues are computed anew on each call.
  const stateOf = (history: DesignerHistoryState) => {
    const state = formStateOf(session, history)
    return { ...state, issues: [...state.issues, ...bindingWarnings.issues(), ...renameWarnings.issues()] }
  }

  /** Lets the type of a button's menu item follow its name, in the same undo step. */
  async function withMenuItemType(command: DesignerCommand): Promise<DesignerCommand> {
    // Clearing the name leaves the type alone, as there is nothing to look up.
    if (command.type !== 'set-property' || command.key !== 'MenuItemName' || !command.value) return command
    const node = findNode(session.document, command.nodeId)
    if (node?.type !== 'MenuItemButton') return command
    const [type, ...others] = await findMenuItemTypes(`${command.value}`)
    const current = node.properties.MenuItemType || 'Display'
    // A name can exist under several types, and a current type that is among them is kept. With no
    // type set, 'Display' is assumed: if the lookup finds only 'Action', the type is changed to
    // 'Action', but if it finds 'Action' and 'Display', or nothing, the command stays as it is.
    if (type === undefined || [type, ...others].includes(`${current}`)) return command
    const set = makeFormSetPropertyCommand(session, node.id, 'MenuItemType', type)
    // If the type can't be set, the name is still changed on its own.
    return set.ok ? { type: 'composite', commands: [command, set.value] } : command
  }

  // Kept for the life of the designer, so each table whose fields are known is looked up only
  // once.
  const tableFields = new Map<string, string[]>()

  async function serialize() {
    await renameWarnings.lookUp()
    for (const table of newTables(session)) {
      // An unknown table isn't stored, so the next save asks for it again, and the serializer gets
      // no entry for it.
      const fields = tableFields.get(table) ?? (await findDataSourceFields(table))
      if (fields) tableFields.set(table, fields)
    }
    return serializeFormDesigner(session, tableFields)
  }

  return {
    session,
    async execute(intent) {
      const command = translateFormIntent(session, intent)
      if (!command.ok) return command
      // The command must be complete before it is applied, since the undo stack takes it as one
      // step. A refused intent or command triggers no lookups.
      const applied = applyFormDesignerCommand(session, await withMenuItemType(command.value))
      // Waiting for both lookups means that a snapshot taken after the edit already contains its
      // warnings.
      if (applied.ok) await Promise.all([renameWarnings.lookUp(), bindingWarnings.lookUp()])
      return applied
    },
    undo: () => undoFormDesignerCommand(session),
    redo: () => redoFormDesignerCommand(session),
    inspector: (nodeId) => buildFormInspector(session, nodeId),
    rawXml: (nodeId) => rawXmlOf(session, nodeId),
    serialize,
    recheck: renameWarnings.recheck,
    snapshot: (history) => ({ formState: stateOf(history) }),
    content: (history) => ({
      kind: 'form',
      name: session.document.meta.targetElementName,
      formState: stateOf(history),
      palette: formPaletteOf(session),
    }),
  }
}

/**
 * Derives the whole state from the session on each call, so nothing here has to be updated after
 * an edit or an undo.
 */
function formStateOf(session: FormDesignerSession, history: DesignerHistoryState): DesignerFormState {
  return {
    ...history,
    document: formProvenanceView(session),
    issues: validateFormDesigner(session),
    nodeIds: formDesignerNodeIds(session),
    preview: buildFormPreviewVM(session),
    pattern: patternStateOf(session),
    readOnly: session.extensionDocument,
    extensions: session.extensions.map(({ extension, addedNodes, modifiedNodes, skipped }) => ({
      name: extension,
      addedNodes,
      modifiedNodes,
      skipped: skipped.slice(0, EXTENSION_SKIP_CAP),
    })),
  }
}

/**
 * The summary comes from the view model and not from the shortened list, so it can count more
 * entries than are sent.
 */
function patternStateOf(session: FormDesignerSession): DesignerPatternState {
  const { patternId, pattern, diagnostics, viewModel } = formPatternState(session)
  return {
    patternId,
    displayName: pattern?.displayName,
    version: pattern?.version,
    summary: viewModel?.summary ?? { errors: 0, warnings: 0, infos: 0 },
    entries: diagnostics.slice(0, PATTERN_ENTRY_CAP),
  }
}

/**
 * The design itself is left out because it is the root that the other controls are added to.
 */
function formPaletteOf({ registry }: FormDesignerSession): DesignerPaletteEntry[] {
  return registry
    .list()
    .filter(({ typeKey }) => typeKey !== DESIGN_TYPE)
    .map(({ typeKey, displayName, category }) => ({ typeKey, displayName, category }))
}

/**
 * Only nodes that the engine keeps as opaque content have raw XML; it is written under their
 * original type name.
 */
function rawXmlOf({ document }: FormDesignerSession, nodeId: string): DesignerResult<string> {
  const node = findNode(document, nodeId)
  if (!node) return refuseUnknownNode(nodeId)
  if (!node.opaque) return refuse(`node "${nodeId}" has no preserved raw content`)
  return accept(writeElement(node.opaque.originalType, node.opaque.raw, INDENTED))
}
