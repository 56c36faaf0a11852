/*
 * Adapts a session of the structured engine to `EngineDesigner`. An intent first triggers the
 * lookups that the engine needs, then becomes a command, and only then changes the session. What
 * the lookups find stays in the session and in this closure, and each snapshot builds its issues
 * from that without waiting. A warning can therefore appear only after the edit or save that did
 * its lookup.
 */
import { refuse } from '@tarn-forge/common/ipc-result'
import { includesName } from '@tarn-forge/common/model-rules'
import { optionalString } from '@tarn-forge/common/type-guards'
import type { DesignerCommand } from '@tarn-forge/xml-metadata/designer/commands'
import type { DesignerIssue } from '@tarn-forge/xml-metadata/designer/issues'
import type { DesignerResult } from '@tarn-forge/xml-metadata/designer/result'
import {
  applyDesignerCommand,
  makeAddNodeCommand,
  makeRemoveNodeCommand,
  makeReorderCommand,
  makeSetPropertyCommand,
  redoDesignerCommand,
  undoDesignerCommand,
} from '@tarn-forge/xml-metadata/designer/structured/structured-commands'
import {
  buildDesignerInspector,
  designerNodeIds,
  locateNode,
  type StructuredDesignerSession,
  serializeDesigner,
  validateDesigner,
} from '@tarn-forge/xml-metadata/designer/structured/structured-session'
import { missingEdtNames } from '@tarn-forge/xml-metadata/designer/structured/table-document'
import type { DesignerHistoryState } from './channels'
import type { ElementLookups, EngineDesigner } from './element-designer'
import {
  optionalIndex,
  optionalValue,
  refuseIntentKind,
  requireIndex,
  type UncheckedIntent,
} from './intent-fields'
import { createRenameWarnings } from './rename-warnings'

