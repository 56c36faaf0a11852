import './quick-open.css'
import { matchesChord } from '@tarn-forge/common/chord'
import { createDebounce } from '@tarn-forge/common/debounce'
import { createLatest } from '@tarn-forge/common/latest'
import { bridge } from '../bridge'
import type { CommandRegistry, CommandSpec } from '../commands/command-registry'
import { pageKeys, unlistedKeys } from '../commands/shortcut-table'
import { claimFocus, focusedByUser } from '../dom/focus-claim'
import { h } from '../dom/h'
import { listen } from '../dom/listen'
import { onPageEvent } from '../dom/page-events'
import { reportOpenFailure } from '../toast/report-open-failure'
import {
  commandItems,
  elementItems,
  message,
  parsePaletteInput,
  QUICK_OPEN_MAX_ROWS,
  recentItems,
  searchItems,
} from './quick-open-items'
import { type Choice, createQuickOpenList } from './quick-open-list'
import { containsWords } from './rank-commands'
import type { RecentFiles } from './recent-files'

interface QuickOpenHost {
  commandRegistry: CommandRegistry
  /** Called while the focus is still where the user opens the palette. */
  listEditorCommands(): CommandSpec[]
  recentFiles: RecentFiles
  /** Returns false if the document no longer exists. */
  openUri(uri: string): Promise<boolean>
  /** The path is relative to the metadata root. */
  openAtLine(relPath: string, line?: number): Promise<unknown>
}

const QUICK_OPEN_ELEMENT_LIMIT = 10
/** A search starts when the typing pauses this long. */
const QUICK_OPEN_DEBOUNCE_MS = 200
/** Shorter queries would match most source files, so they search element names only. */
const QUICK_OPEN_MIN_QUERY = 3
const RECENT_COMMANDS_CAP = 10

const MODES = {
  files: {
    placeholder: 'Search AOT elements and source files…  (type > for commands)',
    footer: 'Ctrl+P files · > commands',
  },
  commands: {
    placeholder: 'Type a command name…',
    footer: 'command mode — Enter to run · Esc to close',
  },
}

