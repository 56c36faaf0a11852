/*
 * Draws a searchable settings editor and keeps it in step with the snapshots that the host returns
 * or pushes. A snapshot enters through `show` and is drawn by `render`, which reuses the rows and
 * sections cached by key and category id. An edit goes from its row through `submit` to
 * `host.set`, and the snapshot in a successful reply is shown at once. A pushed snapshot instead
 * waits in `pending` while the focused control holds unsaved text. The owner asks `mayClose`
 * before closing and calls `destroy` when done.
 */
import './settings-view.css'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import openIcon from '@vscode/codicons/src/icons/chrome-restore.svg?raw'
import type { TarnForgeBridge } from '../../host/bridge/channels'
import type { SettingsEditorSnapshot } from '../../host/settings/channels'
import { h } from '../dom/h'
import { updateChildren } from '../dom/put-in-order'
import type { ToastKind } from '../toast/toast'
import { formButton } from '../widgets/buttons'
import { confirmDiscard } from '../widgets/dialog-prompts'
import { textInput } from '../widgets/fields'
import { createIcon } from '../widgets/icon'
import { createStatusLine } from '../widgets/status-line'
import { hasUnsavedText } from './setting-controls'
import { createSettingRow, type SettingRowView } from './setting-row'
import {
  buildSettingsModel,
  type ParsedSetting,
  type SettingsRow,
  type SettingsViewModel,
} from './settings-model'

type SettingsViewHost = TarnForgeBridge['settings'] & {
  openFile(path: string): void
  notify(text: string, kind: ToastKind): void
}

const UNKNOWN_KEYS_NOTE =
  'Keys this build does not declare. They are preserved untouched on every save and are editable in settings.json only (Open settings.json).'

