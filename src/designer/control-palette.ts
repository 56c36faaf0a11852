import { DATA_SOURCE_TYPE } from '@tarn-forge/xml-metadata/designer/form/form-nodes'
import type { WidgetCategory } from '@tarn-forge/xml-metadata/designer/form-records'
import type { DesignerPaletteEntry } from '../../host/designer/channels'
import { h } from '../dom/h'
import { toolButton } from '../widgets/buttons'

const HEADINGS: [WidgetCategory, string][] = [
  ['container', 'Containers'],
  ['input', 'Input'],
  ['action', 'Actions'],
  ['display', 'Display'],
]

/** The floating list of controls that can be added. It takes the focus while it is open. */
export function createControlPalette(entries: DesignerPaletteEntry[], add: (widgetType: string) => void) {
  const element = h('div', {
    className: 'designer-palette raised',
    role: 'group',
    ariaLabel: 'Controls',
    hidden: true,
  })
  let opener: Element | null = null

  for (const [category, heading] of HEADINGS) {
    const buttons = entries
      .filter((entry) => entry.category === category && entry.typeKey !== DATA_SOURCE_TYPE)
      .map(({ typeKey, displayName }) =>
        toolButton(displayName, {
          title: `Add a ${displayName} under the selected container`,
          onclick() {
            close()
            add(typeKey)
          },
        }),
      )
    if (buttons.length > 0) element.append(h('p', { className: 'section-heading' }, heading), ...buttons)
  }
  element.onkeydown = (event) => {
    if (event.key !== 'Escape') return
    event.stopPropagation()
    close()
  }

  function open() {
    opener = document.activeElement
    element.hidden = false
    element.querySelector('button')?.focus()
  }

  function close() {
    if (element.contains(document.activeElement) && opener instanceof HTMLElement)
      opener.focus({ preventScroll: true })
    element.hidden = true
  }

  return { element, close, toggle: () => (element.hidden ? open() : close()) }
}
