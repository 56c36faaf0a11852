import { h } from '../dom/h'
import { type ButtonProps, toolButton } from '../widgets/buttons'
import type { Icon } from '../widgets/icon'

/** A section at the bottom of the view; it starts collapsed, and hidden until a project is active. */
export function projectSection(
  className: string,
  title: string,
  ...content: HTMLElement[]
): HTMLDetailsElement {
  return h(
    'details',
    { className: `projects-section ${className}`, hidden: true },
    h('summary', { className: 'row section-heading' }, h('span', { className: 'chevron' }), title),
    h('div', { className: 'projects-controls' }, ...content),
  )
}

export function projectButton(label: string, props: ButtonProps & { icon?: Icon }): HTMLButtonElement {
  return toolButton(label, { className: 'projects-tool-btn', ...props })
}
