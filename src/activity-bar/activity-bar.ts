import './activity-bar.css'
import { h } from '../dom/h'

export interface ActivityItem {
  id: string
  title: string
  /** Picture markup of our own, never text from outside. */
  icon: string
  /** Default true. */
  enabled?: boolean
}

interface ActivityBar {
  /** Null, or an id that names no item, leaves none marked. */
  setActive(id: string | null): void
  /** Shows no badge for null and for counts below 1. */
  setBadge(id: string, count: number | null): void
}

/** Fills `host` with a button per item; "settings" stands apart at the bottom. */
export function createActivityBar(
  host: HTMLElement,
  items: ActivityItem[],
  onSelect: (id: string) => void,
): ActivityBar {
  const buttons = new Map(items.map((item) => [item.id, createButton(item)]))
  const settings = buttons.get('settings')
  const views = [...buttons.values()].filter((button) => button !== settings)
  host.replaceChildren(...views)
  if (settings) host.append(h('span', { className: 'activity-spacer' }), settings)

  const bar: ActivityBar = {
    setActive(active) {
      for (const [id, button] of buttons) button.classList.toggle('active', id === active)
    },
    setBadge(id, count) {
      const badge = buttons.get(id)?.querySelector<HTMLElement>('.activity-badge')
      if (!badge) return
      badge.hidden = !count || count < 0
      badge.textContent = badge.hidden ? '' : String(count)
    },
  }
  return bar

  function createButton({ id, title, icon, enabled = true }: ActivityItem) {
    const text = enabled ? title : `${title} (coming soon)`
    const button = h('button', {
      type: 'button',
      className: 'activity-item',
      innerHTML: icon,
      title: text,
      ariaLabel: text,
      disabled: !enabled,
    })
    button.dataset.activity = id
    button.append(h('span', { className: 'activity-badge', hidden: true }))
    if (enabled)
      button.onclick = () => {
        bar.setActive(id)
        onSelect(id)
      }
    return button
  }
}