/** The settings editor. Rows are updated in place, so a write keeps the focus and the edits in other fields. */
export function createSettingsView(host: SettingsViewHost) {
  // Undefined until the first snapshot arrives; until then `render` and `openFile` do nothing.
  let snapshot: SettingsEditorSnapshot | undefined
  /** A pushed snapshot that waits until the user has finished typing. */
  let pending: SettingsEditorSnapshot | undefined
  /** Whether the last push reported that the file can't be read. */
  let isFileDamaged = false
  let modifiedOnly = false
  // Views stay here when a filter takes their rows off the page, so `mayClose` still finds text in
  // them that was not applied.
  const rows = new Map<string, SettingRowView>()
  const sections = new Map<string, ReturnType<typeof createSection>>()

  const search = textInput({
    id: 'settings-search',
    type: 'search',
    placeholder: 'Search settings',
    ariaLabel: 'Search settings',
    oninput: render,
  })
  const modifiedToggle = formButton('Modified', {
    id: 'settings-modified-toggle',
    title: 'Show only settings explicitly set in settings.json',
    ariaPressed: 'false',
    onclick() {
      modifiedOnly = !modifiedOnly
      modifiedToggle.ariaPressed = String(modifiedOnly)
      modifiedToggle.classList.toggle('primary', modifiedOnly)
      render()
    },
  })
  const openJson = formButton('Open settings.json', {
    id: 'settings-open-json',
    title: 'Edit the raw file (power users; undeclared keys live here)',
    disabled: true,
    onclick: () => openFile().catch(reportUnexpected),
  })
  // Many fonts lack the "⧉" symbol, so it is drawn as an icon.
  openJson.prepend(createIcon({ svg: openIcon }))
  const status = createStatusLine()
  status.element.id = 'settings-status'
  const categories = h('nav', { id: 'settings-categories' })
  const content = h('div', { id: 'settings-content' })
  const element = h(
    'div',
    { id: 'settings-view' },
    h('div', { className: 'settings-toolbar' }, search, modifiedToggle, openJson),
    status.element,
    h('div', { className: 'settings-body' }, categories, content),
  )

  // Deferred until the focus has arrived at its new element.
  content.addEventListener('focusout', () => setTimeout(showPending))
  // Each push replaces the one that is waiting, so only the latest is shown. Among pushes, just
  // the first one without a load issue after a damaged file clears the status line; clearing on
  // every push would wipe the message of a refused write.
  const destroy = host.onChanged((pushed) => {
    pending = pushed
    showPending()
    if (pushed.loadIssue) status.showError(pushed.loadIssue)
    else if (isFileDamaged) status.clear()
    isFileDamaged = pushed.loadIssue !== undefined
  })
  showMessage('loading settings…')
  host
    .get()
    .then(show, () => showMessage('could not load the settings'))
    .catch(reportUnexpected)
  return { element, destroy, mayClose }

  /** Restores the stored text in the lines that are being edited, and asks about longer text that wasn't applied. */
  function mayClose() {
    // Covers each row drawn so far, whether or not the current filters show it.
    const edited = [...rows.values()].map(({ input }) => input).filter(hasUnsavedText)
    // Edited controls that are not an `HTMLInputElement`, such as a text area, make the two lists
    // differ in length, and that leads to the question below.
    const lines = edited.filter((input) => input instanceof HTMLInputElement)
    // Copied before the lines are reset, so that the typing can be put back if the user decides to
    // stay.
    const typed = lines.map(({ value }) => value)
    // Leaving such a line stores its text.
    for (const input of lines) input.value = input.defaultValue
    // With nothing but lines edited, the answer is a plain `true`; otherwise it is a promise, so
    // callers must handle both.
    if (lines.length === edited.length) return true
    return confirmDiscard('Discard the text that is not applied?').then((isDiscarded) => {
      if (!isDiscarded) for (const [index, input] of lines.entries()) input.value = typed[index]!
      return isDiscarded
    })
  }

  async function openFile() {
    // `snapshot` is read again after the wait, so the path is that of the latest snapshot shown.
    if (snapshot && (await mayClose())) host.openFile(snapshot.path)
  }

  function showPending() {
    // Focus alone doesn't hold back a push, and neither does unsaved text in a control that has
    // lost the focus.
    const isTyping = content.contains(document.activeElement) && hasUnsavedText(document.activeElement)
    if (pending && !isTyping) show(pending)
  }

  function show(next: SettingsEditorSnapshot) {
    snapshot = next
    // Drops a waiting push, which could otherwise replace `next` with an older state at the next
    // `focusout`.
    pending = undefined
    openJson.disabled = next.path === ''
    render()
  }

  function showMessage(text: string) {
    content.replaceChildren(h('p', { className: 'empty-message' }, text))
  }

  function render() {
    if (!snapshot) return
    const { groups, unknown } = buildSettingsModel(snapshot, search.value, modifiedOnly)
    const shown = groups.map(({ id, label, rows }) => {
      const section = sections.get(id) ?? createSection(id, label)
      sections.set(id, section)
      // Counts the rows left after filtering, so the number changes during a search.
      section.link.textContent = `${label} (${rows.length})`
      updateChildren(section.element, [section.heading, ...rows.map(renderRow)])
      return section
    })
    const links = shown.map(({ link }) => link)
    const elements = shown.map((section) => section.element)
    // This section is built anew on each render and, unlike the categories, gets no link in the
    // navigation.
    if (unknown.length > 0) elements.push(unknownKeysSection(unknown))
    updateChildren(categories, links)
    // An empty result replaces the content with a message. The cached sections and rows survive
    // that and return once something matches again.
    if (elements.length > 0) updateChildren(content, elements)
    else
      showMessage(modifiedOnly ? 'No modified settings match' : `No settings match "${search.value.trim()}"`)
  }

  function renderRow(row: SettingsRow) {
    const { key } = row.entry
    // A cached view keeps the entry from its first render; later renders hand it new state through
    // `show` alone. The callback is therefore bound to the key, not to this `row`.
    const view = rows.get(key) ?? createSettingRow(row.entry, (parsed) => submit(key, parsed))
    rows.set(key, view)
    view.show(row)
    return view.element
  }

  // Resolves to whether the value was stored. Refused input and failed writes are shown to the
  // user and give false.
  async function submit(key: string, parsed: ParsedSetting): Promise<boolean> {
    const input = rows.get(key)?.input
    // Nothing is sent or redrawn here, so the faulty text stays in its field to be corrected.
    if (!parsed.ok) {
      status.showError(parsed.reason, input)
      return false
    }
    // A rejected call goes to `reportUnexpected` and may leave no result, hence the `?.` and the
    // fallback text below.
    const result = await host.set(key, parsed.value).catch(reportUnexpected)
    if (result?.ok) {
      status.clear()
      show(result.snapshot)
      return true
    }
    const failure = result?.reason ?? `could not save "${key}"`
    status.showError(failure, input)
    host.notify(failure, 'error')
    // Returns a checkbox or drop-down to the stored value.
    render()
    return false
  }
}

/**
 * The heading is returned separately because `render` passes the complete list of a section's
 * children to `updateChildren`, heading first.
 */
function createSection(id: string, label: string) {
  const heading = h('h3', { className: 'section-heading' }, label)
  const element = h('section', { className: 'settings-section' }, heading)
  element.dataset.category = id
  const link = h('button', { type: 'button', className: 'row', onclick: () => element.scrollIntoView() })
  return { element, heading, link }
}

/**
 * These rows hold just a key and its preview, with no control, in line with the note above them.
 */
function unknownKeysSection(entries: SettingsViewModel['unknown']): HTMLElement {
  const { element } = createSection('__unknown__', 'Other (preserved)')
  element.append(h('p', { className: 'note' }, UNKNOWN_KEYS_NOTE))
  for (const { key, preview } of entries) {
    const row = h('div', { className: 'settings-row' }, h('div', {}, key), h('code', {}, preview))
    row.dataset.key = key
    element.append(row)
  }
  return element
}
