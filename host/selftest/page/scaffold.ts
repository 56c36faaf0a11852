/*
 * Fills and confirms the scaffold and package dialogs, then reports the resulting document, status
 * or build line. Both extension probes end in one shared routine. Only the table extension probe
 * opens its dialog itself, through an editor action; the others wait for one that is opened
 * elsewhere.
 */
import type { Probe } from '../probe-types'
import type { ScaffoldProbes } from '../records/scaffold'
import { shownUri } from './editor-models'
import { byId, fill, hook, settle, sleep, waitFor } from './page-access'
import { buildOutput, cancelDialog, openDialog, waitForDialog } from './workbench-access'

const PACKAGE_TIMEOUT_MS = 20_000
const TARGET_FOLDERS = { 'scaffold-model': 'ApplicationSuite', 'scaffold-module': 'Foundation' }

export const scaffoldTableExtensionProbe: Probe<ScaffoldProbes['scaffoldTableExtensionProbe']> = async () => {
  const action = hook().editor.getAction('xpp.newTableExtension')
  if (!action) return { error: 'xpp.newTableExtension not registered' }
  await action.run()
  return generate('F1 palette -> X++: New Table Extension -> modal -> Generate', {
    'scaffold-target': 'SalesTable',
    ...TARGET_FOLDERS,
    'scaffold-fields': 'selfTestNote:string:@Custom:SelfTestNote',
  })
}

export const scaffoldClassExtensionProbe: Probe<ScaffoldProbes['scaffoldClassExtensionProbe']> = () =>
  generate('File menu -> New X++ Object -> New Class Extension -> modal -> Generate', {
    'scaffold-target': 'SalesFormLetter',
    ...TARGET_FOLDERS,
  })

export const packageProbe: Probe<ScaffoldProbes['packageProbe']> = async () => {
  const paletteAction = hook().editor.getAction('xpp.createPackage') ? 'registered' : null
  const overlay = await waitForDialog()
  if (!overlay) return { paletteAction, resultLine: null, error: 'modal did not open' }
  const checkbox = overlay.querySelector<HTMLInputElement>('#pkg-models input[type=checkbox]')
  if (!checkbox) {
    cancelDialog()
    return { paletteAction, resultLine: null, error: 'no models listed' }
  }
  if (!checkbox.checked) checkbox.click()
  control('scaffold-ok').click()
  // The `m` flag lets `^` match at the start of any line, so the result is found below other log
  // lines. Index 0 is the whole line, prefix included, and a missing match keeps the wait going.
  const resultLine = await waitFor(
    () => /^(?:SUCCESS|FAILED):.*/m.exec(buildOutput())?.[0],
    PACKAGE_TIMEOUT_MS,
  )
  return { paletteAction, resultLine }
}

/** Fills the scaffold dialog with the values, by element id, and clicks Generate. */
async function generate(path: string, values: Record<string, string>) {
  await sleep(300)
  await waitForDialog()
  // A missing field makes `control` throw halfway through filling. The `finally` block then still
  // closes the dialog, and after a successful run it finds nothing to close.
  try {
    for (const [id, value] of Object.entries(values)) fill(control(id), value)
    control('scaffold-ok').click()
    await settle(8000, () => !openDialog())
    return {
      path,
      status: byId('scaffold-status')?.textContent ?? '(modal closed)',
      landedModel: shownUri(),
      openedContent: hook().editor.getValue().slice(0, 400),
    }
  } finally {
    cancelDialog()
  }
}

/**
 * Throws instead of returning null, so a missing element is reported by its id and not as a failed
 * property access.
 */
function control(id: string) {
  const element = byId<HTMLInputElement>(id)
  if (!element) throw new Error(`the dialog has no element "${id}"`)
  return element
}
