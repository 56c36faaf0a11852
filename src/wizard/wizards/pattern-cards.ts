/*
 * Builds a picker in which one form pattern is chosen from a grid of illustrated buttons. A click
 * or an arrow key ends in one routine that stores the key through the binding, repaints the cards
 * from it and then announces the input. The binding is the record of the choice; the cards merely
 * show it.
 */
import './pattern-cards.css'
import { buildFormStructure, catalogPattern } from '@tarn-forge/scaffolding/builders/form-builder'
import { type FormPatternKey, WIZARD_FORM_PATTERNS } from '@tarn-forge/scaffolding/builders/form-params'
import { buildFormPreview } from '@tarn-forge/xml-metadata/designer/form/form-preview'
import { h } from '../../dom/h'
import { createWireframePicture } from '../../widgets/wireframe'
import { type Binding, notifyFieldInput } from '../kit/wizard-fields'

const BLURBS: Record<FormPatternKey, string> = {
  dialog: 'Modal commit surface: content group plus an OK/Cancel (or Yes/No) button container.',
  listPage: 'Browse surface: action pane, quick filter and exactly one content grid.',
  simpleList: 'A single grid over one table, with an action pane.',
  detailsMaster: 'Master grid on top, tabbed details sections below.',
  lookupForm: 'Record picker: one grid, no action pane.',
  workspace: 'Operational panorama organized into sections.',
  none: 'Free-form design, no pattern assigned.',
}

/** One card per form pattern. They are a single Tab stop, and the arrow keys choose among them. */
export function patternCards({ fieldId, get, set }: Binding<FormPatternKey>): HTMLElement {
  const cards = WIZARD_FORM_PATTERNS.map((key, index) => {
    const card = createCard(key)
    card.onclick = () => choose(index)
    card.onkeydown = (event) => {
      const step = arrowStep(event.key)
      // Other keys, and arrows with Alt, Ctrl or Meta held, keep their browser behaviour, because
      // the default is cancelled after this test.
      if (!step || event.altKey || event.ctrlKey || event.metaKey) return
      event.preventDefault()
      if (index + step >= 0) choose(index + step)
    }
    return { key, card }
  })
  const element = h(
    'div',
    { className: 'wizard-pattern-cards', role: 'group', ariaLabel: 'Pattern' },
    ...cards.map(({ card }) => card),
  )
  element.dataset.fieldId = fieldId
  markChosen()
  return element

  function arrowStep(key: string): number | undefined {
    // Counted at key press because the layout decides the number of columns: "200px 200px 200px"
    // splits into 3, so Up and Down move by three cards.
    const columns = getComputedStyle(element).gridTemplateColumns.split(' ').length
    return { ArrowLeft: -1, ArrowRight: 1, ArrowUp: -columns, ArrowDown: columns }[key]
  }

  function choose(index: number) {
    // Clamps moves past the end: with 7 cards in 3 columns, Down from index 5 asks for 8 and lands
    // on 6.
    const { key, card } = cards[Math.min(index, cards.length - 1)]!
    set(key)
    // Has to follow `set`, since it compares the cards with what `get` returns.
    markChosen()
    card.focus({ preventScroll: true })
    card.scrollIntoView({ block: 'nearest' })
    notifyFieldInput(element)
  }

  function markChosen() {
    for (const { key, card } of cards) {
      const isChosen = key === get()
      card.classList.toggle('selected', isChosen)
      card.ariaPressed = String(isChosen)
      card.tabIndex = isChosen ? 0 : -1
    }
  }
}

function createCard(key: FormPatternKey): HTMLButtonElement {
  const pattern = catalogPattern(key)
  const card = h(
    'button',
    { type: 'button', className: 'wizard-pattern-card' },
    h(
      'span',
      { className: 'wizard-pattern-title' },
      pattern ? `${pattern.displayName} ${pattern.version}` : 'No pattern',
    ),
    h('span', { className: 'note' }, BLURBS[key]),
  )
  card.dataset.pattern = key
  // Without a catalog entry the card stays text only; otherwise its picture is drawn from a
  // structure made by the scaffolding builder around a sample table.
  if (pattern) {
    const dataSources = [{ name: 'MyTable', table: 'MyTable' }]
    const structure = buildFormStructure({ name: 'PreviewForm', pattern: key, dataSources })
    card.append(createWireframePicture(buildFormPreview(structure, pattern).children))
  }
  return card
}
