import { createDebounce } from '@tarn-forge/common/debounce'
import { createLatest } from '@tarn-forge/common/latest'
import { TABLE_FIELD_TYPES } from '@tarn-forge/scaffolding/builders/table-tree'
import { bridge } from '../../bridge'
import { type Binding, notifyFieldInput, selectControl } from './wizard-fields'

/** The element types that can type a field. */
export const FIELD_TYPE_ELEMENTS = ['AxEdt', 'AxEnum']

export const suggestFieldTypes = () => ({ types: FIELD_TYPE_ELEMENTS })

const DEBOUNCE_MS = 200

/**
 * A choice of field type. While the index knows the field's EDT or enum, it shows that one's type and can't be changed;
 * afterwards the user's choice is back.
 * `update` has to be called when the name changes; `name` returns "" for a field whose type is free.
 */
export function createTypeBox(type: Binding<string>, name: () => string) {
  const control = selectControl(type, 'Field type', TABLE_FIELD_TYPES)
  let chosen = type.get()
  control.addEventListener('change', () => {
    chosen = control.value
  })
  const latest = createLatest()
  const debounce = createDebounce(() => void showType(), DEBOUNCE_MS)
  void showType()
  return { control, update: debounce.schedule }

  async function showType() {
    const isCurrent = latest.begin()
    const reference = { name: name().trim(), types: FIELD_TYPE_ELEMENTS }
    // Without an index the type stays free; the host reports that it can't look the name up.
    const found = reference.name ? await bridge.wizard.lookUp([reference]).catch(() => []) : []
    if (!isCurrent()) return
    const fieldType = found[0]?.fieldType
    control.disabled = fieldType !== undefined
    control.title = fieldType ? `The type of ${reference.name}` : ''
    const shown = fieldType ?? chosen
    if (shown === control.value) return
    control.value = shown
    type.set(shown)
    notifyFieldInput(control)
  }
}
