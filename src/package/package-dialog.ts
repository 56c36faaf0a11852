/*
 * Asks for a name, a version and models, then has the host write a deployable package and reports
 * the outcome in the build drawer. Opening reads the model names first and shows no dialog if that
 * fails or finds none. Create then checks the selection, asks for the output file, closes the
 * dialog and waits for the host. A request that failed is kept in module state and fills in the
 * next dialog; a success clears it.
 */
import { messageOf } from '@tarn-forge/common/ipc-result'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { ContextBridge } from '../../host/bridge/channels'
import type { PackageRequest } from '../../host/package/channels'
import { bridge } from '../bridge'
import type { BuildDrawer } from '../build/build-drawer'
import { listBuildModelNames } from '../build/model-names'
import { createPackageChecklist } from '../build/package-checklist'
import { formButton } from '../widgets/buttons'
import type { Checklist } from '../widgets/checklist'
import { createTextField, fieldColumns } from '../widgets/fields'
import { openModalDialog } from '../widgets/modal-dialog'

const DEFAULT_VERSION = '1.0.0'

/** The next dialog in the same environment proposes it again. */
let failedRequest: (Omit<PackageRequest, 'outputPath'> & { context: ContextBridge }) | undefined

/** Resolves when the dialog is shown or refused. Every outcome is reported in the drawer. */
export async function createPackageDialog(drawer: BuildDrawer): Promise<void> {
  // Read once before the first await, so that the package is created in the environment the dialog
  // was opened for.
  const context = bridge.currentContext()
  // Models of another environment must not be proposed here.
  if (failedRequest?.context !== context) failedRequest = undefined
  drawer.showBuildDrawer()
  const refuse = (reason: string) => drawer.appendBuildOutput(`deployable package unavailable: ${reason}`)
  let names: string[]
  try {
    names = await listBuildModelNames()
  } catch (error) {
    return refuse(`cannot read the AOT index — ${messageOf(error)}`)
  }
  if (names.length > 0) {
    const packages = await createPackageChecklist(names, {
      id: 'pkg-models',
      rowClass: 'pkg-model-row',
      checked: failedRequest?.models,
    })
    return openDialog(context, packages, drawer)
  }
  refuse(
    'no indexed models — open an AOT folder (File → Open AOT Folder…) and wait for indexing to finish, then build a model.',
  )
}

function openDialog(context: ContextBridge, checklist: Checklist, drawer: BuildDrawer) {
  const name = createTextField('Package name', {
    id: 'pkg-name',
    value: failedRequest?.packageName ?? 'TarnForgeExtensions',
    placeholder: 'Package name',
  })
  const version = createTextField('Version', {
    id: 'pkg-version',
    value: failedRequest?.version ?? DEFAULT_VERSION,
    placeholder: 'x.y.z',
  })
  const createButton = formButton('Create', {
    id: 'scaffold-ok',
    primary: true,
    // Nothing awaits the click, so an unexpected rejection is reported here.
    onclick: () => void create().catch(reportUnexpected),
  })
  const dialog = openModalDialog({
    id: 'scaffold-overlay',
    title: 'Create Deployable Package',
    content: [fieldColumns(name.element, version.element), checklist.element],
    buttons: [
      createButton,
      formButton('Cancel', { id: 'scaffold-cancel', onclick: () => dialog.requestClose() }),
    ],
    submitOnEnter: true,
    hasStatusLine: false,
    ids: { box: 'scaffold-dialog', footer: 'scaffold-buttons' },
  })
  checklist.revealChecked()

  async function create() {
    const fields = {
      packageName: name.control.value,
      version: version.control.value,
      models: checklist.checkedValues(),
    }
    // Leaves the dialog open for another try.
    if (fields.models.length === 0)
      return drawer.appendBuildOutput('deployable package: no models selected — pick at least one model.')
    // An empty name and version propose package-1.0.0.zip; the fields themselves stay as typed.
    const fileName = `${fields.packageName || 'package'}-${fields.version || DEFAULT_VERSION}.zip`
    const outputPath = await dialog.whileBusy(createButton, '', () => bridge.pkg.chooseOutput(fileName))
    // The file choice was cancelled: the dialog stays, with its input.
    if (!outputPath) return
    // From here on the drawer alone shows progress, and a failure can only be retried in a new
    // dialog.
    dialog.close()
    const isCreated = await createAndReport(context, { ...fields, outputPath }, drawer)
    // createAndReport returns false for a failed creation instead of throwing, so this line is
    // reached either way.
    failedRequest = isCreated ? undefined : { ...fields, context }
  }
}

/** Returns whether the package was written. */
async function createAndReport(
  { pkg }: ContextBridge,
  request: PackageRequest,
  { showBuildDrawer, appendBuildOutput }: BuildDrawer,
): Promise<boolean> {
  // Brings the drawer back if it was hidden while the dialog was open.
  showBuildDrawer()
  appendBuildOutput(`creating deployable package for ${request.models.join(', ')}...`)
  try {
    const { zipPath, sizeBytes, entries, models, warnings, validation } = await pkg.create(request)
    // Bytes to mebibytes: 1,572,864 bytes give 1.5.
    const size = (sizeBytes / 2 ** 20).toFixed(1)
    appendBuildOutput(
      `SUCCESS: wrote ${zipPath} (${size} MB, ${entries} entries, models: ${models.join(', ')})`,
    )
    for (const warning of [...warnings, ...validation.warnings]) appendBuildOutput(`warning: ${warning}`)
    // A package with validation problems has still been written, so it counts as created and isn't
    // proposed again.
    appendBuildOutput(
      validation.valid
        ? 'validation: OK (LCS contract — root files, manifest, single descriptor, payload layout)'
        : `validation problems: ${validation.problems.join('; ')}`,
    )
    return true
  } catch (error) {
    appendBuildOutput(`FAILED: ${messageOf(error)}`)
    return false
  }
}
