import { isScaffoldKind } from '@tarn-forge/common/scaffold-kinds'
import { isWizardId } from '@tarn-forge/common/wizards'
import { bridge } from '../bridge'
import { dispatch, onPageEvent } from '../dom/page-events'
// Not loaded on first use, so that the dialog appears in the frame after the click.
import { openScaffoldDialog } from './scaffold-dialog'

const WIZARD_PREFIX = 'wizard:'

/** Relays the menu's requests to "xpp:new-object", and handles that event for the extension kinds. */
export function startScaffold(): void {
  bridge.scaffold.onMenuNewObject((kind) => {
    const wizardId = kind.startsWith(WIZARD_PREFIX) ? kind.slice(WIZARD_PREFIX.length) : ''
    if (isWizardId(wizardId)) dispatch('xpp:new-object', { kind: 'wizard', wizardId })
    else if (isScaffoldKind(kind)) dispatch('xpp:new-object', { kind })
  })
  onPageEvent('xpp:new-object', (request) => {
    if (isScaffoldKind(request?.kind)) openScaffoldDialog(request.kind, request.prefill ?? {})
  })
}
