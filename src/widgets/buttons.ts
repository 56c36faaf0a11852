import { classNames } from '../dom/class-names'
import { h } from '../dom/h'
import { createIcon, type Icon } from './icon'

export type ButtonProps = Partial<HTMLButtonElement> & {
  /** The main action, drawn in the accent colour; at most one in a dialog or view. */
  primary?: boolean
}

/** A text button for dialogs and forms. */
export function formButton(label: string, props: ButtonProps = {}): HTMLButtonElement {
  return button('button', props, label)
}

/** A compact text button for toolbars and side-bar views. */
export function toolButton(label: string, { icon, ...props }: ButtonProps & { icon?: Icon } = {}) {
  return button('tool-button', props, ...(icon ? [createIcon(icon)] : []), label)
}

/** A square button without text; the tooltip is also its accessible name. */
export function iconButton(icon: Icon, tooltip: string, props: ButtonProps = {}): HTMLButtonElement {
  return button('icon-button', { title: tooltip, ariaLabel: tooltip, ...props }, createIcon(icon))
}

function button(
  baseClass: string,
  { primary, className, ...props }: ButtonProps,
  ...content: (Node | string)[]
) {
  return h(
    'button',
    { type: 'button', className: classNames(baseClass, primary && 'primary', className), ...props },
    ...content,
  )
}
