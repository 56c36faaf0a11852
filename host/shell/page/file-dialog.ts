import { h } from '../../../src/dom/h'
import type { FileDialogEntry, FileDialogView, ShellMessage } from '../overlay-messages'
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
const PARENT: FileDialogEntry = { name: '..', isFolder: true }

/**
 * Shows a path field above a list of the folder's entries. Arrow keys move through the list, Tab completes, and Enter
 * opens a folder or chooses a file or a folder whose name was typed.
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
    oninput: () => {
      if (typedName() !== knownName) knownName = nameFilter = typedName()
      onPathChanged()
    },
  })
  const rows = h('div', { className: 'rows', role: 'listbox', ariaLabel: 'Folder content' })
  const problem = h('p', { className: 'problem', role: 'alert' })
  const filter = h(
    'select',
    { ariaLabel: 'File type', hidden: filters.length === 0, onchange: () => showRows() },
    ...filters.map(({ name }) => h('option', {}, name)),
  )
  const extension = view.name.slice(view.name.lastIndexOf('.') + 1).toLowerCase()
  const ownType = filters.findIndex(({ extensions }) => extensions.includes(extension))
  if (ownType > 0) filter.selectedIndex = ownType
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
      h('button', {
        type: 'button',
        className: 'button primary',
        textContent: CHOOSE_LABELS[purpose],
        onclick: () => choose(input.value, false),
      }),
      h('button', { type: 'button', className: 'button', textContent: 'Cancel', onclick: dismiss }),
    ),
  )

  let entries: FileDialogEntry[] = []
  let listedFolder: string | undefined
  /** The visible rows, and the index of the selected one. */
  let shown: FileDialogEntry[] = []
  let active = -1
  /** The index of the first row that begins with what the user typed; -1 if there is none. */
  let firstMatch = -1
  /** What the user typed after the folder. A name that was proposed or taken from the list filters nothing. */
  let nameFilter = ''
  let knownName = view.name
  let namePrompt: FolderNamePrompt | undefined

  input.addEventListener('keydown', (event) => {
    if (event.isComposing) return
    if (event.key === 'ArrowDown') activate((active + 1) % shown.length)
    else if (event.key === 'ArrowUp') activate(active <= 0 ? shown.length - 1 : active - 1)
    else if (event.key === 'Enter') {
      const folder = typedFolderEntry()
      if (folder) choose(typedFolder() + folder.name, false)
      else openEntry(shown[active])
    } else if (event.key === 'Tab' && !event.shiftKey && firstMatch >= 0) completeName()
    else return
    event.preventDefault()
  })
  const close = openLayer(view.title, box, dismiss)
  onPathChanged()
  selectName()
  return { close, receive }

  /** Selects the name without its extension, so that typing replaces it. */
  function selectName() {
    const dot = typedName().lastIndexOf('.')
    const start = typedFolder().length
    input.setSelectionRange(start, dot > 0 ? start + dot : input.value.length)
  }

  function setPath(path: string) {
    input.value = path
    knownName = typedName()
  }

  function enterFolder(path: string, name = '') {
    setPath(path + name)
    nameFilter = ''
    selectName()
    onPathChanged()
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
    const typed = nameFilter.toLowerCase()
    const extensions = filters[filter.selectedIndex]?.extensions ?? ['*']
    const matchesFilter = ({ name, isFolder }: FileDialogEntry) =>
      isFolder ||
      (purpose !== 'folder' &&
        extensions.some(
          (extension) => extension === '*' || name.toLowerCase().endsWith(`.${extension.toLowerCase()}`),
        ))
    const matchesPrefix = ({ name }: FileDialogEntry) => name.toLowerCase().startsWith(typed)
    const visible = entries.filter(
      (entry) => matchesFilter(entry) && (typed.startsWith('.') || !entry.name.startsWith('.')),
    )
    const matching = visible.filter(matchesPrefix)
    const isFile = ({ isFolder }: FileDialogEntry) => !isFolder
    // Without a hint, a folder whose files are all of other types looks empty.
    const hidden = purpose === 'folder' || visible.some(isFile) ? 0 : entries.filter(isFile).length
    // Typing hides only files: the folders that don't match follow, so that the user can still go elsewhere.
    const found = [...matching, ...visible.filter((entry) => entry.isFolder && !matchesPrefix(entry))]
    const parents = LAST_FOLDER.test(typedFolder()) ? [PARENT] : []
    shown = [...parents, ...found.slice(0, MAX_ROWS)]
    firstMatch = typed && matching.length > 0 ? parents.length : -1
    rows.replaceChildren(
      ...shown.map(createRow),
      ...(found.length > MAX_ROWS
        ? [h('p', { className: 'more' }, `${found.length - MAX_ROWS} more: type a few letters`)]
        : []),
      ...(hidden > 0 ? [h('p', { className: 'more' }, `${hidden} of other types`)] : []),
    )
    // When saving, select nothing, so that Enter doesn't replace the typed name with an existing one.
    activate(purpose === 'save' ? -1 : firstMatch)
  }

  function createRow(entry: FileDialogEntry, index: number) {
    return h(
      'div',
      {
        className: entry.isFolder ? 'row folder' : 'row',
        role: 'option',
        onclick: ({ detail }) => {
          input.focus()
          // The row ".." is the same in every folder, and a double click on it goes up only once.
          if (detail > 1) return
          if (entry.isFolder) openEntry(entry)
          else {
            setPath(typedFolder() + entry.name)
            activate(index)
          }
        },
        ondblclick: () => !entry.isFolder && openEntry(entry),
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

  /** A folder whose whole name was typed is chosen at once, as it is by those who type faster than the list loads. */
  function typedFolderEntry(): FileDialogEntry | undefined {
    const entry = purpose === 'folder' && active === firstMatch ? shown[active] : undefined
    return entry?.name.toLowerCase() === typedName().toLowerCase() ? entry : undefined
  }

  /** Enters a folder, keeping the name under which a file is to be saved, or chooses a file. */
  function openEntry(entry: FileDialogEntry | undefined) {
    const name = purpose === 'save' ? typedName() : ''
    if (entry === PARENT) enterFolder(typedFolder().replace(LAST_FOLDER, ''), name)
    else if (entry?.isFolder) enterFolder(typedFolder() + entry.name + separator, name)
    else {
      if (entry) setPath(typedFolder() + entry.name)
      choose(input.value, false)
    }
  }

  /** Replaces what the user typed with the selected entry, or with the first one that begins with it. */
  function completeName() {
    const entry = shown[active < 0 ? firstMatch : active]!
    if (entry.isFolder) enterFolder(typedFolder() + entry.name + separator)
    else setPath(typedFolder() + entry.name)
  }

  function receive(message: ShellMessage) {
    if (message.kind === 'folder-listed' && message.folder === listedFolder) {
      const selected = shown[active]?.name
      entries = message.entries
      problem.textContent = message.problem ?? ''
      showRows()
      // Drives arrive one by one, while the user may already have moved through the list.
      const index = shown.findIndex(({ name }) => name === selected)
      if (index >= 0) activate(index)
    }
    if (message.kind === 'folder-refused') namePrompt?.showProblem(message.reason)
    if (message.kind === 'folder-created') {
      namePrompt?.close()
      enterFolder(message.path + separator)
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
