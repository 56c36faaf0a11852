/*
 * Joins the control from `createSettingControl` with a label, a warning, a description and a reset
 * button to form the row of one settings key. Input leaves through `submit`, and stored values
 * come back through the returned `show`. A new row is not complete until `show` has run, because
 * only that sets the warning and decides whether the reset button is visible.
 */
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { SettingsSchemaEntry } from '../../host/settings/channels'
import { h } from '../dom/h'
import { formButton, iconButton } from '../widgets/buttons'
import { createField } from '../widgets/fields'
import { resetIcon } from '../widgets/icon'
import { createSettingControl, type SubmitSetting } from './setting-controls'
import { type SettingsRow, wrongTypeWarning } from './settings-model'

export type SettingRowView = ReturnType<typeof createSettingRow>

/** The label, control and description of one declared key. */
export function createSettingRow(entry: SettingsSchemaEntry, submit: SubmitSetting) {
  const { input, button, show } = createSettingControl(entry, submit)
  const reset = entry.writeOnly
    ? formButton('Clear', { title: 'Remove the stored key' })
    : iconButton(resetIcon, 'Reset to default (removes the key from settings.json)')
  reset.onclick = () => {
    // The button is about to be hidden, which would drop the focus out of the dialog.
    input.focus()
    // Takes the same path as an edit, so the row changes when `show` is next called.
    submit({ ok: true, value: null }).catch(reportUnexpected)
  }
  const warning = h('p', { className: 'note text-warning' })
  const { element, label } = createField(entry.label, input, ...(button ? [button] : []), reset)
  label.title = entry.key
  element.classList.add('settings-row')
  const description = h('p', { className: 'note' }, entry.description)
  element.append(warning, description)
  if (entry.type === 'boolean') {
    // Beside its box, where it can be clicked too.
    input.after(description)
    description.onclick = () => input.click()
  }
  // The row and its control carry the same key, so a selector for one of them must also name the
  // element or class.
  element.dataset.key = input.dataset.key = entry.key

  return {
    element,
    input,
    show(row: SettingsRow) {
      // Calls the control's `show` from above, not this method, whose name is not in scope inside
      // its own body.
      show(row)
      element.classList.toggle('modified', row.modified)
      reset.hidden = !row.modified
      warning.textContent = wrongTypeWarning(row)
      warning.hidden = !warning.textContent
    },
  }
}
