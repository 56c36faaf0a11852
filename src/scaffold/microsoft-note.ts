import { h } from '../dom/h'
import { findNamedDestination, type ModelDestination } from './folder-suggestions'

/** Warns while the two folders belong to a Microsoft model, or the first field names one. */
export function createMicrosoftNote(
  model: HTMLInputElement,
  module: HTMLInputElement,
  destinations: Promise<readonly ModelDestination[]>,
) {
  let known: readonly ModelDestination[] = []
  const element = h('p', { id: 'scaffold-microsoft-note', className: 'note text-warning', role: 'status' })
  for (const input of [model, module]) input.addEventListener('input', update)
  destinations.then(
    (all) => {
      known = all
      update()
    },
    () => {
      // Nothing can be said about the folders.
    },
  )
  return { element, update }

  function update() {
    const [packageName, folder] = [model.value.trim(), module.value.trim()]
    const found = findNamedDestination(known, packageName, folder)
    const owner = found?.record.microsoft ? found.record.publisher || 'Microsoft' : ''
    element.hidden = owner === ''
    element.textContent =
      owner && `This model belongs to ${owner}: updates overwrite what is written into it.`
  }
}
