/*
 * Connects the model entries of the menu to the model dialogs by way of page events. A menu
 * command only dispatches its `xpp:model-…` event, and the listener registered for that event
 * opens the dialog. An event may name the model to start on.
 */
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { isRecord } from '@tarn-forge/common/type-guards'
import { claimForDialog } from '../dom/focus-claim'
import { dispatch, onPageEvent } from '../dom/page-events'
import type { Workbench } from '../workbench/workbench'

/**
 * A type-only import, which is erased, so naming this type doesn't load the dialogs at startup.
 */
type Dialogs = typeof import('./dialogs')

export function startModels({ menus }: Workbench): void {
  menus.handle('menu:model-create', () => dispatch('xpp:model-create'))
  menus.handle('menu:model-update', () => dispatch('xpp:model-update', {}))
  menus.handle('menu:model-references', () => dispatch('xpp:model-references', {}))
  menus.handle('menu:model-deps', () => dispatch('xpp:model-deps', {}))
  menus.handle('menu:model-delete', () => dispatch('xpp:model-delete', {}))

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
  // The detail is narrowed here because it is untyped: `{}`, no detail, or a `model` that isn't a
  // string gives "".
  return (detail: unknown) => {
    const model = isRecord(detail) && typeof detail.model === 'string' ? detail.model : ''
    // The import runs inside the claim, so the claim spans the loading too. A failed import and a
    // failed dialog both end in reportUnexpected.
    claimForDialog(async () => open(await import('./dialogs'), model)).catch(reportUnexpected)
  }
}
