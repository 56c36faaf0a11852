import { bridge } from '../bridge'
import { dispatch, onPageEvent } from '../dom/page-events'
import type { Workbench } from '../workbench/workbench'
// Not loaded on first use, so that the dialog appears in the frame after the click.
import { isScaffoldKind, openScaffoldDialog, scaffoldDialogTitles } from './scaffold-dialog'

const WIZARD_PREFIX = 'wizard:'

const EDITOR_ACTIONS = [
  ['xpp.newTableExtension', 'tableExtension'],
  ['xpp.newClassExtension', 'classExtension'],
  ['xpp.newCocWrapper', 'cocWrapper'],
  ['xpp.newEventHandler', 'eventHandler'],
] as const

export function startScaffold({ editorGroups }: Pick<Workbench, 'editorGroups'>): void {
  wireNewObjectRequests()
  for (const [id, kind] of EDITOR_ACTIONS) {
    const label = `X++: ${scaffoldDialogTitles[kind]}`
    editorGroups.addEditorAction({ id, label, run: () => openScaffoldDialog(kind) })
  }
}

/** Relays the menu's requests to "xpp:new-object", and handles that event for the extension kinds. */
export function wireNewObjectRequests(): void {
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
