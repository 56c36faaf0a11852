// The entry point of the lazily loaded chunk. Each function resolves once its dialog has loaded the models.
import './dialogs.css'

export { openCreateModelDialog } from './create-model-dialog'
export { openDeleteModelDialog } from './delete-model-dialog'
export { showModelDependencies } from './dependencies-dialog'
export { openUpdateModelDialog } from './update-model-dialog'
