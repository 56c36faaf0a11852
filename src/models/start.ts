import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { isRecord } from '@tarn-forge/common/type-guards'
import { onPageEvent } from '../dom/page-events'

type Dialogs = typeof import('./dialogs')

export function startModels(): void {
  onPageEvent(
    'xpp:model-create',
    launcher((dialogs) => dialogs.openCreateModelDialog()),
  )
  onPageEvent(
    'xpp:model-update',
    launcher((dialogs, model) => dialogs.openUpdateModelDialog(model, 'parameters')),
  )
  onPageEvent(
    'xpp:model-references',
    launcher((dialogs, model) => dialogs.openUpdateModelDialog(model, 'references')),
  )
  onPageEvent(
    'xpp:model-delete',
    launcher((dialogs, model) => dialogs.openDeleteModelDialog(model)),
  )
  onPageEvent(
    'xpp:model-deps',
    launcher((dialogs, model) => dialogs.showModelDependencies(model)),
  )
}

/** Returns an event listener that loads the dialogs on first use. `model` is the one to preselect, or "". */
function launcher(open: (dialogs: Dialogs, model: string) => Promise<void>) {
  return (detail: unknown) => {
    const model = isRecord(detail) && typeof detail.model === 'string' ? detail.model : ''
    import('./dialogs').then((dialogs) => open(dialogs, model)).catch(reportUnexpected)
  }
}
