/*
 * Builds a modal picker whose text filter drives a debounced index query, and whose rows toggle
 * entries in a map of chosen elements. That map, not the checkboxes, is the source of truth: rows
 * are thrown away and rebuilt for each answer, and their ticks are restored from it. Keyboard
 * focus stays in the filter, which forwards arrows, Space and Enter to the list and to the add
 * step. The add step sends the whole map as one request and then reports counts and failures as
 * toasts.
 */
import { createDebounce } from '@tarn-forge/common/debounce'
import { messageOf } from '@tarn-forge/common/ipc-result'
import { createLatest } from '@tarn-forge/common/latest'
import type { IndexElementRow } from '@tarn-forge/metadata-index/rows'
import type { ActiveProjectDetail, ElementBatchAddResult } from '../../host/projects/channels'
import { bridge } from '../bridge'
import { classNames } from '../dom/class-names'
import { h } from '../dom/h'
import { typeLabel } from '../explorer/type-label'
import { showToast } from '../toast/toast'
import { formButton } from '../widgets/buttons'
import { textInput } from '../widgets/fields'
import { createIcon } from '../widgets/icon'
import { openModalDialog } from '../widgets/modal-dialog'
import { createOptionList } from '../widgets/option-list'
import { rowLabel } from '../widgets/row-label'
import { OVERLAY_CLASSES } from './overlays'
import { elementKey, elementsOf } from './project-groups'

/**
 * A disabled checkbox is also the record that the element is already in the project: toggling and
 * the choice of the first active row both read it.
 */
interface Row {
  indexed: IndexElementRow
  checkbox: HTMLInputElement
  element: HTMLElement
}

/**
 * Serves as the request's limit and as the test for a full answer, so both uses have to keep the
 * same value.
 */
const MAX_ROWS = 200
const FILTER_DEBOUNCE_MS = 200
const MAX_FAILURE_TOASTS = 3

