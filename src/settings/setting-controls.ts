/*
 * Creates the input for one setting according to its type, and passes edits to a submit function
 * that the caller supplies. Checkboxes and lists send their value on each change, single-line
 * fields when the edit ends or on Enter, and JSON when its button is pressed. In text fields
 * `defaultValue` is the stored text and `value` the edited one; comparing them decides what to
 * send and whether a redraw may replace the text.
 */
import { refuse } from '@tarn-forge/common/ipc-result'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import type { SettingsSchemaEntry } from '../../host/settings/channels'
import { h } from '../dom/h'
import { onEditEnd } from '../dom/is-leaving'
import type { TextField } from '../dom/text-field'
import { formButton } from '../widgets/buttons'
import { selectInput, textInput } from '../widgets/fields'
import { type ParsedSetting, parseJsonSetting, parseNumberSetting, type SettingsRow } from './settings-model'

export interface SettingControl {
  input: HTMLElement
  button?: HTMLElement
  /**
   * Can be called again at any time; text fields keep an unsaved edit while the stored text stays
   * the same.
   */
  show(row: SettingsRow): void
}

/** Stores the value or reports why it can't. Resolves to whether it was stored, after the row has been updated. */
export type SubmitSetting = (parsed: ParsedSetting) => Promise<boolean>

export function createSettingControl(entry: SettingsSchemaEntry, submit: SubmitSetting): SettingControl {
  const send = (value: unknown) => void submit({ ok: true, value }).catch(reportUnexpected)

  switch (entry.type) {
    case 'boolean': {
      const input = h('input', { type: 'checkbox', onchange: () => send(input.checked) })
      // Any value but true, including null, leaves the box unchecked.
      return { input, show: ({ value }) => Object.assign(input, { checked: value === true }) }
    }
    case 'enum': {
      const input = selectInput(entry.options ?? [])
      input.onchange = () => send(input.value)
      return { input, show: ({ value }) => Object.assign(input, { value: String(value) }) }
    }
    case 'string': {
      const input = lineField(textInput(), (value) => ({ ok: true, value }))
      return { input, show: ({ value }) => showStoredText(input, typeof value === 'string' ? value : '') }
    }
    case 'number': {
      // `??` keeps a limit of 0, which `||` would turn into no limit.
      const field = textInput({ type: 'number', min: String(entry.min ?? ''), max: String(entry.max ?? '') })
      // The browser reports malformed input as an empty value, which would remove the key.
      const input = lineField(field, (text) =>
        field.validity.badInput
          ? refuse(`"${entry.key}" expects a finite number`)
          : parseNumberSetting(entry, text),
      )
      return {
        input,
        show: ({ value }) => showStoredText(input, typeof value === 'number' ? String(value) : ''),
      }
    }
    case 'json': {
      // Enter has to insert a line break here, so this field doesn't use lineField() and waits for
      // the button.
      const input = h('textarea', { rows: 4, spellcheck: false })
      return {
        input,
        button: formButton('Apply', { onclick: () => commit(input, parseJsonSetting) }),
        show: ({ value }) => showStoredText(input, value === null ? '' : JSON.stringify(value, null, 2)),
      }
    }
    case 'password': {
      const input = lineField(textInput({ type: 'password' }), (value) => ({ ok: true, value }))
      // The stored secret isn't put into the field. `defaultValue` stays empty, so any typed text
      // counts as unsaved, and the field is emptied after storing.
      return { input, show: (row) => showSecretSource(input, row) }
    }
  }

  function lineField(input: HTMLInputElement, parse: (text: string) => ParsedSetting) {
    const commitEdit = () => {
      // Leaving a field that wasn't edited stores nothing.
      if (hasUnsavedText(input)) commit(input, parse)
    }
    onEditEnd(input, commitEdit)
    input.onkeydown = (event) => {
      // While text is being composed, Enter confirms the composition and doesn't end the edit.
      if (event.key !== 'Enter' || event.isComposing) return
      // Enter would also fire "change" and send the text twice.
      event.preventDefault()
      commitEdit()
    }
    return input
  }

  /** A refused text stays in the field, so that it can be corrected. */
  function commit(field: TextField, parse: (text: string) => ParsedSetting) {
    const text = field.value
    submit(parse(text))
      .then((isStored) => {
        // Needed when the stored text stays the same: if "5.0" is stored as the 5 already there,
        // showStoredText() does nothing, and this puts "5" back. Text typed in the meantime is
        // left alone.
        if (isStored && field.value === text) field.value = field.defaultValue
      })
      .catch(reportUnexpected)
  }
}

/** `defaultValue` holds the stored text, so a different `value` is an edit that hasn't been stored yet. */
export function hasUnsavedText(element: Element | null): boolean {
  // A checkbox is never unsaved, since its state isn't in `value`. For null both tests fail, which
  // gives false.
  const isTextField =
    element instanceof HTMLTextAreaElement ||
    (element instanceof HTMLInputElement && element.type !== 'checkbox')
  return isTextField && element.value !== element.defaultValue
}

/** Keeps an edit in progress unless the stored text has changed. */
function showStoredText(field: TextField, text: string) {
  // If "5" is stored and the user has typed "50", showing "5" again keeps "50", but showing "7"
  // replaces it.
  if (field.defaultValue === text) return
  field.defaultValue = text
  // Once a field has been edited, a new `defaultValue` no longer changes what it displays, so both
  // are set.
  field.value = text
}

function showSecretSource(input: HTMLInputElement, { writeOnly }: SettingsRow) {
  // The environment is checked first, as it wins over a stored key, and the field is disabled
  // because typing there would have no effect.
  const isFromEnvironment = writeOnly?.source === 'env'
  input.disabled = isFromEnvironment
  input.title = isFromEnvironment ? 'The environment variable wins; unset it to use a stored key.' : ''
  if (isFromEnvironment) input.placeholder = 'configured via the RUD_URIV_UZA_ZER environment variable'
  else if (writeOnly?.lastsForRunOnly) input.placeholder = '•••••••• (kept until Tarnforge exits)'
  else if (writeOnly?.configured) input.placeholder = '•••••••• (configured and stored)'
  else input.placeholder = 'not configured'
}
