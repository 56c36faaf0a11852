/*
 * Builds a palette of buttons grouped by category, and keeps the focus in step with its
 * visibility. Opening remembers the focused element and moves the focus to the button used last,
 * or else the first. Choosing a control or pressing Escape closes it and hands the focus back.
 * Arrow keys and typing move between buttons across the headings.
 */
import { DATA_SOURCE_TYPE } from '@tarn-forge/xml-metadata/designer/form/form-nodes'
import type { WidgetCategory } from '@tarn-forge/xml-metadata/designer/form-records'
import type { DesignerPaletteEntry } from '../../host/designer/channels'
import { h } from '../dom/h'
import { toolButton } from '../widgets/buttons'
import { createTypeAhead } from '../widgets/type-ahead'

const HEADINGS: [WidgetCategory, string][] = [
  ['container', 'Containers'],
  ['input', 'Input'],
  ['action', 'Actions'],
  ['display', 'Display'],
]

const STEPS: Record<string, number> = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 }

/** The floating list of controls that can be added. It takes the focus while it is open. */
export function createControlPalette(entries: DesignerPaletteEntry[], add: (widgetType: string) => void) {
  const element = h('div', {
    className: 'designer-palette raised',
    role: 'group',
    ariaLabel: 'Controls',
    hidden: true,
  })
  const typeAhead = createTypeAhead()
  let opener: Element | null = null
  /** Gets the focus when the palette opens again, since controls of one type are often added in a row. */
  let lastUsed: HTMLElement | undefined

  for (const [category, heading] of HEADINGS) {
    const buttons = entries
      .filter((entry) => entry.category === category && entry.typeKey !== DATA_SOURCE_TYPE)
      .map(({ typeKey, displayName }) =>
        toolButton(displayName, {
          title: `Add a ${displayName} under the selected container`,
          onclick({ currentTarget }) {
            lastUsed = currentTarget as HTMLElement
            // Closes first, so that the focus is back at the opener before `add` runs and isn't
            // taken from whatever `add` focuses.
            close()
            add(typeKey)
          },
        }),
      )
    if (buttons.length > 0) element.append(h('p', { className: 'section-heading' }, heading), ...buttons)
  }
  element.onkeydown = (event) => {
    if (event.key === 'Escape') {
      event.stopPropagation()
      close()
      return
    }
    const buttons = [...element.querySelectorAll('button')]
    const index = buttons.indexOf(event.target as HTMLButtonElement)
    const labels = buttons.map(({ textContent }) => textContent)
    const step = STEPS[event.key]
    // There is no wrapping: with five buttons, ArrowDown on index 4 gives 5, where no button is,
    // so the focus stays.
    const target = step ? index + step : typeAhead(event, labels, index)
    if (target === undefined) return
    event.preventDefault()
    buttons[target]?.focus()
  }

  function open() {
    opener = document.activeElement
    element.hidden = false
    const first = lastUsed ?? element.querySelector('button')
    first?.focus()
  }

  function close() {
    // The focus goes back only if it is still inside, and it has to move before the palette is
    // hidden, since a hidden button can't keep it.
    if (element.contains(document.activeElement) && opener instanceof HTMLElement)
      opener.focus({ preventScroll: true })
    element.hidden = true
  }

  return { element, close, toggle: () => (element.hidden ? open() : close()) }
}
