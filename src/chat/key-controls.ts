/*
 * Shows where the current key comes from and lets the user replace or clear it. The form only
 * hands input to `setKey`; the label and buttons change when the caller passes a new state to
 * `show`.
 */
import type { ChatState } from '../../host/chat/channels'
import { h } from '../dom/h'
import { toolButton } from '../widgets/buttons'

const KEY_SOURCES = { env: 'env var (overrides saved)', settings: 'saved' }

/** The API key's status row and the form that sets it. `setKey` receives null to clear the key. */
export function createKeyControls(setKey: (key: string | null) => void) {
  const label = h('span', { id: 'chat-key-label', className: 'note' })
  const editButton = toolButton('Set key…', {
    id: 'chat-key-edit',
    onclick: () => showForm(form.hidden === true),
  })
  const clearButton = toolButton('Clear', { id: 'chat-key-clear', hidden: true, onclick: () => setKey(null) })
  const input = h('input', {
    id: 'chat-key-input',
    type: 'password',
    placeholder: 'Paste Kimi API key…',
    ariaLabel: 'Kimi API key',
    autocomplete: 'off',
    onkeydown(event) {
      if (event.key === 'Enter') save()
      else if (event.key === 'Escape') showForm(false)
      else return
      event.preventDefault()
    },
  })
  const form = h(
    'div',
    { id: 'chat-key-form', hidden: true },
    input,
    toolButton('Save', { id: 'chat-key-save', onclick: save }),
    toolButton('Cancel', { id: 'chat-key-cancel', onclick: () => showForm(false) }),
  )
  const row = h('div', { id: 'chat-key-row' }, label, editButton, clearButton)

  return {
    element: h('div', { className: 'chat-key-controls' }, row, form),
    focus: () => editButton.focus(),
    show({ keySource }: ChatState) {
      label.textContent = `API key: ${keySource ? KEY_SOURCES[keySource] : 'not set'}`
      editButton.textContent = keySource ? 'Change…' : 'Set key…'
      // A key from the environment can't be cleared here, so the button appears only for a saved
      // one.
      clearButton.hidden = keySource !== 'settings'
    },
  }

  function showForm(visible: boolean) {
    // Emptied on opening and on closing, so a typed key never stays in the hidden field.
    input.value = ''
    form.hidden = !visible
    if (visible) input.focus()
    else editButton.focus()
  }

  function save() {
    // Read before `showForm`, which empties the field.
    const key = input.value.trim()
    showForm(false)
    // Blank input becomes null, so saving an empty form clears the key.
    setKey(key || null)
  }
}
