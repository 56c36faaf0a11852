export type TextField = HTMLInputElement | HTMLTextAreaElement

/** The kinds of <input> that hold no text to edit. */
const NOT_TYPED_INTO = 'button checkbox color file hidden image radio range reset submit'.split(' ')

/** The code editor's hidden text area doesn't count as a text field, but its find box does. */
export function isTextField(element: Element | null): element is TextField {
  if (element instanceof HTMLInputElement) return !NOT_TYPED_INTO.includes(element.type)
  return element instanceof HTMLTextAreaElement && !element.matches('.inputarea, .ime-text-area')
}