/** Lets the user pick elements of the project's model and adds them in one request. */
export function openAddExistingDialog(project: ActiveProjectDetail, folder?: string): void {
  // Taken once at opening, so the add request goes through this same context however long the
  // dialog stays open.
  const context = bridge.currentContext()
  const inProject = new Set(elementsOf(project).map(({ axType, name }) => elementKey(axType, name)))
  const latest = createLatest()
  const delayedQuery = createDebounce(query, FILTER_DEBOUNCE_MS)
  /** By key. They stay selected while the filter hides them. */
  const selected = new Map<string, IndexElementRow>()
  // Set while the add request runs. It blocks a second submission and is read afresh by the
  // dialog's `isBusy` callback.
  let isAdding = false

  const filter = textInput({
    className: 'quick-open-input',
    placeholder: `Elements of model ${project.model} — type to filter, Space to select`,
    ariaLabel: 'Filter',
    oninput: delayedQuery.schedule,
    onkeydown: handleKey,
  })
  const list = createOptionList(filter, 'projects-add-existing-list', toggle)
  list.element.className = 'quick-open-list'
  list.element.tabIndex = -1
  const footer = h('div', { className: 'quick-open-footer', role: 'status' })
  const addButton = formButton('Add', { primary: true, onclick: addSelected })
  const dialog = openModalDialog({
    id: 'projects-add-existing',
    title: 'Add Existing Element',
    classes: OVERLAY_CLASSES,
    content: [filter, list.element, footer],
    buttons: [addButton, formButton('Cancel', { onclick: () => dialog.requestClose() })],
    hasStatusLine: false,
    isBusy: () => isAdding,
    onClose: delayedQuery.cancel,
  })
  // The filter handles all keys, so a click must not take the focus from it.
  dialog.parts.box.onmousedown = (event) => {
    if (event.target !== filter) event.preventDefault()
  }
  // Comes last because the query touches `list`, `footer` and `addButton` before its first await,
  // and they must be initialised by then.
  void query()

  async function query() {
    const isCurrent = latest.begin()
    const search = filter.value.trim()
    showMessage('loading…')
    const result = await bridge.aot
      .elements({ model: project.model, ...(search && { search }), limit: MAX_ROWS })
      .catch(() => null)
    // Checked before the null test, so that neither an outdated answer nor an outdated failure
    // replaces the rows of a newer query.
    if (!isCurrent()) return
    if (!result) return showMessage('index unavailable')
    // Runs after the limit was applied, so there can be fewer rows than elements in the answer.
    const rows = result.elements.filter(({ type }) => type.startsWith('Ax')).map(createRow)
    if (rows.length === 0) return showMessage(result.ready ? 'no elements' : 'index not ready')
    const entries = rows.map((row) => ({ element: row.element, item: row }))
    // Counts the unfiltered answer: if 200 elements arrive and 150 of them start with "Ax", 150
    // rows are shown and the hint about further elements still follows them.
    const isFull = result.elements.length === MAX_ROWS
    list.show(
      isFull ? [...entries, messageEntry(`first ${MAX_ROWS} elements — type to find others`)] : entries,
    )
    // Starts on the first row that can be toggled. The index is -1 when each row is already in the
    // project.
    list.activate(rows.findIndex(({ checkbox }) => !checkbox.disabled))
  }

  function showMessage(text: string) {
    list.show([messageEntry(text)])
    // The "loading…" message of the first query also gives the footer its first text and disables
    // Add while nothing is selected.
    updateFooter()
  }

  function createRow(indexed: IndexElementRow): Row {
    const { name, type } = indexed
    const key = elementKey(type, name)
    const disabled = inProject.has(key)
    // Restores the tick of an element that was chosen under an earlier filter text.
    const checked = selected.has(key)
    const checkbox = h('input', { type: 'checkbox', checked, disabled, tabIndex: -1, ariaLabel: name })
    const { icon, word } = typeLabel(type)
    const element = h(
      'div',
      {
        className: classNames('quick-open-item projects-add-existing-row', disabled && 'disabled'),
        title: name,
      },
      checkbox,
      createIcon(icon),
      rowLabel(name, 'quick-open-label'),
      h('span', { className: 'quick-open-detail' }, disabled ? `${word} · in project` : word),
    )
    return { indexed, checkbox, element }
  }

  function toggle({ indexed, checkbox }: Row) {
    if (checkbox.disabled) return
    const key = elementKey(indexed.type, indexed.name)
    // `delete` returns true only if the key was there, so one call both tests and removes. A first
    // toggle gets false and stores the row, giving size 1; a second gets true and leaves size 0.
    if (!selected.delete(key)) selected.set(key, indexed)
    checkbox.checked = selected.has(key)
    // Setting `checked` from a script fires no event, so listeners for "change" have to be told
    // explicitly.
    checkbox.dispatchEvent(new Event('change', { bubbles: true }))
    updateFooter()
  }

  function updateFooter() {
    const target = folder ? `into folder "${folder}" · ` : ''
    footer.textContent = `${target}${selected.size} selected — Enter to add · Esc to close`
    addButton.disabled = selected.size === 0
  }

  function handleKey(event: KeyboardEvent) {
    // While an input method composes text, Enter and Space belong to it and must not add or toggle
    // anything.
    if (event.isComposing) return
    if (event.key === 'ArrowDown') list.move(1, { wrap: false })
    else if (event.key === 'ArrowUp') list.move(-1, { wrap: false })
    else if (event.key === ' ') list.acceptActive()
    else if (event.key === 'Enter') void addSelected()
    else return
    // Reached only for the keys handled above. Other keys have returned already and keep their
    // normal effect in the text field.
    event.preventDefault()
  }

  async function addSelected() {
    if (isAdding) return
    // Enter can get here with nothing selected, although the button is disabled then; it simply
    // closes the dialog.
    if (selected.size === 0) return dialog.close()
    isAdding = true
    const elements = [...selected.values()].map(({ name, type }) => ({
      name,
      axType: type,
      ...(folder && { folder }),
    }))
    try {
      const result = await context.projects.addElements({ relPath: project.relPath, elements })
      reportAdded(result)
      // One element that is now in the project is enough to close. With 0 added, 0 already there
      // and 3 failed, the dialog stays open with its selection for another try.
      if (result.ok && result.added + result.already > 0) dialog.close()
    } catch (error) {
      showToast(messageOf(error), 'error')
    } finally {
      // Also runs after a rejected request; otherwise the dialog would stay busy and ignore
      // further attempts.
      isAdding = false
    }
  }
}

const messageEntry = (text: string) => ({
  element: h('div', { className: 'quick-open-item quick-open-message' }, text),
})

function reportAdded(result: ElementBatchAddResult) {
  if (!result.ok) return showToast(result.reason, 'error')
  const { added, already, failed } = result
  // Zero counts other than the first become `false` and are filtered out. With 2 added, 0 already
  // there and 5 failed, the toast reads "2 added · 5 failed", and error toasts follow for the
  // first three failures.
  const parts = [
    `${added} added`,
    already > 0 && `${already} already in project`,
    failed.length > 0 && `${failed.length} failed`,
  ]
  showToast(parts.filter(Boolean).join(' · '))
  for (const { name, reason } of failed.slice(0, MAX_FAILURE_TOASTS)) showToast(`${name}: ${reason}`, 'error')
}
