// The operations of a form designer session.

export { newTables } from './data-source-tables'
export {
  type FormAddNodeOptions,
  makeFormAddNodeCommand,
  makeFormMoveCommand,
  makeFormPatternCommand,
  makeFormRemoveNodeCommand,
  makeFormRenameCommand,
  makeFormReparentCommand,
  makeFormSetPropertyCommand,
  valueToSet,
} from './form-commands'
export {
  createFormDesignerSession,
  type FormDesignerSession,
  type FormExtensionInput,
  serializeFormDesigner,
} from './form-designer-session'
export { applyFormDesignerCommand, redoFormDesignerCommand, undoFormDesignerCommand } from './form-history'
export { validateFormDesigner } from './form-validation'
export {
  buildFormInspector,
  buildFormPreviewVM,
  formDesignerNodeIds,
  formPatternState,
  formProvenanceView,
} from './form-views'
