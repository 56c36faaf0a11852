import './activity-bar.css'
import { h } from '../dom/h'

export interface ActivityItem {
  id: string
  title: string
  /** SVG markup. It is inserted as HTML, so it must never come from outside the application. */
  icon: string
  /** Default true. */
  enabled?: boolean
}

interface ActivityBar {
  /** Enables the item's button, and adds one if the bar doesn't have it yet. */
  enable(item: ActivityItem): void
  /** Null or an unknown id clears the active mark. */
  setActive(id: string | null): void
  /** Null and counts below 1 hide the badge. */
  setBadge(id: string, count: number | null): void
}

/** Fills `host` with a button per item. The "settings" item is placed at the bottom. */
export function createActivityBar(
  host: HTMLElement,
  items: ActivityItem[],
  onSelect: (id: string) => void,
): ActivityBar {
  const buttons = new Map<string, HTMLButtonElement>()
  const spacer = h('span', { className: 'activity-spacer' })
  host.replaceChildren(spacer)
  for (const item of items) show(item, item.enabled ?? true)

  const bar: ActivityBar = {
    enable: (item) => show(item, true),
    setActive(active) {
      for (const [id, button] of buttons) button.classList.toggle('active', id === active)
    },
    setBadge(id, count) {
      const button = buttons.get(id)
      const badge = button?.querySelector<HTMLElement>('.activity-badge')
      if (!button || !badge) return
      badge.hidden = !count || count < 0
      badge.textContent = badge.hidden ? '' : String(count)
      button.ariaLabel = `${button.title} ${badge.textContent}`.trim()
    },
  }
  return bar

  function show(item: ActivityItem, enabled: boolean) {
    const button = buttons.get(item.id) ?? addButton(item)
    button.disabled = !enabled
    button.title = button.ariaLabel = enabled ? item.title : `${item.title} (not available)`
  }

  function addButton({ id, icon }: ActivityItem) {
    const button = h('button', {
      type: 'button',
      className: 'activity-item',
      innerHTML: icon,
      onclick() {
        bar.setActive(id)
        onSelect(id)
      },
    })
    button.dataset.activity = id
    button.append(h('span', { className: 'activity-badge', hidden: true }))
    buttons.set(id, button)
    if (id === 'settings') spacer.after(button)
    else spacer.before(button)
    return button
  }
}
