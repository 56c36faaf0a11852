/*
 * Builds the parts of the wizard's Summary: the planned files with their previews, and the choice
 * of what to open after the commit. The plan is rendered anew from each preview result, and its
 * tabs and panes are matched by index. The choice lives in a closure instead, so its element can
 * be put on a new Summary without losing the selection. Nothing here writes a file; an existing
 * destination is only labelled as refused.
 */
import { WIZARDS, type WizardId } from '@tarn-forge/common/wizards'
import type { GeneratedFilePreview } from '../../host/wizard/channels'
import { h } from '../dom/h'
import { typeLabel } from '../explorer/type-label'
import { createCheckboxField } from '../widgets/fields'
import { createIcon } from '../widgets/icon'
import { rowPath } from '../widgets/row-label'

export type OpenAfter = 'editor' | 'designer' | 'nothing'

const OPEN_AFTER_LABELS: Record<OpenAfter, string> = {
  editor: 'Editor',
  designer: 'Form designer',
  nothing: 'Nothing',
}

/** Returns the list of destinations and the text of each file. */
export function renderWizardPlan(files: GeneratedFilePreview[], existing: string[]): HTMLElement[] {
  const previews = files.map((file, index) => {
    const tab = h(
      'button',
      {
        type: 'button',
        className: 'wizard-preview-tab',
        title: file.relPath,
        onclick: () => select(index),
      },
      // A form and its menu item usually have the same name.
      createIcon(typeLabel(file.axFolder).icon),
      file.fileName,
    )
    const pane = h('div', { className: 'wizard-preview-pane' }, previewText(file))
    // Tab and pane carry the same path, which ties the two elements together in the DOM.
    tab.dataset.wizardTab = pane.dataset.wizardPane = file.relPath
    return { tab, pane }
  })
  // This has to follow the assignment of `previews`, which `select` reads. It hides all panes but
  // the first; with no files it does nothing.
  select(0)
  const destinations = files.map((file) => destinationRow(file, existing.includes(file.relPath)))
  return [
    h('div', { className: 'wizard-dest-list' }, ...destinations),
    ...(files.length > 1
      ? [h('div', { className: 'wizard-preview-tabs' }, ...previews.map(({ tab }) => tab))]
      : []),
    h('div', { className: 'wizard-preview-panes' }, ...previews.map(({ pane }) => pane)),
  ]

  // Sets every tab and pane, not just the two that change, so exactly one pane is visible for any
  // valid index.
  function select(selected: number) {
    for (const [index, { tab, pane }] of previews.entries()) {
      tab.classList.toggle('active', index === selected)
      tab.ariaPressed = String(index === selected)
      pane.hidden = index !== selected
    }
  }
}

/** Returns the "Open after create" row, which keeps its choice while the user goes back and forth. */
export function createOpenAfterChoice(wizardId: WizardId) {
  const isForm = WIZARDS[wizardId].types.includes('AxForm')
  const choices: OpenAfter[] = isForm ? ['editor', 'designer', 'nothing'] : ['editor', 'nothing']
  // Must be one of `choices`: `focus` looks up its radio button by position, and a missing value
  // would focus nothing.
  let chosen: OpenAfter = isForm ? 'designer' : 'editor'
  const radios = choices.map((value) =>
    createCheckboxField(OPEN_AFTER_LABELS[value], {
      type: 'radio',
      name: 'wz-open-after',
      value,
      checked: value === chosen,
      onchange() {
        chosen = value
      },
    }),
  )
  return {
    element: h(
      'div',
      { className: 'wizard-open-after', role: 'radiogroup', ariaLabel: 'Open after create' },
      h('span', { className: 'note' }, 'Open after create:'),
      ...radios.map(({ element }) => element),
    ),
    value: () => chosen,
    focus: () => radios[choices.indexOf(chosen)]?.control.focus(),
  }
}

function destinationRow({ relPath, fileName, axFolder }: GeneratedFilePreview, exists: boolean): HTMLElement {
  // The second argument of `rowPath` is where the file name starts: 'Fleet/Fleet/AxEnum/New.xml'
  // has 26 characters and 'New.xml' has 7, which gives 19.
  const row = h(
    'div',
    { className: 'wizard-dest-row', title: relPath },
    createIcon(typeLabel(axFolder).icon),
    rowPath(relPath, relPath.length - fileName.length),
    exists
      ? h(
          'span',
          { className: 'wizard-badge wizard-badge-exists badge text-error' },
          'exists — commit refused',
        )
      : h('span', { className: 'wizard-badge wizard-badge-new badge' }, 'new file'),
  )
  row.dataset.wizardDest = relPath
  return row
}

function previewText({ fileName, xml }: GeneratedFilePreview): HTMLElement {
  // A `pre` takes the focus only with a tabIndex, and without focus it would not receive the keys
  // handled below.
  const text = h('pre', { className: 'wizard-preview-text field-box', tabIndex: 0, ariaLabel: fileName }, xml)
  text.onkeydown = (event) => {
    if (event.key !== 'a' || !(event.ctrlKey || event.metaKey)) return
    // Select All would otherwise take in the whole page.
    event.preventDefault()
    // Keeps the key from handlers on enclosing elements, which could select something else.
    event.stopPropagation()
    getSelection()?.selectAllChildren(text)
  }
  return text
}
