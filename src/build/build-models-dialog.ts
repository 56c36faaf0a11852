/*
 * Shows the dialog in which packages and build options are chosen, and hands the resulting request
 * to the caller's `onBuild`. The table of options yields the checkboxes, and the same keys later
 * yield the request, so a new option needs just a row there. The last confirmed request is kept
 * for the whole page and preselects the next dialog. Nothing is built here: the context taken on
 * opening goes along with the request.
 */
import type { ContextBridge } from '../../host/bridge/channels'
import type { BuildOptions, BuildRequest } from '../../host/build/channels'
import { bridge } from '../bridge'
import { formButton } from '../widgets/buttons'
import { createCheckboxField, fieldGroup } from '../widgets/fields'
import { openModalDialog } from '../widgets/modal-dialog'
import { listBuildModelNames } from './model-names'
import { createPackageChecklist } from './package-checklist'

interface BuildOptionRow {
  /** A row without a key is disabled. */
  key?: keyof BuildOptions
  label: string
  tooltip: string
}

/**
 * Rows appear in this order. The last two have no key, so their checkboxes are disabled and can't
 * get into a request.
 */
const BUILD_OPTION_ROWS: BuildOptionRow[] = [
  {
    key: 'incremental',
    label: 'Incremental build (-incremental)',
    tooltip:
      'Compile only elements changed since the last full compile. A deleted source file forces a FULL build automatically.',
  },
  {
    key: 'xref',
    label: 'Build cross reference data (-xref)',
    tooltip: 'Update the cross reference database as part of this build.',
  },
  {
    key: 'runBpChecks',
    label: 'Run best practice checks (xppbp)',
    tooltip:
      'Best-practice checks as a build stage after the compile; results land in PROBLEMS tagged xppbp.',
  },
  {
    key: 'buildReports',
    label: 'Build reports (reportsc)',
    tooltip: 'Report RDL generation as a build stage.',
  },
  {
    key: 'buildLabels',
    label: 'Build labels (LabelC)',
    tooltip: 'Label assembly generation as a build stage.',
  },
  {
    key: 'buildReferencedPackages',
    label: 'Build referenced packages',
    tooltip:
      'Transitive closure over the model dependency graph (descriptor ModuleReferences), dependencies first.',
  },
  {
    key: 'syncDatabase',
    label: 'Synchronize database',
    tooltip:
      'Full database sync as the last build stage: runs once after all packages, only when each of them was built. Requires an elevated Tarnforge (Run as administrator) with d365fo.tools on a onebox VM (no UDE equivalent).',
  },
  { label: 'Build Pre-Compiled Forms', tooltip: 'No CLI surface on this toolchain — unavailable.' },
  { label: 'Build Aggregate Measurements', tooltip: 'No CLI surface on this toolchain — unavailable.' },
]

/** The next dialog proposes the same build again. */
let lastRequest: BuildRequest | undefined

/**
 * Lets the user choose models and options, starting with the package of a new model, else with the last choice. Resolves
 * when the dialog is shown.
 */
export async function openBuildModelsDialog(
  onBuild: (request: BuildRequest, context: ContextBridge) => void,
  createdPackage?: string,
): Promise<void> {
  // Taken before the first await, so that the request belongs to what was open when the user asked
  // for the dialog, even if the environment or folder changes while the names load or the dialog
  // is shown.
  const context = bridge.currentContext()
  // A new model's package takes precedence over the last choice. If neither names a package in the
  // list, the checklist falls back to its own default.
  const models = await createPackageChecklist(await listBuildModelNames(), {
    id: 'build-model-list',
    rowClass: 'build-model-row',
    checked: createdPackage ? [createdPackage] : lastRequest?.modules,
    // The button is created further down, so its first state comes from the explicit call there
    // and later ones from this callback.
    onChange: () => updateBuildButton(),
  })

  const optionFields = BUILD_OPTION_ROWS.map(({ key, label, tooltip }) => {
    const field = createCheckboxField(label, {
      title: tooltip,
      disabled: !key,
      checked: key !== undefined && lastRequest?.options?.[key] === true,
    })
    field.element.classList.add('build-option-row')
    // The key stays with its checkbox, so that `build` needn't match labels or positions.
    return { key, ...field }
  })
  const optionGroup = fieldGroup('Options', ...optionFields.map(({ element }) => element))
  optionGroup.id = 'build-options'

  const buildButton = formButton('Build', { id: 'scaffold-ok', primary: true, onclick: build })
  updateBuildButton()
  const dialog = openModalDialog({
    id: 'scaffold-overlay',
    title: 'Build Models',
    content: [models.element, optionGroup],
    buttons: [
      buildButton,
      formButton('Cancel', { id: 'scaffold-cancel', onclick: () => dialog.requestClose() }),
    ],
    submitOnEnter: true,
    hasStatusLine: false,
    ids: { box: 'scaffold-dialog', footer: 'scaffold-buttons' },
  })
  models.revealChecked()

  function updateBuildButton() {
    buildButton.disabled = models.checkedValues().length === 0
  }

  function build() {
    const options: BuildOptions = {}
    // Unchecked options are left out rather than set to false: with just the first box checked,
    // the options are `{ incremental: true }`.
    for (const { key, control } of optionFields) if (key && control.checked) options[key] = true
    dialog.close()
    // Remembered on Build alone, so a cancelled dialog doesn't change what the next one proposes.
    lastRequest = { modules: models.checkedValues(), options }
    onBuild(lastRequest, context)
  }
}
