import { messageOf } from '@tarn-forge/common/ipc-result'
import { reportUnexpected } from '@tarn-forge/common/report-unexpected'
import { claimFocus } from '../dom/focus-claim'
import { h } from '../dom/h'

/** The content of a side-bar view or a panel tab. */
export interface View {
  element: HTMLElement
  /** Called each time the view comes on screen, also when a stored layout shows it at start-up. */
  onShow?(): void
  /** Called when the view is selected, so that the user can type into it. */
  focus?(): void
  /** Resolves when `focus` finds its fields enabled. By default they are from the start. */
  ready?: Promise<unknown>
}

export interface LazyView<T extends View> extends View {
  /** Creates the view if it doesn't exist yet, without showing it. */
  load(): Promise<T>
}

/**
 * A placeholder that can be registered at start-up and creates the real view on first use. `create` typically
 * calls `import()`. A failure is shown in the placeholder, and the next use tries again.
 */
export function lazyView<T extends View>(create: () => Promise<T>): LazyView<T> {
  const element = h('div', { className: 'lazy-view' })
  let loading: Promise<T> | undefined
  /** Set once the view can be typed into. */
  let readyView: T | undefined

  return {
    element,
    load,
    onShow() {
      load()
        .then((view) => element.checkVisibility() && view.onShow?.())
        .catch(reportUnexpected)
    },
    focus() {
      if (readyView) focusView(readyView)
      else void focusWhenReady()
    },
  }

  async function focusWhenReady() {
    const claim = claimFocus()
    try {
      const view = await load()
      await view.ready
      readyView = view
      if (element.checkVisibility()) claim.give(() => focusView(view))
    } catch (error) {
      reportUnexpected(error)
    } finally {
      claim.cancel()
    }
  }

  function focusView(view: T) {
    if (view.focus) view.focus()
    else element.closest<HTMLElement>('[tabindex]')?.focus()
  }

  function load() {
    loading ??= create().then(
      (view) => {
        element.replaceChildren(view.element)
        return view
      },
      (error) => {
        loading = undefined
        element.replaceChildren(
          h('p', { className: 'empty-message' }, `could not load this view: ${messageOf(error)}`),
        )
        throw error
      },
    )
    return loading
  }
}
