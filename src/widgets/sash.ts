import './sash.css'
import { createCleanup } from '@tarn-forge/common/cleanup'
import { listen } from '../dom/listen'

interface SashDrag {
  /** The pointer's way since the press, in pixels to the right or downwards. */
  move(travel: number): void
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
    // Keeps the cursor's shape while it runs ahead of the line.
    document.documentElement.dataset.dragging = axis
    cleanup.add(() => delete document.documentElement.dataset.dragging)
    sash.classList.add('dragged')
    cleanup.add(() => sash.classList.remove('dragged'))
  })
}
