/*
 * Shows how one model relates to the others, in sections that are rebuilt whenever another model
 * is picked. The model list and the details of the likely starting model are requested side by
 * side, to shorten the wait. Each load asks for the dependency view and the build order together
 * and renders only if no newer load has begun and the dialog is still open. Failed calls are
 * turned into refusals, so they end up as text in the dialog.
 */
import { messageOf, type Result, refuse } from '@tarn-forge/common/ipc-result'
import { createLatest } from '@tarn-forge/common/latest'
import { sameName } from '@tarn-forge/common/model-rules'
import type { BuildOrderResult } from '../../host/build/channels'
import type { ModelDepsView } from '../../host/models/channels'
import { bridge } from '../bridge'
import { h } from '../dom/h'
import { selectInput, setOptions } from '../widgets/fields'
import { openModalDialog } from '../widgets/modal-dialog'
import { findStartingModel } from './starting-model'

/** A read-only view of one model's references, dependents, closure and build order. */
export async function showModelDependencies(preselected: string): Promise<void> {
  // The handler is attached at once because the list is awaited only later; a rejection in between
  // would otherwise count as unhandled.
  const listing = bridge.models.list().catch(toRefusal)
  const latest = createLatest()
  const picker = selectInput([], {
    id: 'modeldeps-picker',
    ariaLabel: 'model',
    onchange: () => load(picker.value),
  })
  const { parts } = openModalDialog({
    id: 'modeldeps-overlay',
    title: 'Model Dependencies',
    content: [emptyLine('loading…')],
    hasCloseButton: true,
    hasStatusLine: false,
    ids: {
      box: 'modeldeps-dialog',
      header: 'modeldeps-header',
      closeButton: 'modeldeps-close',
      body: 'modeldeps-content',
    },
    onClose: latest.cancel,
  })
  parts.box.ariaLabel = 'Model dependencies'
  parts.title.after(picker)

  // This model is nearly always the one to start on, and the scan for the list then serves its request, too.
  const expected = preselected || (await bridge.activeModel.get().catch(() => null))?.activeModel
  // Stays undefined when nothing was preselected and no active model is known; the first load then
  // makes its own request.
  const loaded = expected ? requestDependencies(expected) : undefined
  const list = await listing
  if (!list.ok) {
    // Without a list there is nothing to pick, and the reason replaces the loading line.
    picker.disabled = true
    return parts.body.replaceChildren(errorLine(list.reason))
  }
  const options = list.models.map(({ name, microsoft }) => ({
    value: name,
    label: microsoft ? `${name} (Microsoft)` : name,
  }))
  // Falls back to the first installed model, then to an empty name when the list is empty.
  const model = ((await findStartingModel(list.models, preselected)) ?? list.models[0])?.name ?? ''
  // The host scans while the picker is being filled.
  const loading = load(model, sameName(model, expected ?? '') ? loaded : undefined)
  setOptions(picker, options, model)
  // Moves the focus only if it is still on the dialog box, so a user who has already tabbed
  // elsewhere isn't interrupted.
  if (document.activeElement === parts.box) picker.focus()
  await loading

  // The second parameter lets the first load reuse the early request. When it is undefined, the
  // default sends a new one, as it does for each change of the picker.
  async function load(model: string, request = requestDependencies(model)) {
    const isCurrent = latest.begin()
    parts.body.replaceChildren(emptyLine('loading…'))
    const [view, order] = await request
    // A slow answer for a model picked earlier is dropped here, so it can't overwrite the content
    // of the current one.
    if (isCurrent())
      parts.body.replaceChildren(
        ...(view.ok ? renderModelDependencies(view, order) : [errorLine(view.reason)]),
      )
  }
}

/**
 * Each call has its own handler, as `Promise.all` would otherwise reject on the first failure and
 * lose the other answer.
 */
const requestDependencies = (model: string) =>
  Promise.all([
    bridge.modelRefs.depsView({ model }).catch(toRefusal),
    bridge.modelRefs.buildOrder({ model }).catch(toRefusal),
  ])

function renderModelDependencies(view: ModelDepsView, order: Result<BuildOrderResult>): HTMLElement[] {
  const dependents = view.referencedBy.map((name) => h('li', {}, name))
  const closure = view.closure.map((module, index) => {
    // The two arrays are matched by index. Module "Suite" with model "Controls" reads "Suite →
    // Controls"; equal names are written once.
    const model = view.closureModels[index]
    return h('li', {}, model === module ? module : `${module} → ${model}`)
  })
  return [
    section('References (direct)', bulletList(view.references.map(referenceItem), 'no declared references')),
    section('Referenced by', bulletList(dependents, 'no installed model references this one')),
    section(
      `Transitive closure (${closure.length})`,
      h(
        'details',
        {},
        h(
          'summary',
          { className: 'row' },
          h('span', { className: 'chevron' }),
          'show the full reference closure',
        ),
        bulletList(closure, 'the closure is empty — the model references nothing'),
      ),
    ),
    section('Build order preview', ...(order.ok ? buildOrder(order) : [emptyLine(order.reason)])),
  ]
}

function referenceItem({ module, targetModel, dangling }: ModelDepsView['references'][number]) {
  // A dangling reference may have a null `targetModel`, so it is named by its module alone.
  if (!dangling) return h('li', {}, `${module} → ${targetModel}`)
  return h('li', { className: 'text-warning' }, module, flag(' — not installed (dangling reference)'))
}

function buildOrder({ ordered, addedFromClosure, note }: BuildOrderResult): HTMLElement[] {
  // Marks the folders that were added from the closure, without changing the order that the host
  // returned.
  const added = new Set(addedFromClosure)
  const items = ordered.map((folder) => h('li', {}, folder, added.has(folder) ? flag(' (referenced)') : ''))
  return [h('ol', {}, ...items), ...(note ? [h('p', { className: 'modeldeps-note' }, note)] : [])]
}

const section = (heading: string, ...body: HTMLElement[]) =>
  h('section', {}, h('h3', { className: 'section-heading' }, heading), ...body)
const bulletList = (items: HTMLElement[], emptyText: string) =>
  items.length > 0 ? h('ul', {}, ...items) : emptyLine(emptyText)
const emptyLine = (text: string) => h('p', { className: 'modeldeps-empty text-dim' }, text)
const errorLine = (text: string) => h('p', { className: 'text-error' }, text)
const flag = (text: string) => h('span', { className: 'text-dim' }, text)
/**
 * Gives a failed call the same shape as a refusal by the host, so one `ok` test covers both.
 */
const toRefusal = (error: unknown) => refuse(messageOf(error))