/** Installs Quick Open: Ctrl+P finds elements and files, and a leading ">" makes it the command palette. */
export function installQuickOpen(host: QuickOpenHost): { showPalette(): void } {
  let box: ReturnType<typeof openBox> | undefined
  /** Restored the next time the box opens. */
  let lastInput = ''
  let recentCommands: string[] = []

  onPageEvent('xpp:welcome-quick-open', () => show())
  listen(
    window,
    'keydown',
    (event) => {
      if (matchesChord(event, pageKeys.commandPalette) || matchesChord(event, unlistedKeys.editorCommands))
        show('>')
      else if (matchesChord(event, pageKeys.quickOpen)) show()
      else if (event.key === 'Escape' && box) box.close()
      else return
      event.preventDefault()
      // Otherwise Escape would also close whatever is open behind the box.
      event.stopImmediatePropagation()
    },
    true,
  )
  return { showPalette: () => show('>') }

  /** Opens the box. Typing appends to a preset, but replaces the restored previous input. */
  function show(preset?: string) {
    const isNew = !box
    box ??= openBox()
    if (isNew || preset) box.setInput(preset ?? lastInput)
    box.focus({ select: !preset })
  }

  function openBox() {
    const focused = document.activeElement
    // The editor's own box, such as that of Go to Line, closes without the focus, but not at once.
    const opener = focused?.closest('.quick-input-widget') ? null : focused
    const editorCommands = host.listEditorCommands()
    const latest = createLatest()
    const debounce = createDebounce(search, QUICK_OPEN_DEBOUNCE_MS)
    /** Whether the listed results belong to the current input. */
    let areResultsCurrent = true
    let isMovingFocus = false

    const input = h('input', {
      className: 'quick-open-input',
      spellcheck: false,
      autocomplete: 'off',
      ariaLabel: 'Quick open',
      oninput: () => update(),
      onkeydown: handleKey,
    })
    const list = createQuickOpenList(input, accept)
    const footer = h('div', { className: 'quick-open-footer' })
    const overlay = h(
      'div',
      {
        className: 'quick-open-overlay',
        onmousedown(event) {
          if (event.target === overlay) close()
          // Clicking elsewhere in the box must not take the focus from the input.
          if (event.target !== input) event.preventDefault()
        },
      },
      h(
        'div',
        { className: 'quick-open raised', role: 'dialog', ariaLabel: 'Quick open' },
        input,
        list.element,
        footer,
      ),
    )
    document.body.append(overlay)
    // The shortcuts of other views work here too. Without a related target, the window itself lost the focus.
    overlay.addEventListener('focusout', ({ relatedTarget }) => {
      if (relatedTarget && !isMovingFocus) close()
    })

    return {
      close,
      focus({ select }: { select: boolean }) {
        input.focus()
        if (select) input.select()
      },
      setInput(text: string) {
        input.value = text
        update({ immediately: true })
      },
    }

    function close() {
      debounce.cancel()
      latest.cancel()
      box = undefined
      restoreFocus()
      overlay.remove()
    }

    function restoreFocus() {
      if (focusedByUser() !== input || !(opener instanceof HTMLElement)) return
      isMovingFocus = true
      opener.focus({ preventScroll: true })
      isMovingFocus = false
    }

    function update({ immediately = false } = {}) {
      debounce.cancel()
      latest.cancel()
      lastInput = input.value
      const { mode, query } = parsePaletteInput(input.value)
      input.placeholder = MODES[mode].placeholder
      footer.textContent = MODES[mode].footer
      areResultsCurrent = mode === 'commands' || query.trim() === ''
      if (mode === 'commands') list.show(findCommands(query))
      else if (areResultsCurrent) list.show(recentItems(host.recentFiles.list()))
      else if (immediately) void search()
      else debounce.schedule()
    }

    function findCommands(query: string) {
      const { list, isEnabled } = host.commandRegistry
      // Many of them change the text, so scattered letters aren't enough: "cheat" is in "Transpose Characters".
      const matching = editorCommands.filter(({ title }) => containsWords(title, query))
      return commandItems([...list(), ...matching], isEnabled, query, recentCommands)
    }

    async function search() {
      const isCurrent = latest.begin()
      const found = await find(input.value.trim()).catch(() => [message('index unavailable')])
      if (!isCurrent()) return
      areResultsCurrent = true
      list.show(found)
    }

    function handleKey(event: KeyboardEvent) {
      if (event.key === 'ArrowDown') list.move(1)
      else if (event.key === 'ArrowUp') list.move(-1)
      else if (event.key === 'Enter' && !event.isComposing) void acceptActive()
      // The input is the box's only control; moving on would close the box and lose the focus.
      else if (event.key !== 'Tab' || event.ctrlKey) return
      event.preventDefault()
    }

    /**
     * If Enter is pressed before the results arrive, waits for them instead of accepting a stale row. What is typed
     * meanwhile is meant for the document that opens then.
     */
    async function acceptActive() {
      if (areResultsCurrent) return list.acceptActive()
      debounce.cancel()
      isMovingFocus = true
      const claim = claimFocus()
      isMovingFocus = false
      await search()
      if (overlay.isConnected && focusedByUser() === input)
        claim.give(() => {
          if (areResultsCurrent) list.acceptActive()
          if (overlay.isConnected) input.focus()
        })
      else {
        if (overlay.isConnected) close()
        claim.cancel()
      }
    }

    function accept(item: Choice) {
      if (item.kind === 'command') {
        if (item.enabled) runCommand(item.command)
        return
      }
      if (item.kind === 'search') {
        input.value = item.query
        update({ immediately: true })
        return
      }
      close()
      reportOpenFailure(item.label, open(item))
    }

    async function open(item: Exclude<Choice, { kind: 'command' | 'search' }>) {
      if (item.kind === 'file') return host.openAtLine(item.relPath, item.line)
      if (await host.openUri(item.uri)) return
      host.recentFiles.forget(item.uri)
      throw new Error('it is gone')
    }

    function runCommand(command: CommandSpec) {
      // Restore the focus first: commands act on the focused element, and dialogs return the focus to it.
      restoreFocus()
      if (host.commandRegistry.run(command)) {
        const { id } = command
        recentCommands = [id, ...recentCommands.filter((other) => other !== id)].slice(0, RECENT_COMMANDS_CAP)
        close()
      } else input.focus()
    }
  }
}

async function find(query: string) {
  const hasFieldPrefix = /^[a-z][a-z0-9]*:/i.test(query)
  if (query.length >= QUICK_OPEN_MIN_QUERY || hasFieldPrefix) {
    return searchItems(query, await bridge.aot.searchQuery(query, QUICK_OPEN_MAX_ROWS))
  }
  return elementItems(await bridge.aot.elements({ search: query, limit: QUICK_OPEN_ELEMENT_LIMIT }))
}
