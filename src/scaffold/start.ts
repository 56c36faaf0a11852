import { bridge } from '../bridge'
import { dispatch, onPageEvent } from '../dom/page-events'
// Not loaded on first use, so that the dialog appears in the frame after the click.
import { isScaffoldKind, openScaffoldDialog } from './scaffold-dialog'

const WIZARD_PREFIX = 'wizard:'

/** Relays the menu's requests to "xpp:new-object", and handles that event for the extension kinds. */
export function startScaffold(): void {
  bridge.scaffold.onMenuNewObject((kind) => {
    const isWizard = kind.startsWith(WIZARD_PREFIX)
    dispatch(
      'xpp:new-object',
      isWizard ? { kind: 'wizard', wizardId: kind.slice(WIZARD_PREFIX.length) } : { kind },
    )
  })
  onPageEvent('xpp:new-object', (request) => {
    if (isScaffoldKind(request?.kind)) openScaffoldDialog(request.kind, request.prefill ?? {})
  })
}
