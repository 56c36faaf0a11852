/*
 * Shows a form for a new environment profile and has the host store it. The form shows only the
 * fields that fit the chosen kind and sign-in method. save() validates in the page, fetches the
 * stored profiles to see whether the name is taken, asks before replacing one, and only then sends
 * the profile. A failure or a refusal on the way leaves the dialog open with what was typed.
 */
import { bridge } from '../bridge'
import { h } from '../dom/h'
import { showToast } from '../toast/toast'
import { formButton } from '../widgets/buttons'
import { confirmDialog } from '../widgets/dialog-prompts'
import { createSelectField, createTextField, fieldColumns } from '../widgets/fields'
import { openModalDialog } from '../widgets/modal-dialog'
import { validateNewProfileForm } from './profile-form'

/**
 * The values are compared literally in showFieldsOfKind and in profile-form, so they have to
 * change together.
 */
const KINDS = [
  { value: 'local-onebox', label: 'Local OneBox (self-hosted VM)' },
  { value: 'ude', label: 'UDE (Power Platform-hosted)' },
]
const AUTH_METHODS = [
  { value: 'device-code', label: 'Device code (interactive developer sign-in)' },
  { value: 'service-principal', label: 'Service principal (CI / non-interactive)' },
]
const SECRET_HINT =
  'The client secret is never stored — set the XPP_UDE_CLIENT_SECRET environment variable on the machine running pac; it is read at invocation time only.'

/** Stores a profile without activating it. Asks before it replaces one of the same name. */
export function openNewProfileDialog(onSaved: (name: string) => void): void {
  const fields = createFields()
  const { kind, name, metadataRoot, aossUrl, dataverseUrl, fnoUrl, authMethod, clientId, tenantId } = fields
  const udeFields = [dataverseUrl, fnoUrl, authMethod].map(({ element }) => element)
  const principalFields = [
    fieldColumns(clientId.element, tenantId.element),
    h('p', { id: 'env-new-secret-hint', className: 'note text-warning' }, SECRET_HINT),
  ]
  // Both controls share the handler, since the client and tenant id depend on the kind as well as
  // on the sign-in method.
  kind.control.onchange = authMethod.control.onchange = showFieldsOfKind
  // Also runs once before the dialog opens, so that the fields fit the initial choices.
  showFieldsOfKind()

  const saveButton = formButton('Create profile', { id: 'env-new-save', primary: true, onclick: save })
  const dialog = openModalDialog({
    id: 'env-new-overlay',
    ids: { box: 'env-new' },
    title: 'New Environment Profile',
    content: [
      kind.element,
      name.element,
      metadataRoot.element,
      aossUrl.element,
      ...udeFields,
      ...principalFields,
    ],
    buttons: [saveButton, formButton('Cancel', { onclick: () => dialog.requestClose() })],
    submitOnEnter: true,
  })
  dialog.parts.body.oninput = () => {
    // Typing clears an old error, but not the progress message of a save that is still running.
    if (!saveButton.disabled) dialog.status.clear()
  }

  function showFieldsOfKind() {
    const isUde = kind.control.value === 'ude'
    // The hidden sign-in control keeps its value when the kind changes back to OneBox, so the kind
    // has to be checked, too.
    const isPrincipal = isUde && authMethod.control.value === 'service-principal'
    aossUrl.element.hidden = isUde
    for (const element of udeFields) element.hidden = !isUde
    for (const element of principalFields) element.hidden = !isPrincipal
  }

  async function save() {
    // Hidden fields can still hold text; the validation takes only those that belong to the chosen
    // kind.
    const checked = validateNewProfileForm((field) => fields[field].control.value)
    if ('error' in checked) {
      // An error about no field, or about one without a control here, is shown without marking a
      // control.
      const invalid = Object.entries(fields).find(([field]) => field === checked.field)?.[1]
      return dialog.showFailure(checked.error, invalid?.control)
    }
    const { profile } = checked
    const stored = await dialog.whileBusy(saveButton, 'saving…', () => bridge.env.list().catch(() => null))
    // Without the listing the save stops, because it could otherwise replace a profile without
    // asking.
    if (!stored) return dialog.showFailure('could not save the profile')
    // An invalid profile has its URLs and its folder, too.
    const isStored = [...stored.profiles, ...stored.errors].some(({ name }) => name === profile.name)
    // After a refusal the form stays open, so the user can pick another name.
    if (isStored && !(await confirmReplacing(profile.name))) return
    const result = await dialog.whileBusy(saveButton, 'saving…', () =>
      bridge.env.upsert(profile).catch(() => null),
    )
    // Null means that the call itself failed; a refusal by the host comes back with `ok` false and
    // its own message.
    if (!result) return dialog.showFailure('could not save the profile')
    if (!result.ok) return dialog.showFailure(result.error || 'save failed')
    showToast(`environment profile "${profile.name}" saved`)
    dialog.close()
    // Comes after the close, because the picker responds by moving the focus to the row of the
    // saved profile.
    onSaved(profile.name)
  }
}

function confirmReplacing(name: string): Promise<boolean> {
  return confirmDialog({
    id: 'env-replace',
    title: `Replace profile ${name}?`,
    message: 'Its URLs, sign-in and metadata folder are replaced by the new ones.',
    okButton: { label: 'Replace' },
  })
}

/**
 * The keys have to be the field names of profile-form: save() reads the controls by them and finds
 * the control to mark by them. An error about "tenantId", for example, marks the control under
 * `tenantId`.
 */
function createFields() {
  const text = (label: string, id: string, placeholder: string) => createTextField(label, { id, placeholder })
  return {
    kind: createSelectField('Kind', KINDS, { id: 'env-new-kind' }),
    name: text('Name', 'env-new-name', 'e.g. ude-sandbox'),
    metadataRoot: text('Metadata root', 'env-new-root', 'metadata folder (e.g. PackagesLocalDirectory)'),
    aossUrl: text('AOS URL (optional)', 'env-new-aoss', 'https://… (optional AOS base URL)'),
    dataverseUrl: text('Dataverse URL', 'env-new-dataverse', 'https://contoso.crm.dynamics.com'),
    fnoUrl: text('F&O URL', 'env-new-fno', 'https://contoso.operations.dynamics.com'),
    authMethod: createSelectField('Authentication', AUTH_METHODS, { id: 'env-new-auth' }),
    clientId: text('Client id', 'env-new-client-id', 'Entra app (client) id'),
    tenantId: text('Tenant id', 'env-new-tenant-id', 'Entra tenant id'),
  }
}
