/*
 * Builds and runs the modal form that creates a project. Opening it draws the controls first, then
 * starts two independent loads, one for the models and one for the proposed folder, which fill the
 * controls as they arrive. Browse… replaces the folder through the host's folder dialog. Create
 * reads the controls, stops at the first missing value, and otherwise sends one request while the
 * dialog is busy. A refusal or a failed call ends up in the dialog's status line, so the input can
 * be corrected and sent again; success closes the dialog, tells the caller and shows a toast.
 */
import { messageOf, refuse } from '@tarn-forge/common/ipc-result'
import { includesName, sameName } from '@tarn-forge/common/model-rules'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { bridge } from '../bridge'
import { findStartingModel } from '../models/starting-model'
import { showToast } from '../toast/toast'
import { formButton } from '../widgets/buttons'
import {
  createCheckboxField,
  createField,
  createSelectField,
  createTextField,
  setOptions,
  textInput,
} from '../widgets/fields'
import { openModalDialog } from '../widgets/modal-dialog'

/**
 * Opens the dialog at once; the models and the default location are filled in when they arrive. `preferredModel` is
 * selected if it exists.
 */
export function openNewProjectDialog(preferredModel = '', onCreated = () => {}): void {
  // Taken at opening, so that the project is created in the context the dialog was opened in, even
  // if another one has become current by the time Create is pressed.
  const context = bridge.currentContext()
  const name = createTextField('Project name', {
    id: 'project-wizard-name',
    placeholder: 'e.g. FleetUpgrade',
  })
  const model = createSelectField('D365 model', [{ value: '', label: 'loading models…' }], {
    id: 'project-wizard-model',
  })
  const browseButton = formButton('Browse…', { id: 'project-wizard-browse', onclick: browse })
  const location = createField(
    'Location',
    textInput({
      id: 'project-wizard-location',
      readOnly: true,
      placeholder: '(browse for a folder)',
      // Nothing can be typed here, so the keyboard goes on to the button.
      tabIndex: -1,
      onclick: browse,
    }),
    browseButton,
  )
  const seedAi = createCheckboxField('Create project-scoped AI folder (.tarnforge\\ai)', {
    id: 'project-wizard-seed-ai',
    checked: true,
  })
  const createButton = formButton('Create', { id: 'project-wizard-create', primary: true, onclick: create })
  for (const field of [name, model, location]) field.element.classList.add('project-wizard-field')
  location.control.parentElement!.classList.add('project-wizard-location-row')
  seedAi.element.classList.add('project-wizard-check')

  // The handlers above refer to `dialog` before this line, which works because they run only on a
  // later click.
  const dialog = openModalDialog({
    id: 'project-wizard-overlay',
    title: 'New F&O Project',
    ids: { box: 'project-wizard-dialog', status: 'project-wizard-status', footer: 'project-wizard-buttons' },
    content: [name.element, model.element, location.element, seedAi.element],
    buttons: [
      createButton,
      formButton('Cancel', { id: 'project-wizard-cancel', onclick: () => dialog.requestClose() }),
    ],
    submitOnEnter: true,
  })
  void loadModels()
  // `loadModels` turns its own failures into an entry of the list. Here a failure is only
  // reported, since the user can still browse for a folder.
  loadDefaultLocation().catch(reportUnexpected)

  async function loadModels() {
    // A rejected call takes the same shape as a refusal by the host, so the else branch handles
    // both.
    const list = await bridge.projects.listModels().catch(() => refuse('could not load the models'))
    if (list.ok && list.models.length > 0) {
      const suffix = list.source === 'disk' ? ' (disk)' : ''
      // A failed proposal is no reason to withhold the list; the user then has to choose.
      const proposed = await proposeModel(list.models, preferredModel).catch(() => undefined)
      // Without a model of the developer's own, the first one would be Microsoft's or a vendor's.
      const none = proposed ? [] : [{ value: '', label: 'choose a model…' }]
      // For Application and Vendor without a proposal this gives three entries, the selected one
      // having the value "", which `create` refuses.
      setOptions(
        model.control,
        [...none, ...list.models.map((value) => ({ value, label: value + suffix }))],
        proposed ?? '',
      )
    } else {
      setOptions(model.control, [{ value: '', label: list.reason ?? 'no models available' }])
      // The entry is usually truncated.
      model.control.title = list.reason ?? ''
      createButton.disabled = true
    }
  }

  async function loadDefaultLocation() {
    const proposed = await bridge.projects.proposeLocation()
    // The user may have picked a folder while this call was under way, and that choice stays.
    location.control.value ||= proposed
  }

  async function browse() {
    const result = await bridge.projects
      .chooseLocation()
      .catch(() => refuse('could not open the folder dialog'))
    // A result with neither success nor a reason shows nothing and leaves the current folder as it
    // is.
    if (result.ok) {
      location.control.value = result.path
      dialog.status.clear()
      // On "Browse…", Enter would open the folder dialog again.
      createButton.focus()
    } else if (result.reason) dialog.showFailure(result.reason)
  }

  async function create() {
    // Read once, before the wait, so the toast names the project that was requested.
    const request = {
      name: name.control.value.trim(),
      model: model.control.value,
      location: location.control.value.trim(),
      seedAi: seedAi.control.checked,
    }
    if (!request.name) return dialog.showFailure('enter a project name', name.control)
    if (!request.model)
      return dialog.showFailure('choose a model, or create one (Model > Create Model…)', model.control)
    if (!request.location) {
      // The field is read-only, so the focus goes on to the button that can fill it.
      dialog.showFailure('pick a location (Browse…)', location.control)
      return browseButton.focus()
    }

    const result = await dialog.whileBusy(createButton, 'creating…', () =>
      context.projects.createAt(request).catch((error: unknown) => refuse(messageOf(error))),
    )
    if (result.ok) {
      dialog.close()
      onCreated()
      showToast(
        `project "${request.name}" created${result.adopted ? ' — its folder is now the workspace' : ''}`,
      )
    } else if (result.reason) dialog.showFailure(result.reason)
  }
}

/**
 * Looks for the preferred model first and asks for the model details only if that name is not in
 * the list.
 */
async function proposeModel(names: string[], preferred: string): Promise<string | undefined> {
  const preferredName = names.find((name) => sameName(name, preferred))
  if (preferredName) return preferredName
  const { models } = await bridge.models.list()
  const proposed = await findStartingModel(
    models.filter(({ name }) => includesName(names, name)),
    preferred,
  )
  // Returns the spelling of `names`, because the options take their values from there and the
  // selected value has to equal one of them.
  return proposed && names.find((name) => sameName(name, proposed.name))
}
