import './sash.css'
import { createCleanup } from '@tarn-forge/common/cleanup'
import { listen } from '../dom/listen'

interface SashDrag {
  /** The distance dragged since the press, in pixels to the right or downwards. */
  move(distance: number): void
  end?(): void
}

/** Lets the user drag a dividing line; `start` is called at each press. */
export function bindSash(sash: HTMLElement, axis: 'x' | 'y', start: () => SashDrag): void {
  sash.addEventListener('pointerdown', (press) => {
    if (press.button !== 0) return
    press.preventDefault()
    const position = (event: PointerEvent) => (axis === 'x' ? event.clientX : event.clientY)
    const drag = start()
    const cleanup = createCleanup()
    const end = () => {
      cleanup.dispose()
      drag.end?.()
    }
    cleanup.add(listen(window, 'pointermove', (event) => drag.move(position(event) - position(press)), true))
    cleanup.add(listen(window, 'pointerup', end, true))
    cleanup.add(listen(window, 'pointercancel', end, true))
    // Keeps the resize cursor while the pointer is not over the sash.
    document.documentElement.dataset.dragging = axis
    cleanup.add(() => delete document.documentElement.dataset.dragging)
    sash.classList.add('dragged')
    cleanup.add(() => sash.classList.remove('dragged'))
  })
}
