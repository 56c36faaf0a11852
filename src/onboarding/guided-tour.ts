/*
 * Draws the guided tour over the page: a spotlight around the current step's element and a card
 * beside it. `advance` picks the next step whose target is visible and `showStep` places both
 * boxes; when no step is left, `finish` removes the tour and reports it as done. The listeners,
 * the overlay and the focus are all undone through one cleanup, which `stop` runs without
 * reporting.
 */
import './guided-tour.css'
import { createCleanup } from '@tarn-forge/common/cleanup'
import { h } from '../dom/h'
import { listen } from '../dom/listen'
import { formButton } from '../widgets/buttons'
import { isDialogOpen } from '../widgets/dialog-frame'
import { type TourStep, tourSteps } from './tour-steps'

export interface TourHandle {
  /** Removes the tour without marking it as done. */
  stop(): void
}

/**
 * Distances in CSS pixels.
 */
const TOUR_SPOTLIGHT_MARGIN = 6
const CARD_GAP = 12
const WINDOW_MARGIN = 8

/** Highlights each step's element in turn, skipping those that aren't shown. `markDone` runs on Done and on Skip. */
export function runGuidedTour(markDone: () => void): TourHandle {
  const spotlight = h('div', { className: 'tour-spotlight' })
  const caption = h('p', { className: 'tour-caption', ariaLive: 'polite' })
  const progress = h('span', { className: 'tour-progress note' })
  const skip = formButton('Skip', { className: 'tour-skip', onclick: finish })
  const next = formButton('Next', { className: 'tour-next', primary: true, onclick: advance })
  const footer = h('div', { className: 'tour-card-footer' }, progress, skip, next)
  const card = h('div', { className: 'tour-card raised', role: 'dialog', ariaLabel: 'Tour' }, caption, footer)
  const overlay = h('div', { className: 'tour-overlay' }, spotlight, card)
  // Read before `next.focus()` moves the focus into the card.
  const opener = document.activeElement
  const cleanup = createCleanup()
  let index = -1

  // Listens in the capture phase, so that Escape is handled here before it reaches the focused
  // element.
  cleanup.add(listen(window, 'keydown', skipOnEscape, true))
  cleanup.add(listen(window, 'resize', showStep))
  cleanup.add(() => {
    // Must come before the removal, which would take the focus out of the card. Focus that the
    // user has moved elsewhere is left alone.
    if (card.contains(document.activeElement) && opener instanceof HTMLElement) opener.focus()
    overlay.remove()
  })
  // In the document before the first step, because placing the card needs its measured size.
  document.body.append(overlay)
  advance()
  next.focus()
  return { stop: cleanup.dispose }

  function advance() {
    // From index 1 with the third target missing, this gives 3, the fourth step. If no target is
    // visible at all, `markDone` runs before `runGuidedTour` returns.
    index = tourSteps.findIndex((step, position) => position > index && targetBox(step))
    if (index < 0) finish()
    else showStep()
  }

  function showStep() {
    const step = tourSteps[index]
    const box = step && targetBox(step)
    // On a resize the target may have disappeared; the boxes then stay where they were.
    if (!box) return
    caption.textContent = step.caption
    progress.textContent = `${index + 1} of ${tourSteps.length}`
    next.textContent = index === tourSteps.length - 1 ? 'Done' : 'Next'
    setPixels(spotlight, {
      left: box.left - TOUR_SPOTLIGHT_MARGIN,
      top: box.top - TOUR_SPOTLIGHT_MARGIN,
      width: box.width + 2 * TOUR_SPOTLIGHT_MARGIN,
      height: box.height + 2 * TOUR_SPOTLIGHT_MARGIN,
    })
    // Measured after the texts are set, because they determine the card's size.
    setPixels(card, cardPosition(step, box, card.getBoundingClientRect()))
  }

  function skipOnEscape(event: KeyboardEvent) {
    // A repeat comes from the key press that closed the dialog before the tour.
    if (event.key !== 'Escape' || event.repeat || isDialogOpen()) return
    event.preventDefault()
    event.stopImmediatePropagation()
    finish()
  }

  function finish() {
    // The overlay is gone and the focus given back before the callback runs.
    cleanup.dispose()
    markDone()
  }
}

/**
 * Null covers both a missing element and one that isn't rendered.
 */
function targetBox({ target }: TourStep): DOMRect | null {
  const element = document.querySelector(target)
  return element?.checkVisibility() ? element.getBoundingClientRect() : null
}

function cardPosition({ placement }: TourStep, box: DOMRect, { width, height }: DOMRect) {
  const { left, top } = {
    top: { left: box.left, top: box.top - height - CARD_GAP },
    bottom: { left: box.left, top: box.bottom + CARD_GAP },
    right: { left: box.right + CARD_GAP, top: box.top },
  }[placement]
  // With a window 1000 wide and a card 300 wide the room is 700: an offset of 750 becomes 692, and
  // -4 becomes 8. The lower bound is applied last, so a card larger than the window keeps its top
  // left corner in view.
  const inWindow = (offset: number, room: number) =>
    Math.max(WINDOW_MARGIN, Math.min(offset, room - WINDOW_MARGIN))
  return { left: inWindow(left, innerWidth - width), top: inWindow(top, innerHeight - height) }
}

function setPixels({ style }: HTMLElement, values: Record<string, number>) {
  for (const [property, value] of Object.entries(values))
    style.setProperty(property, `${Math.round(value)}px`)
}
