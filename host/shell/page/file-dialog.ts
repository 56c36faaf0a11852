import { h } from '../../../src/dom/h'
import type { FileDialogView, FolderEntry, ShellMessage } from '../overlay-messages'
import { type FolderNamePrompt, promptForFolderName } from './folder-name-prompt'
import { openLayer } from './layer'
import { showMessageBox } from './message-box'

export interface FileDialog {
  close(): void
  receive(message: ShellMessage): void
}

interface Actions {
  list(folder: string): void
  choose(path: string, replace: boolean): void
  createFolder(parent: string, name: string): void
  dismiss(): void
}

const CHOOSE_LABELS: Record<FileDialogView['purpose'], string> = {
  open: 'Open',
  save: 'Save',
  folder: 'Select Folder',
}
/** Longer lists are cut off; typing narrows them down. */
const MAX_ROWS = 200
const LAST_FOLDER = /[^\\/]+[\\/]$/
const PARENT: FolderEntry = { name: '..', isFolder: true }

/**
 * Shows a path field above a list of the folder's entries. Arrow keys move through the list, Tab completes, and Enter
 * opens a folder or chooses a file.
 */
export function showFileDialog(
  view: FileDialogView,
  { list, choose, createFolder, dismiss }: Actions,
): FileDialog {
  const { purpose, separator, filters } = view
  const input = h('input', {
    type: 'text',
    value: view.folder + view.name,
    autofocus: true,
    spellcheck: false,
    ariaLabel: 'Path',
    oninput: () => onPathChanged(),
  })
  const rows = h('div', { className: 'rows', role: 'listbox', ariaLabel: 'Folder content' })
  const problem = h('p', { className: 'problem', role: 'alert' })
  const filter = h(
    'select',
    { ariaLabel: 'File type', hidden: filters.length === 0, onchange: () => showRows() },
    ...filters.map(({ name }) => h('option', {}, name)),
  )
  const box = h(
    'div',
    { className: 'box raised file-dialog' },
    h('h2', {}, view.title),
    input,
    rows,
    problem,
    h(
      'footer',
      {},
      filter,
      h('button', {
        type: 'button',
        className: 'button new-folder',
        textContent: 'New Folder…',
        hidden: purpose !== 'folder',
        onclick: () => {
          namePrompt = promptForFolderName(typedName(), (name) => createFolder(typedFolder(), name))
        },
      }),
      h('button', { type: 'button', className: 'button', textContent: 'Cancel', onclick: dismiss }),
      h('button', {
        type: 'button',
        className: 'button primary',
        textContent: CHOOSE_LABELS[purpose],
        onclick: () => choose(input.value, false),
      }),
    ),
  )

  let entries: FolderEntry[] = []
  let listedFolder: string | undefined
  /** The visible rows, and the index of the selected one. */
  let shown: FolderEntry[] = []
  let active = -1
  let namePrompt: FolderNamePrompt | undefined

  input.addEventListener('keydown', (event) => {
    if (event.isComposing) return
    if (event.key === 'ArrowDown') activate((active + 1) % shown.length)
    else if (event.key === 'ArrowUp') activate(active <= 0 ? shown.length - 1 : active - 1)
    else if (event.key === 'Enter') openEntry(shown[active], true)
    else if (event.key === 'Tab' && !event.shiftKey && typedName() && shown[0])
      openEntry(shown[Math.max(active, 0)], false)
    else return
    event.preventDefault()
  })
  const close = openLayer(view.title, box, dismiss)
  onPathChanged()
  input.setSelectionRange(view.folder.length, selectionEnd())
  return { close, receive }

  function selectionEnd() {
    const dot = view.name.lastIndexOf('.')
    return view.folder.length + (dot > 0 ? dot : view.name.length)
  }

  function typedFolder() {
    // Windows accepts both separators.
    const end = Math.max(input.value.lastIndexOf('/'), input.value.lastIndexOf(separator))
    return input.value.slice(0, end + 1)
  }
  function typedName() {
    return input.value.slice(typedFolder().length)
  }

  function onPathChanged() {
    problem.textContent = ''
    const folder = typedFolder()
    if (folder !== listedFolder) {
      listedFolder = folder
      entries = []
      list(folder)
    }
    showRows()
  }

  function showRows() {
    const typed = typedName().toLowerCase()
    const extensions = filters[filter.selectedIndex]?.extensions ?? ['*']
    const matchesFilter = ({ name, isFolder }: FolderEntry) =>
      isFolder ||
      (purpose !== 'folder' &&
        extensions.some(
          (extension) => extension === '*' || name.toLowerCase().endsWith(`.${extension.toLowerCase()}`),
        ))
    const matchesPrefix = ({ name }: FolderEntry) =>
      name.toLowerCase().startsWith(typed) && (typed.startsWith('.') || !name.startsWith('.'))
    const found = entries.filter((entry) => matchesFilter(entry) && matchesPrefix(entry))
    const hasParent = LAST_FOLDER.test(typedFolder())
    shown = [...(hasParent && !typed ? [PARENT] : []), ...found.slice(0, MAX_ROWS)]
    rows.replaceChildren(
      ...shown.map(createRow),
      ...(found.length > MAX_ROWS
        ? [h('p', { className: 'more' }, `${found.length - MAX_ROWS} more: type a few letters`)]
        : []),
    )
    // When saving, select nothing, so that Enter doesn't replace the typed name with an existing one.
    activate(typed && purpose !== 'save' && shown.length > 0 ? 0 : -1)
  }

  function createRow(entry: FolderEntry, index: number) {
    return h(
      'div',
      {
        className: entry.isFolder ? 'row folder' : 'row',
        role: 'option',
        onclick: () => {
          if (entry.isFolder) openEntry(entry, false)
          else {
            input.value = typedFolder() + entry.name
            activate(index)
          }
          input.focus()
        },
        ondblclick: () => !entry.isFolder && openEntry(entry, true),
      },
      entry.name,
    )
  }

  function activate(index: number) {
    rows.children[active]?.classList.remove('selected')
    active = index
    const row = rows.children[index]
    row?.classList.add('selected')
    row?.scrollIntoView({ block: 'nearest' })
  }

  /** Enters a folder, or puts a file's name into the field. With `finish`, the file is also chosen. */
  function openEntry(entry: FolderEntry | undefined, finish: boolean) {
    if (entry === PARENT) input.value = typedFolder().replace(LAST_FOLDER, '')
    else if (entry) input.value = typedFolder() + entry.name + (entry.isFolder ? separator : '')
    if (entry?.isFolder) onPathChanged()
    else if (finish) choose(input.value, false)
  }

  function receive(message: ShellMessage) {
    if (message.kind === 'folder-listed' && message.folder === listedFolder) {
      entries = message.entries
      problem.textContent = message.problem ?? ''
      showRows()
    }
    if (message.kind === 'folder-refused') namePrompt?.showProblem(message.reason)
    if (message.kind === 'folder-created') {
      namePrompt?.close()
      input.value = message.path + separator
      onPathChanged()
      input.focus()
    }
    if (message.kind === 'path-refused') {
      if (message.canReplace) confirmReplacing(message.reason)
      else problem.textContent = message.reason
    }
  }

  function confirmReplacing(question: string) {
    const path = input.value
    const buttons = ['Replace', 'Cancel']
    const options = {
      type: 'warning',
      title: view.title,
      message: question,
      buttons,
      defaultButton: 1,
    } as const
    const closeQuestion = showMessageBox(options, (button) => {
      closeQuestion()
      if (button === 0) choose(path, true)
    })
  }
}