/** The designer of a table, an enum or an EDT. */
export function createStructuredDesigner(
  session: StructuredDesignerSession,
  {
    findEdt,
    findMemberUses,
    findDataSourceElement,
  }: Pick<ElementLookups, 'findEdt' | 'findMemberUses' | 'findDataSourceElement'>,
): EngineDesigner {
  const renameWarnings = createRenameWarnings(
    session,
    session.document.meta.targetElementName,
    () => (session.kind === 'table' ? 'field' : 'enumValue'),
    findMemberUses,
  )
  // Names whose lookup found nothing. An entry is never removed, so `unknownEdtWarnings` also asks
  // the session which names are still missing.
  const unknownEdts = new Set<string>()

  // A found EDT goes into the session under its lower-case name, where the engine can use it
  // without waiting. Enums skip the lookup.
  async function lookUpEdt(name: string) {
    if (session.kind === 'enum') return
    const edt = await findEdt(name)
    if (edt) session.edts.set(name.toLowerCase(), edt)
    else unknownEdts.add(name)
  }

  /** Returns the EDT that decides how the type of a field or EDT changes. */
  function edtToCheck({ key, value, nodeId }: UncheckedIntent): string | undefined {
    // When the EDT itself is being set, the new value is the one to look up. An empty value names
    // none, and `execute` then skips the lookup.
    if (key === 'ExtendedDataType' || key === 'Extends') return optionalString(value)
    const { Extends, ExtendedDataType } = locateNode(session, String(nodeId))?.properties ?? {}
    // For a new base or enum type, the EDT that the node already has matters, not the value. With
    // `BaseType` set on a field whose `ExtendedDataType` is "CarId", the result is "CarId".
    // Clearing the type, or a node without an EDT, gives undefined.
    const edt = (key === 'BaseType' || key === 'EnumType') && value && (Extends || ExtendedDataType)
    return edt ? `${edt}` : undefined
  }

  function unknownEdtWarnings(): DesignerIssue[] {
    // A missing name that hasn't been looked up yet gives no warning, since nobody knows whether
    // it exists.
    const names = session.kind === 'table' ? missingEdtNames(session) : []
    return names
      .filter((name) => unknownEdts.has(name))
      .map((name) => ({
        severity: 'warning',
        code: 'unknown-edt',
        message: `EDT "${name}" was not found, so a new field is saved as a string and a stored one keeps its base type.`,
      }))
  }

  // Copied when the designer is created, so later edits of the document don't change it.
  // `lookUpOtherFields` needs the stored names to tell the table's own fields from the others.
  const storedFields = session.kind === 'table' ? session.document.fields.map(({ name }) => name) : []
  /** What the table's extensions and ancestors add. The first edit that names a field looks it up. */
  let otherFields: string[] | undefined

  /** Runs only once, because the index later also has the fields that this designer has saved. */
  async function lookUpOtherFields() {
    const table = await findDataSourceElement(session.document.meta.targetElementName)
    // With stored fields A and B and a lookup that returns A, B and C, only C remains. A table
    // that isn't found, or whose fields aren't known, gives an empty list, which still counts as
    // looked up. If the lookup throws, the list stays undefined and the next edit that names a
    // field tries again.
    otherFields = (table?.fields ?? []).filter((name) => !includesName(storedFields, name))
  }

  function repeatedFieldWarnings(): DesignerIssue[] {
    if (session.kind !== 'table' || !otherFields) return []
    const repeated = session.document.fields.filter(({ name }) => includesName(otherFields!, name))
    return repeated.map(({ id: nodeId, name }) => ({
      severity: 'warning',
      code: 'repeated-field',
      message: `An extension of the table, or a table that it extends, already has a field "${name}".`,
      nodeId,
      propertyKey: 'Name',
    }))
  }

  function stateOf(history: DesignerHistoryState) {
    return {
      document: session.document,
      issues: [
        ...validateDesigner(session),
        ...unknownEdtWarnings(),
        ...repeatedFieldWarnings(),
        ...renameWarnings.issues(),
      ],
      nodeIds: designerNodeIds(session),
      ...history,
    }
  }

  return {
    session,
    // The lookups must finish before the command is applied, because applying it doesn't wait for
    // anything. A refused intent returns before the session changes, though its lookups are kept.
    async execute(intent) {
      const edtName = edtToCheck(intent)
      if (edtName) await lookUpEdt(edtName)
      const namesField = session.kind === 'table' && (intent.kind === 'add-node' || intent.key === 'Name')
      if (namesField && !otherFields) await lookUpOtherFields()
      const command = translate(session, intent)
      if (!command.ok) return command
      const applied = applyDesignerCommand(session, command.value)
      // Runs after the edit, since only an applied command can have changed a name. The caller
      // gets the result once the rename warnings are up to date.
      if (applied.ok) await renameWarnings.lookUp()
      return applied
    },
    undo: () => undoDesignerCommand(session),
    redo: () => redoDesignerCommand(session),
    inspector: (nodeId) => buildDesignerInspector(session, nodeId),
    rawXml: () => refuse('the raw XML view is a form designer feature'),
    recheck: renameWarnings.recheck,
    // Both lookups come first, so the text is written with the EDTs known at that moment, and the
    // issues of the next snapshot match it.
    async serialize() {
      await renameWarnings.lookUp()
      // An EDT may have been created since the edit.
      if (session.kind === 'table') await Promise.all(missingEdtNames(session).map(lookUpEdt))
      return serializeDesigner(session)
    },
    snapshot: (history) => ({ state: stateOf(history) }),
    content: (history) => ({
      kind: session.kind,
      name: session.document.meta.targetElementName,
      state: stateOf(history),
    }),
  }
}

/**
 * Builds the command without applying it. The fields come unchecked from the page, so each is
 * converted here: a missing `nodeId` becomes the text "undefined", and an unknown kind is refused.
 */
function translate(
  session: StructuredDesignerSession,
  intent: UncheckedIntent,
): DesignerResult<DesignerCommand> {
  const nodeId = String(intent.nodeId)
  switch (intent.kind) {
    case 'set-property':
      return makeSetPropertyCommand(session, nodeId, String(intent.key), optionalValue(intent.value))
    case 'add-node':
      // A new node may come without a position or a name, while a move must say where to.
      return makeAddNodeCommand(session, optionalIndex(intent.index), optionalString(intent.name))
    case 'remove-node':
      return makeRemoveNodeCommand(session, nodeId)
    case 'reorder':
      return makeReorderCommand(session, nodeId, requireIndex(intent.index))
    default:
      return refuseIntentKind(intent)
  }
}
