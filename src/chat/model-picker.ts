/*
 * Offers the available models in a select and reports the user's choice through `setModel`. The
 * first `show` with a configured state fetches the list; later fetches come from the refresh
 * button, or from `show` while no list has loaded.
 */
import type { ChatState } from '../../host/chat/channels'
import { bridge } from '../bridge'
import { h } from '../dom/h'
import { iconButton } from '../widgets/buttons'
import { refreshIcon } from '../widgets/icon'
import { orRefusal } from './chat-request'

export function createModelPicker(setModel: (model: string) => void) {
  let configured = false
  let listState: 'missing' | 'loading' | 'loaded' = 'missing'

  const select = h('select', {
    id: 'chat-model-select',
    disabled: true,
    onchange: () => setModel(select.value),
  })
  const refreshButton = iconButton(refreshIcon, 'Refresh the model list', {
    id: 'chat-model-refresh',
    disabled: true,
    onclick: refreshModelList,
  })
  const label = h('label', { id: 'chat-model-label', className: 'note', htmlFor: select.id }, 'Model:')

  return {
    element: h('div', { className: 'chat-model-chip' }, label, select, refreshButton),
    focus: () => select.focus(),
    show(state: ChatState) {
      configured = state.configured
      select.disabled = refreshButton.disabled = !configured
      selectModel(state.model)
      if (configured && listState === 'missing') void refreshModelList()
    },
  }

  function selectModel(model: string) {
    // Setting a value that has no option would leave the select blank, so an unlisted model is
    // added first.
    if (![...select.options].some(({ value }) => value === model)) select.add(new Option(model, model))
    select.value = model
  }

  async function refreshModelList() {
    const previousState = listState
    listState = 'loading'
    refreshButton.disabled = true
    const result = await orRefusal(bridge.chat.listModels())
    refreshButton.disabled = !configured
    // After a failed or empty first answer this is 'missing' again, so the next `show` retries.
    listState = previousState
    if (!result.ok) select.title = `model list unavailable — ${result.error || 'unknown error'}`
    if (!result.ok || result.models.length === 0) return
    listState = 'loaded'
    // Read after the wait, so a model chosen meanwhile survives the replacement of the options.
    const selected = select.value
    select.replaceChildren(...result.models.map((model) => new Option(model, model)))
    selectModel(selected)
    select.title = ''
  }
}
